import { isRecord, recordOf } from '@zelmora/basics'
import { detectPalette } from '../appearance/palette-detection.ts'
import { type JsonRecord, mapRecords, withChanges } from './untyped-document.ts'

/** To 1.5: a tag that asked for a confirmation says when, and the project names its colour palette. */
export function migrate14to15(project: JsonRecord): JsonRecord {
  const settings = recordOf(project.settings)
  return withChanges(project, {
    tags: mapRecords(project.tags, (tag) =>
      tag.confirmWrite === true ? withChanges(tag, { confirmMode: tag.confirmMode ?? 'afterEntry' }) : tag,
    ),
    settings: withChanges(settings, { palette: settings.palette || detectPalette(project.styles) }),
  })
}

/** To 1.7: connection passwords live in the station's password store alone. */
export function migrate16to17(project: JsonRecord): JsonRecord {
  return withChanges(project, {
    connections: mapRecords(project.connections, (connection) =>
      withChanges(connection, { params: withoutPassword(connection.params) }),
    ),
  })
}

function withoutPassword(params: unknown): unknown {
  return isRecord(params) ? withChanges(params, { password: undefined }) : params
}
