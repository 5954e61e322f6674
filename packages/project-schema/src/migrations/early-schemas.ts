import { type JsonRecord, mapRecords, withChanges } from './untyped-document.ts'

/** The screens or components of a document; absent ones count as none. */
export function hostsOf(project: JsonRecord, key: 'screens' | 'components'): unknown[] {
  const hosts = listOf(project, key)
  if (hosts.includes(null)) throw new Error(`The project's "${key}" hold an empty entry`)
  return hosts
}

export function listOf(project: JsonRecord, key: string): unknown[] {
  const list = project[key] ?? []
  if (!Array.isArray(list)) throw new Error(`The project's "${key}" are not a list`)
  return list
}

/** To 1.0: the `items` of a screen are called `elements`. */
export function itemsToElements(project: JsonRecord): JsonRecord {
  const screens = mapRecords(hostsOf(project, 'screens'), (screen) =>
    withChanges(screen, { items: undefined, elements: screen.elements ?? screen.items ?? [] }),
  )
  return withChanges(project, { screens })
}

/** To 1.1: components and variables. */
export function addComponentsAndVariables(project: JsonRecord): JsonRecord {
  return withChanges(project, {
    components: project.components ?? [],
    variables: project.variables ?? [],
  })
}

/** To 1.2: scale modes and layouts for several display sizes. */
export function addScreenLayouts(project: JsonRecord): JsonRecord {
  const screens = mapRecords(hostsOf(project, 'screens'), (screen) =>
    withChanges(screen, { scaleMode: screen.scaleMode ?? 'fit', layouts: screen.layouts ?? [] }),
  )
  return withChanges(project, { screens })
}

/** To 1.3: style tokens and ruler guides. */
export function addStylesAndGuides(project: JsonRecord): JsonRecord {
  const screens = mapRecords(hostsOf(project, 'screens'), (screen) =>
    withChanges(screen, { guides: screen.guides ?? [] }),
  )
  return withChanges(project, {
    styles: project.styles ?? { colors: [], typography: {}, states: {} },
    screens,
  })
}
