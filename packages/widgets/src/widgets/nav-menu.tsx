/*
 * Draws a menu that navigates a target slot, with its entries taken from the project's screens or
 * from a manual list. The entries are filtered by permission first, then the row is measured and
 * those that do not fit move into a "More" menu. Every entry stays in the row's DOM even when it
 * is left out, because the next measurement needs its width. The fit, the current screen and the
 * alarm count are worked out again on render, so only the measured number and the open flag are
 * state.
 */
import { finiteNumber, isRecord } from '@zelmora/basics'
import { isInService, type Permission, type Project } from '@zelmora/project-schema'
import { classes } from '@zelmora/ui'
import { MenuIcon } from 'lucide-react'
import ChevronDown from 'lucide-react/icons/chevron-down'
import { type ComponentProps, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { useAlarms } from '../engine/engine-hooks.ts'
import { isNarrow } from '../paint/text-style.ts'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, type WidgetDef } from './shared/definition.ts'
import { ControlBox } from './shared/frames.tsx'
import { ScreenMenu } from './shared/screen-menu.tsx'
import { trimmedText } from './shared/texts.ts'
import './nav-menu.css'

export const navMenu: WidgetDef = {
  type: 'core.navMenu',
  name: 'Navigation menu',
  category: 'Controls',
  icon: MenuIcon,
  size: [640, 40],
  description: 'Tabs / menu / list from the screen tree or a manual list (permission-aware)',
  props: [
    {
      key: 'orientation',
      label: 'Orientation',
      kind: 'select',
      default: 'horizontal',
      options: [
        { value: 'horizontal', label: 'Horizontal' },
        { value: 'vertical', label: 'Vertical' },
      ],
    },
    {
      key: 'variant',
      label: 'Style',
      kind: 'select',
      default: 'tabs',
      options: [
        { value: 'tabs', label: 'Tabs' },
        { value: 'pills', label: 'Pills' },
        { value: 'list', label: 'List' },
      ],
    },
    {
      key: 'source',
      label: 'Items',
      kind: 'select',
      default: 'auto',
      options: [
        { value: 'auto', label: 'Auto' },
        { value: 'manual', label: 'Manual' },
      ],
    },
    {
      key: 'items',
      label: 'Manual items',
      kind: 'rows',
      default: [],
      columns: [
        { key: 'label', label: 'Label' },
        { key: 'screenId', label: 'Screen', kind: 'screen' },
      ],
      help: 'Leave the label empty to use the screen name. The screen is stored by id.',
    },
    {
      key: 'levels',
      label: 'Levels',
      kind: 'rows',
      default: [],
      rowsEditor: 'levels',
      columns: [{ key: 'level', label: 'Level', kind: 'number' }],
      help: 'Auto menu: only these screen levels. Empty shows every level.',
    },
    { key: 'target', label: 'Target slot', kind: 'slot', default: 'main' },
    { key: 'badgeAlarms', label: 'Unack badge', kind: 'bool', default: false },
    { key: 'alarmScreenId', label: 'Badge on screen', kind: 'screen' },
  ],
  binds: [],
  render: NavMenu,
}

interface NavItem {
  label: string
  screenId: string
}

/** The screens that a menu offers to this session. */
export function navItems(
  project: Project,
  { source, items, levels }: Readonly<Record<string, unknown>>,
  can: (permission: Permission) => boolean,
): NavItem[] {
  // Popups and layouts are no destinations, and a screen without a permission of its own needs
  // "view". Both kinds of menu start from this list, so a manual row cannot bring back a forbidden
  // screen.
  const listed = project.screens.filter(
    ({ kind, permission }) => kind !== 'popup' && kind !== 'layout' && can(permission ?? 'view'),
  )
  if (source === 'manual') {
    const rows = Array.isArray(items) ? items.filter(isRecord) : []
    // Manual rows keep their order and may repeat a screen. A row whose screen is blank, unknown
    // or not allowed disappears, and the levels have no say here.
    return rows.flatMap((row) => {
      const screen = listed.find(({ id }) => id === trimmedText(row.screenId))
      return screen
        ? [{ label: trimmedText(row.label) || screen.name || screen.id, screenId: screen.id }]
        : []
    })
  }
  const picked = navLevelList(levels)
  // Sorting works on the copy that filter makes, so the project's own order is untouched. The sort
  // is stable, so screens of one level keep their document order.
  return listed
    .filter(({ level }) => picked.length === 0 || picked.includes(level))
    .sort((a, b) => a.level - b.level)
    .map(({ id, name }) => ({ label: name, screenId: id }))
}

/**
 * Takes bare numbers as well as rows with a level, and keeps each of the levels 1 to 4 once: 2,
 * "2" and 5 give just 2. If nothing valid remains, the result is empty and the menu shows every
 * level.
 */
function navLevelList(raw: unknown): number[] {
  const rows: unknown[] = Array.isArray(raw) ? raw : []
  const levels = rows.map((row) => finiteNumber(isRecord(row) ? row.level : row))
  return [...new Set(levels)].filter(
    (level) => level !== undefined && [1, 2, 3, 4].includes(level),
  ) as number[]
}

/** How many of the items stand in the menu when the others go into its "More" menu. */
export function navFit(widths: readonly number[], available: number, gap: number, moreWidth: number): number {
  // The measured widths are rounded, so that half a pixel may be missing.
  const room = available + 0.5
  // Starting at minus one gap leaves one gap fewer than there are items: two of 100 px with a gap
  // of 10 need 210. Without items the sum is negative and the answer is 0.
  const total = widths.reduce((sum, width) => sum + gap + width, -gap)
  if (total <= room) return widths.length
  // Once something has to be hidden, the "More" button takes its place first, so fewer items may
  // fit than the row alone would hold.
  let used = moreWidth
  // The index of the first item that does not fit equals the number of those that do. One is found
  // as long as the gap and the button's width are not negative, because the full sum already
  // exceeds the room.
  return widths.findIndex((width) => {
    used += gap + width
    return used > room
  })
}

function NavMenu(ctx: WidgetCtx) {
  const { mode, el } = ctx
  const isLive = mode === 'live'
  const system = useSystem()
  const project = system?.project ?? ctx.project
  const target = String(P<unknown>(ctx, 'target', 'main'))
  // Without a system there are no permissions to ask for, and every listed screen is offered.
  const items = navItems(project, el.props, (permission) => system?.can(permission) ?? true)
  // In the editor the first item is marked as current, so that its style can be seen. A live menu
  // marks nothing when its slot has no current screen.
  const current = system?.current(target) ?? (isLive ? undefined : items[0]?.screenId)
  const unacknowledged = useAlarms().filter((alarm) => !alarm.acked && isInService(alarm)).length
  // Undefined while the badge is off. It then equals no screen id, and the counts stay at 0.
  const counted = el.props.badgeAlarms ? String(P<unknown>(ctx, 'alarmScreenId', '')) : undefined

  const isVertical = el.props.orientation === 'vertical'
  const row = useRef<HTMLDivElement>(null)
  const more = useRef<HTMLButtonElement>(null)
  const fitting = useFit(row, items, !isVertical)
  // Before the first measurement the fit is infinite, so this is empty.
  const hidden = items.slice(fitting)
  const [isOpen, setOpen] = useState(false)
  // Closes the menu during render when the row has become wide enough for all items. Otherwise an
  // empty menu would stay open. The condition stops the repeated render from setting the state
  // again.
  if (isOpen && hidden.length === 0) setOpen(false)

  // Takes a list so that it serves one item and the "More" button alike. The button is marked as
  // current, or carries the badge, when the screen concerned is among the hidden ones.
  const stateOf = (shown: readonly NavItem[]): Pick<ItemProps, 'isCurrent' | 'count'> => ({
    isCurrent: shown.some(({ screenId }) => screenId === current),
    count: shown.some(({ screenId }) => screenId === counted) ? unacknowledged : 0,
  })
  // Shared by the row and the "More" menu, so an item behaves the same in both.
  const itemProps = (item: NavItem): ItemProps => ({
    ...stateOf([item]),
    label: item.label,
    disabled: !isLive,
    onClick() {
      setOpen(false)
      system?.run({ type: 'navigate', screenId: item.screenId, target })
    },
  })
  // An unknown or missing style falls back to tabs.
  const variant = ['pills', 'list'].find((known) => known === el.props.variant) ?? 'tabs'
  return (
    <ControlBox>
      <div
        ref={row}
        className={classes('hmi-nav', variant, isVertical && 'vertical', isNarrow(ctx, 6.5, 14) && 'narrow')}
      >
        {items.map((item, index) => (
          <Item
            // biome-ignore lint/suspicious/noArrayIndexKey: a screen may be listed twice
            key={index}
            className={index >= fitting ? 'left-out' : undefined}
            {...itemProps(item)}
          />
        ))}
        {!isVertical && (
          <Item
            ref={more}
            className={hidden.length === 0 ? 'left-out' : undefined}
            {...stateOf(hidden)}
            label="More"
            icon={
              <>
                <ChevronDown aria-hidden size={16} strokeWidth={1.75} />
                <MenuIcon aria-hidden size={20} strokeWidth={1.75} />
              </>
            }
            disabled={!isLive}
            title={hidden.map(({ label }) => label).join(', ')}
            aria-label={`More screens (${hidden.length})`}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          />
        )}
      </div>
      {isOpen && (
        <ScreenMenu
          ctx={ctx}
          opener={more}
          align="start"
          className="hmi-nav-more"
          onClose={() => setOpen(false)}
        >
          {hidden.map((item, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a screen may be listed twice
            <Item key={index} {...itemProps(item)} autoFocus={index === 0} />
          ))}
        </ScreenMenu>
      )}
    </ControlBox>
  )
}

interface ItemProps extends ComponentProps<'button'> {
  label: string
  isCurrent: boolean
  /** The number of unacknowledged alarms. */
  count: number
  /**
   * Drawn after the label and before the badge.
   */
  icon?: ReactNode
}

/**
 * What is not named here, including the ref of the "More" button, goes on to the button element.
 * It is spread last and so can override the attributes before it.
 */
function Item({ label, isCurrent, count, icon, className, ...button }: ItemProps) {
  return (
    <button
      type="button"
      className={classes('hmi-nav-item', className)}
      aria-current={isCurrent ? 'page' : undefined}
      {...button}
    >
      <span className="label" data-text={label}>
        {label}
      </span>
      {icon}
      {count > 0 && <span className="count">{count}</span>}
    </button>
  )
}

/** How many items there is room for. To be measured, all of them and the "More" button are in the row. */
function useFit(menu: RefObject<HTMLElement | null>, items: readonly NavItem[], isLimited: boolean): number {
  const [fitting, setFitting] = useState(Number.POSITIVE_INFINITY)
  const measure = () => {
    const row = menu.current!
    // Relies on the order of the row's children: the "More" button must be the last one, since it
    // is popped off as such. The left-out class must not remove an item from the layout, or its
    // width would read as 0.
    const widths = Array.from(row.children, (item) => (item as HTMLElement).offsetWidth)
    const more = widths.pop()!
    // A gap of "normal" parses to NaN and counts as 0.
    const gap = Number.parseFloat(getComputedStyle(row).columnGap) || 0
    setFitting(navFit(widths, row.clientWidth, gap, more))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another number of items means other nodes
  useLayoutEffect(() => {
    if (!isLimited) return
    measure()
    // Labels, counts of alarms and fonts change the widths, too.
    const observer = new ResizeObserver(measure)
    // Both the row and its children are observed, since a longer label changes the fit without
    // changing the row's size. When items are added or removed, the effect runs again to observe
    // the new nodes.
    for (const box of [menu.current!, ...menu.current!.children]) observer.observe(box)
    return () => observer.disconnect()
  }, [isLimited, items.length])
  // A vertical menu is not measured and hides nothing.
  return isLimited ? fitting : items.length
}
