export type ReportCell = string | number | null

export interface ReportSection {
  title: string
  columns: string[]
  /** As many cells in each row as there are columns. */
  rows: ReportCell[][]
}

/** A report as it was built. Times are milliseconds since 1970. */
export interface ReportData {
  /** The id of its definition. */
  id: string
  title: string
  /** The project's name. */
  project: string
  from: number
  to: number
  generated: number
  sections: ReportSection[]
  /** The IANA name of the zone in which its times are written. */
  timezone: string
}

/** The same report three ways: as data, as CSV text and as a page to print. */
export interface ReportOutput {
  data: ReportData
  csv: string
  html: string
}
