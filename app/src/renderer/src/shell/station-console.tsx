/*
 * Draws a console over the screens or across the whole window and shows one page of it at a time.
 * The session's permissions narrow the tab table to the tabs on offer, and the chosen id, kept as
 * state, picks the page from those. The close callback comes from the caller, and without it there
 * is neither a close button nor an Escape listener. The notice table is one of the pages and reads
 * a log shared through a subscription, not the console's state.
 */
import type { Permission } from '@zelmora/project-schema'
import { Button, classes, type ToastKind, useFocusReturn } from '@zelmora/ui'
import CircleCheck from 'lucide-react/icons/circle-check'
import CircleX from 'lucide-react/icons/circle-x'
import Info from 'lucide-react/icons/info'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import X from 'lucide-react/icons/x'
import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { SystemPage } from '../console/system-page.tsx'
import { noticeLog, onNotices } from '../notices.ts'
import { fmtDateTime, useRt } from '../page-context.ts'
import { AuditPage } from '../pages/audit-page.tsx'
import { UsersPage } from '../pages/users-page.tsx'
import '../pages/pages.css'
import './shell.css'

interface ConsoleTab {
  id: string
  label: string
  needs: Permission
  page(): ReactNode
}

/**
 * The order counts twice: the buttons follow it, and the first tab that the session may open
 * stands in for a chosen one that it may not. `page` is a function, so an element is made only for
 * the tab on show.
 */
const TABS: readonly ConsoleTab[] = [
  { id: 'system', label: 'Project & system', needs: 'engineer', page: () => <SystemPage /> },
  { id: 'users', label: 'Users', needs: 'user.admin', page: () => <UsersPage /> },
  { id: 'audit', label: 'Audit', needs: 'audit.view', page: () => <AuditPage /> },
  { id: 'log', label: 'Notifications', needs: 'engineer', page: () => <NoticeList /> },
]

interface StationConsoleProps {
  /** Without it the console cannot be closed. */
  onClose?: (() => void) | undefined
  /** Whether the console fills the window, in place of a panel over the screens. */
  fullScreen?: boolean | undefined
  siteName?: string | undefined
}

/** The engineer's side of the station. Closing it ends the sign-in, so nothing may close it by accident. */
export function StationConsole({ onClose, fullScreen = false, siteName }: StationConsoleProps) {
  const { can, project } = useRt()
  const [tabId, setTabId] = useState('system')
  const panel = useRef<HTMLDivElement>(null)
  useFocusReturn()
  useConsoleEscape(panel, onClose)

  const where = `${project?.name ?? 'No project deployed'}${siteName ? ` · ${siteName}` : ''}`
  // `tabId` keeps the choice while its tab is missing, so the tab comes back with its permission.
  // With `audit.view` alone, 'system' is not found and Audit shows; with none of the permissions,
  // `tab` is undefined and the content stays empty.
  const tabs = TABS.filter(({ needs }) => can(needs))
  // The permission of the chosen tab may have been withdrawn.
  const tab = tabs.find(({ id }) => id === tabId) ?? tabs[0]
  const frame = (
    <div
      ref={panel}
      className={classes('zm-console', fullScreen && 'full')}
      role="dialog"
      aria-label="Station console"
    >
      <header>
        <strong className="title">Station console</strong>
        <span className="where" title={where}>
          {where}
        </span>
        <nav>
          {tabs.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === tab?.id ? 'page' : undefined}
              data-label={label}
              onClick={() => setTabId(id)}
            >
              {label}
            </button>
          ))}
        </nav>
        {onClose && (
          <Button size="lg" className="close" aria-label="Close station console" onClick={onClose}>
            <X aria-hidden size={16} />
            Close
          </Button>
        )}
      </header>
      <div key={tab?.id} className="content">
        {tab?.page()}
      </div>
    </div>
  )
  if (fullScreen) return frame
  return (
    <div
      className="zm-scrim"
      onPointerDown={(event) => {
        if (event.target === event.currentTarget) onClose?.()
      }}
    >
      {frame}
    </div>
  )
}

/** Open parts of these kinds use Escape themselves. */
const CONSOLE_ESC_OVERLAYS = ['dialog', 'alertdialog', 'listbox', 'menu']
  .map((role) => `[role="${role}"]`)
  .join()

type EscapePress = Pick<KeyboardEvent, 'key' | 'defaultPrevented' | 'target'>

/** Whether a key press is meant for the console, and not for something in front of it. */
function escClosesConsole({ key, defaultPrevented, target }: EscapePress, panel: unknown): boolean {
  // A handler that ran earlier may have claimed the key with `preventDefault`, as the sign-in
  // sheet does in its capturing listener, so one press does not close both.
  if (key !== 'Escape' || defaultPrevented) return false
  // The panel itself has the role `dialog`: a press inside it finds the panel and counts, but one
  // in a menu within the panel finds the menu first and does not. A press on the page body finds
  // no overlay and counts too, as does a target without `closest`, such as the document.
  const overlay = (target as Partial<Element> | null)?.closest?.(CONSOLE_ESC_OVERLAYS)
  return !overlay || overlay === panel
}

function useConsoleEscape(panel: { current: HTMLElement | null }, onClose: (() => void) | undefined): void {
  // A new `onClose` replaces the listener, so the key calls the current callback and not one from
  // an earlier render.
  useEffect(() => {
    if (!onClose) return
    // Listens at the panel and not at the window, where a popup of the screen below would take the key first.
    const onKeyDown = (event: KeyboardEvent) => {
      if (!escClosesConsole(event, panel.current)) return
      event.preventDefault()
      onClose()
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [panel, onClose])
}

/**
 * Typed as a record over `ToastKind`, so a kind added there fails the type check until it has a
 * mark here. `tone` ends up as a class name beside `mark`.
 */
const KIND_MARKS: Record<ToastKind, { Icon: typeof Info; tone: string }> = {
  ok: { Icon: CircleCheck, tone: 'success' },
  err: { Icon: CircleX, tone: 'danger' },
  warn: { Icon: TriangleAlert, tone: 'warning' },
  info: { Icon: Info, tone: 'info' },
}

function NoticeList() {
  // The arrow reads the imported binding afresh on each call. React compares the results by
  // identity, so a notification redraws the table only once `noticeLog` is bound to a new array.
  const notices = useSyncExternalStore(onNotices, () => noticeLog)
  return (
    <div className="zm-page">
      <header>
        <h1>Notifications</h1>
        <span className="note">
          This session's Runtime notices, including the ones not shown to operators.
        </span>
      </header>
      <section className="zm-section">
        <table className="zm-table zm-notices">
          <thead>
            <tr>
              <th className="time">Time</th>
              <th className="kind">Kind</th>
              <th>Notice</th>
              <th className="audience">Shown to</th>
            </tr>
          </thead>
          <tbody>
            {notices.length === 0 && (
              <tr>
                <td colSpan={4} className="none">
                  No notifications yet.
                </td>
              </tr>
            )}
            {notices.map(({ id, ts, kind, title, desc, audience }) => {
              const { Icon, tone } = KIND_MARKS[kind]
              return (
                <tr key={id}>
                  <td>{fmtDateTime(ts)}</td>
                  <td>
                    <span className={`mark ${tone}`}>
                      <Icon aria-hidden size={16} />
                    </span>
                    {kind}
                  </td>
                  <td className="wrap">
                    <strong>{title}</strong>
                    {desc && <p>{desc}</p>}
                  </td>
                  <td>{audience === 'engineer' ? 'Engineers' : 'Everyone'}</td>
                </tr>
              )
            })}
          </tbody>
        </table>
      </section>
    </div>
  )
}
