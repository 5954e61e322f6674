import type { TableRowsResult } from '@zelmora/plugin-api'
import { coversArea, screenById } from '@zelmora/project-schema'
import { RpcError } from '../base/errors.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import type { Session } from '../sessions/session.ts'
import type { DatabaseManager } from './database-manager.ts'

export interface TableRowsParts {
  state: Pick<ProjectState, 'project'>
  screens: Pick<RenderedElements, 'resolvedElement'>
  databases: Pick<DatabaseManager, 'dbQuery' | 'tableRows'>
}

/**
 * The rows that a query table shows. A client names the element alone: which query runs, on which database and with
 * which values is the project's business.
 */
export function dbTableRows(
  { databases, screens, state }: TableRowsParts,
  session: Session,
  { screenId, elementId }: { screenId: string; elementId: string },
): Promise<TableRowsResult> {
  const screen = screenById(state.project?.screens, screenId)
  // A screen of others' areas is answered like one that does not exist.
  if (!screen || !coversArea(session.areas, screen.area)) throw new RpcError('not_found', 'Unknown screen')

  const element = screens.resolvedElement(screenId, elementId)
  const { query: queryId, rowSource } = element?.type === 'core.table' ? element.props : {}
  const query = rowSource === 'query' && typeof queryId === 'string' ? databases.dbQuery(queryId) : undefined
  if (!query) throw new RpcError('not_found', 'This element shows no database query')
  return databases.tableRows(query, session.perms.has('engineer'))
}
