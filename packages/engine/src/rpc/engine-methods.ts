import type { EngineParts } from '../engine-parts.ts'
import { MethodTable } from './method-table.ts'
import { alarmMethods } from './methods/alarms.ts'
import { connectionMethods } from './methods/connections.ts'
import { databaseMethods } from './methods/databases.ts'
import { historyMethods } from './methods/history.ts'
import { projectMethods } from './methods/project.ts'
import { recipeMethods } from './methods/recipes.ts'
import { reportMethods } from './methods/reports.ts'
import { scriptMethods } from './methods/scripts.ts'
import { sessionMethods } from './methods/session.ts'
import { stationMethods } from './methods/station.ts'
import { tagMethods } from './methods/tags.ts'

/** Every method that a client can call. */
export function engineMethods(parts: EngineParts): MethodTable {
  const methods = new MethodTable()
  methods.add(sessionMethods(parts))
  methods.add(stationMethods(parts))
  methods.add(projectMethods(parts))
  methods.add(tagMethods(parts))
  methods.add(alarmMethods(parts))
  methods.add(historyMethods(parts))
  methods.add(recipeMethods(parts))
  methods.add(reportMethods(parts))
  methods.add(connectionMethods(parts))
  methods.add(databaseMethods(parts))
  methods.add(scriptMethods(parts))
  return methods
}
