/*
 * Shows the state of driver connections as one text or as a row for each connection.
 * watchedConnections narrows the project's connections and the engine's states with the same
 * filter, and both the summary and the rows are built from its result. Design mode takes another
 * path: designFace makes the picture from the preview settings and the connection names, without
 * looking at engine states. An empty array of rows means that the single text is drawn, so a list
 * without entries falls back to the summary.
 */
import { isRecord } from '@zelmora/basics'
import type { ConnectionState, DriverStatus } from '@zelmora/plugin-api'
import type { Connection, Project } from '@zelmora/project-schema'
import { WifiIcon } from 'lucide-react'
import type { CSSProperties } from 'react'
import { useConnections, useEngineHeard } from '../engine/engine-hooks.ts'
import { fs } from '../paint/text-style.ts'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { DESIGN_PREVIEW, isShown, type WidgetDef } from './shared/definition.ts'
import { type DesignPreview, designPreview } from './shared/preview.ts'
import { fitWords } from './shared/text-fit.ts'
import './comm-status.css'

export const commStatus: WidgetDef = {
  type: 'core.commStatus',
  name: 'Comm status',
  category: 'Indicators',
  icon: WifiIcon,
  size: [180, 32],
  scaleWithBox: true,
  description: 'Driver connection summary',
  props: [
    {
      key: 'display',
      label: 'Display',
      kind: 'select',
      default: 'summary',
      options: [
        { value: 'summary', label: 'Summary' },
        { value: 'list', label: 'List' },
      ],
    },
    {
      key: 'connections',
      label: 'Connections',
      kind: 'rows',
      default: [],
      columns: [{ key: 'id', label: 'Connection' }],
      help: 'Empty lists every connection. Otherwise only these ids or names.',
    },
    { key: 'faultNames', label: 'Fault names', kind: 'bool', default: true },
    DESIGN_PREVIEW,
  ],
  binds: [],
  render: CommStatus,
}

type Health = 'ok' | 'pending' | 'bad'

interface CommFace {
  state: Health
  text: string
  /** Shown in place of the text. */
  rows: { state: Health; text: string }[]
}

function CommStatus(ctx: WidgetCtx) {
  const { el } = ctx
  const project = useSystem()?.project ?? ctx.project
  const watched = watchedConnections(el.props.connections, project, useConnections())
  const isHeard = useEngineHeard()
  const isList = el.props.display === 'list'
  const { state, text, rows } =
    ctx.mode === 'design'
      ? designFace(watched, designPreview(ctx, 'value'), isList)
      : commFace(watched, { isList, isHeard, namesFaults: isShown(ctx, 'faultNames') })
  // The rows share the height equally, and the smallest fitting font is used for all of them so
  // that they look alike: four rows in a height of 96 get 24 each. Without rows, the single text
  // counts as one line, which also avoids a division by zero.
  const lines = rows.length || 1
  const room = { w: el.w - fs(ctx, 16), h: el.h / lines }
  const texts = rows.length > 0 ? rows.map((row) => row.text) : [text]
  const fontSize = Math.min(...texts.map((text) => fitWords(text, fs(ctx, 13), room)))
  // The number of text lines that fit into one row at a line height of 1.2. A room of 32 with a
  // font of 13 gives floor(32 / 15.6) = 2; a row lower than one line still gets 1.
  const style = { fontSize, '--lines': Math.max(1, Math.floor(room.h / (1.2 * fontSize))) } as CSSProperties
  const statuses = watched.states.map(({ name, diag }) => `${name}: ${diag.status}`)
  return (
    <div className="hmi-comm" title={statuses.join('\n') || NO_CONNECTIONS} style={style}>
      {rows.length > 0 ? (
        rows.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two connections may have one name
          <div key={index} className={row.state}>
            <span>{row.text}</span>
          </div>
        ))
      ) : (
        <div className={state}>
          <span>{text}</span>
        </div>
      )}
    </div>
  )
}

const NO_CONNECTIONS = 'No connections'

interface WatchedConnections {
  /**
   * Whether the element names connections of which none exists. It then watches nothing, which must not look like a
   * good state.
   */
  isLost: boolean
  connections: Pick<Connection, 'id' | 'name' | 'enabled'>[]
  states: Pick<ConnectionState, 'id' | 'name' | 'diag'>[]
}

/** The connections that an element watches: those named in its property, or all where it names none. */
export function watchedConnections(
  rows: unknown,
  project: Pick<Project, 'connections'>,
  known: readonly ConnectionState[],
): WatchedConnections {
  const listed = connectionIds(rows)
  // An entry may be an id or a name, so two connections with the same name are both watched. An
  // empty list lets everything pass.
  const isWatched = ({ id, name }: { id: string; name: string }) =>
    listed.length === 0 || listed.includes(id) || listed.includes(name)
  const connections = project.connections.filter(isWatched)
  // The engine names connections in the project's own language, and not in that of the window.
  const names = new Map(project.connections.map(({ id, name }) => [id, name]))
  // The name must be replaced before the filter runs, because isWatched compares names; filtering
  // first would miss an entry written with the project's name. A state whose id the project lacks
  // keeps its own name.
  const states = known
    .map((state) => ({ ...state, name: names.get(state.id) ?? state.name }))
    .filter(isWatched)
  return { isLost: listed.length > 0 && connections.length + states.length === 0, connections, states }
}

/**
 * Takes plain strings as well as records with an id or a connection. Other values become blank and
 * are dropped. Input that is no array, or has only blank rows, ends as an empty list, which means
 * "watch all".
 */
function connectionIds(rows: unknown): string[] {
  if (!Array.isArray(rows)) return []
  return rows
    .map((row: unknown) => (isRecord(row) ? (row.id ?? row.connection) : row))
    .map((name) => (typeof name === 'string' ? name.trim() : ''))
    .filter((name) => name !== '')
}

const FAULTS: readonly DriverStatus[] = ['error', 'backoff']

/**
 * The order of the checks is the ranking: lost, fault, pending, ok. A fault is therefore reported
 * even while the engine is not heard.
 */
function commSummary(
  { isLost, connections, states }: WatchedConnections,
  isHeard: boolean,
): Omit<CommFace, 'rows'> {
  if (isLost) return { state: 'pending', text: NO_CONNECTIONS }
  // Stopped drivers leave the count. With three enabled connections in the states connected,
  // connected and stopped, 3 expected > 2 running gives pending.
  const running = states.map(({ diag }) => diag.status).filter((status) => status !== 'stopped')
  const faults = running.filter((status) => FAULTS.includes(status)).length
  if (faults > 0) return { state: 'bad', text: `${faults} comm fault` }
  const expected = connections.filter(({ enabled }) => enabled).length
  // Where there are no connections, nothing else would tell that the engine has fallen silent.
  const isPending = !isHeard || expected > running.length || running.some((status) => status !== 'connected')
  return isPending ? { state: 'pending', text: 'Connecting…' } : { state: 'ok', text: 'Comms OK' }
}

export function commFace(
  watched: WatchedConnections,
  { isList, namesFaults, isHeard = true }: { isList: boolean; namesFaults: boolean; isHeard?: boolean },
): CommFace {
  const { state, text } = commSummary(watched, isHeard)
  const faults = watched.states.flatMap((connection) => faultText(connection) ?? [])
  const rows = watched.states.map((connection) => ({
    state: healthOf(connection.diag.status),
    text: faultText(connection) ?? connection.name,
  }))
  // Used for a list while the engine reports no states: the project's connections then appear as
  // pending rows instead of an empty box.
  const stopped = watched.connections.map(({ name }) => ({ state: healthOf('stopped'), text: name }))
  return {
    state,
    text: namesFaults && faults.length > 0 ? faults.join(', ') : text,
    rows: isList ? (rows.length > 0 ? rows : stopped) : [],
  }
}

/**
 * Every status that is neither a fault nor connected counts as pending, stopped included.
 */
function healthOf(status: DriverStatus): Health {
  if (FAULTS.includes(status)) return 'bad'
  return status === 'connected' ? 'ok' : 'pending'
}

/**
 * Undefined means "no fault", and commFace relies on it: flatMap drops it by way of an empty
 * array, and a row falls back to the plain name. A blank error leaves just the name.
 */
function faultText({ name, diag }: Pick<ConnectionState, 'name' | 'diag'>): string | undefined {
  if (!FAULTS.includes(diag.status)) return undefined
  const cause = diag.lastError?.trim()
  return cause ? `${name}: ${cause}` : name
}

function designFace(
  { connections }: WatchedConnections,
  { value, explicit, fault, quality }: DesignPreview,
  isList: boolean,
): CommFace {
  if (fault || quality === 'bad') {
    const text = (explicit && String(value)) || 'Comm fault'
    return { state: 'bad', text, rows: isList ? [{ state: 'bad', text }] : [] }
  }
  // No rows here, so a list shows this one text too.
  if (quality === 'uncertain') return { state: 'pending', text: 'Connecting…', rows: [] }
  const rows = connections.map(({ name }) => ({ state: 'ok' as const, text: name }))
  return { state: 'ok', text: 'Comms OK', rows: isList ? rows : [] }
}
