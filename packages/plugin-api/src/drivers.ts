import type { DataType } from '@zelmora/project-schema'

/** One value of a connection, by tag name. */
export interface DriverItem {
  id: string
  address: string
  dataType: DataType
}

export interface DriverWriteItem extends DriverItem {
  value: unknown
}

export interface DriverWriteResult {
  id: string
  ok: boolean
  error?: string | undefined
}
