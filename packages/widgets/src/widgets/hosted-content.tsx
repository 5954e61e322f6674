import type { Permission } from '@zelmora/project-schema'
import { LayoutDashboardIcon, PanelTopIcon } from 'lucide-react'
import { createContext, type ReactNode } from 'react'
import { slotName } from '../navigation/history.ts'
import { SYSTEM_PAGE_IDS, type SystemPageId, useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, type WidgetDef } from './shared/definition.ts'
import { PEN_COLORS } from './shared/pen-colors.ts'
import './hosted-content.css'

/** What the operator shell draws inside an element: the screen of a slot, or one of its own pages. */

export const screenSlot: WidgetDef = {
  type: 'core.screenSlot',
  name: 'Screen slot',
  category: 'Layout',
  icon: PanelTopIcon,
  size: [1280, 680],
  description: 'Hosts the navigated screen inside a layout screen',
  props: [{ key: 'slot', label: 'Slot name', kind: 'slot', default: 'main' }],
  binds: [],
  render: Slot,
}

/** The slot in which a screen is shown; `undefined` for the screen that fills the window. */
export const AroundSlot = createContext<string | undefined>(undefined)

function Slot(ctx: WidgetCtx) {
  const system = useSystem()
  // The property may hold a value of any type, so it is turned into text before it is shown or
  // handed to the system.
  const slot = String(P<unknown>(ctx, 'slot', 'main'))
  if (ctx.mode === 'design' || !system?.renderSlot) {
    return (
      <Vacant>
        <PanelTopIcon aria-hidden size={22} strokeWidth={1.5} />
        Screen slot · {slot}
      </Vacant>
    )
  }
  // The provider stands around the hosted screen, so that whatever is drawn in it can read its
  // slot. It holds the name as slotName gives it, while renderSlot gets the text of the property
  // itself.
  return (
    <div className="hmi-hosted" data-slot={slot}>
      <AroundSlot value={slotName(slot)}>{system.renderSlot(slot)}</AroundSlot>
    </div>
  )
}

/** Fills an element that cannot show its content. */
export function Vacant({ children }: { children: ReactNode }) {
  return <div className="hmi-vacant">{children}</div>
}

/**
 * The record type demands an entry for each page id, so a new id does not compile until it has a
 * label here, a permission in PAGE_PERM and sample rows in STAND.
 */
const PAGE_LABELS: Record<SystemPageId, string> = {
  alarms: 'Alarms',
  trends: 'Trends',
  recipes: 'Recipes',
  reports: 'Reports',
  audit: 'Audit',
  users: 'Users',
}

export const page: WidgetDef = {
  type: 'core.page',
  name: 'System page',
  category: 'Data',
  icon: LayoutDashboardIcon,
  size: [1200, 640],
  description: 'Alarm summary, trends, recipes, reports, audit or users page',
  props: [
    {
      key: 'page',
      label: 'Page',
      kind: 'select',
      default: 'alarms',
      options: SYSTEM_PAGE_IDS.map((value) => ({ value, label: PAGE_LABELS[value] })),
    },
  ],
  binds: [],
  render: HostedPage,
}

/**
 * What a user must be allowed to do to see a page. An id without an entry is not free for all:
 * HostedPage then asks for the engineer permission.
 */
const PAGE_PERM: Readonly<Record<SystemPageId, Permission>> = {
  alarms: 'view',
  trends: 'view',
  recipes: 'view',
  reports: 'report.run',
  audit: 'audit.view',
  users: 'user.admin',
}

/**
 * Has to come before each lookup in the tables by page id, since the property can hold anything.
 * The cast only widens the list's type, as includes would otherwise not accept an unknown value.
 */
function isSystemPage(id: unknown): id is SystemPageId {
  return (SYSTEM_PAGE_IDS as readonly unknown[]).includes(id)
}

function HostedPage(ctx: WidgetCtx) {
  // A hook must run in each render, so it stands before the early returns.
  const system = useSystem()
  const id = P<unknown>(ctx, 'page', 'alarms')
  // The canvas asks for no permission and shows the sample rows without the notice.
  if (ctx.mode === 'design') return <PageStandIn page={id} />
  if (system && !system.can(isSystemPage(id) ? PAGE_PERM[id] : 'engineer'))
    return <Vacant>Not permitted</Vacant>
  if (!system?.renderPage || !isSystemPage(id)) return <PageStandIn page={id} sample />
  return <div className="hmi-hosted scrolls">{system.renderPage(id, ctx.el.props)}</div>
}

interface PageSample {
  note: string
  heads: string[]
  /**
   * Both rows need as many cells as there are heads, because a cell takes its key from the head of
   * its column. The first cells of the two rows must differ, as they are the keys of the rows.
   */
  rows: [string[], string[]]
}

const STAND: Readonly<Record<SystemPageId, PageSample>> = {
  alarms: {
    note: 'Active alarms',
    heads: ['Time', 'Priority', 'Message', 'Tag', 'State'],
    rows: [
      ['08:12:01', 'High', 'Level high', 'LT-101', 'Unack'],
      ['08:14:22', 'Warning', 'Pressure warning', 'PT-200', 'Active'],
    ],
  },
  trends: {
    note: 'Historian pens',
    heads: ['Pen', 'Value'],
    rows: [
      ['Tank.Level', '62.4'],
      ['Header.Pressure', '4.1'],
    ],
  },
  recipes: {
    note: 'Stored recipes',
    heads: ['Recipe', 'Version', 'User'],
    rows: [
      ['Pump settings', '3', 'operator'],
      ['Night setpoints', '1', 'engineer'],
    ],
  },
  reports: {
    note: 'Available reports',
    heads: ['Report', 'Period'],
    rows: [
      ['Shift report', 'Shift'],
      ['Daily totals', 'Day'],
    ],
  },
  audit: {
    note: 'Audit trail',
    heads: ['Time', 'User', 'Action', 'Target'],
    rows: [
      ['08:15:02', 'operator', 'alarm.ack', 'LT-101:HI'],
      ['08:16:40', 'engineer', 'tags.write', 'P101.Speed'],
    ],
  },
  users: {
    note: 'Station accounts',
    heads: ['User', 'Roles', 'Status'],
    rows: [
      ['operator', 'Operator', 'Enabled'],
      ['supervisor', 'Supervisor', 'Enabled'],
    ],
  },
}

const SAMPLE_NOTICE = 'Sample rows, not live data. The real page runs on the Runtime.'

/**
 * Stands in for a page on the editor's canvas, or with a host that has no pages. `sample` tells operators that it is
 * not the real page.
 */
function PageStandIn({ page: id, sample }: { page: unknown; sample?: boolean }) {
  if (!isSystemPage(id)) {
    return (
      <div className="hmi-page-table">
        <header>
          <h2>System page</h2>
        </header>
        <p>Choose alarms, trends, recipes, reports, audit, or users.</p>
      </div>
    )
  }
  const { note, heads, rows } = STAND[id]
  return (
    <div className="hmi-page-table">
      <header>
        <h2>{PAGE_LABELS[id]}</h2>
        <p>{note}</p>
      </header>
      {sample && <p>{SAMPLE_NOTICE}</p>}
      {id === 'trends' && <TrendSketch />}
      <table>
        <thead>
          <tr>
            {heads.map((head) => (
              <th key={head}>{head}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells) => (
            <tr key={cells[0]}>
              {cells.map((cell, column) => (
                <td key={heads[column]}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

/**
 * Points in a view box of 120 by 36. There y grows downwards, so the first pen, which goes from 26
 * to 11, rises. The texts are also the keys of the lines and so must differ.
 */
const SKETCHED_PENS = [
  '0,26 20,22 40,24 60,15 80,17 100,9 120,11',
  '0,12 20,14 40,10 60,20 80,23 100,21 120,28',
]

/**
 * Hidden from screen readers, as it is mere decoration above the table. Each pen takes the colour
 * at its own place in PEN_COLORS.
 */
function TrendSketch() {
  return (
    <svg className="hmi-trend-sketch" viewBox="0 0 120 36" fill="none" strokeWidth={1.5} aria-hidden>
      {SKETCHED_PENS.map((points, index) => (
        <polyline key={points} points={points} stroke={PEN_COLORS[index]} />
      ))}
    </svg>
  )
}
