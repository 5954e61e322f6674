import { recordOf } from '@zelmora/basics'
import { convertElements } from './rewrite-elements.ts'
import { type JsonRecord, withChanges } from './untyped-document.ts'

/** To 1.19: tables show a search field unless told otherwise; those stored before did not have one. */
export function migrate28to29(project: JsonRecord): JsonRecord {
  return convertElements(project, searchOffEl)
}

function searchOffEl(element: JsonRecord): JsonRecord {
  if (element.type !== 'core.table') return element
  const props = recordOf(element.props)
  return Object.hasOwn(props, 'search')
    ? element
    : withChanges(element, { props: withChanges(props, { search: false }) })
}
