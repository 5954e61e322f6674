import type { SessionInfo } from '@zelmora/plugin-api'
import { type Action, clamp, type Permission } from '@zelmora/project-schema'
import { CircleUserIcon, type LucideIcon } from 'lucide-react'
import KeyRound from 'lucide-react/icons/key-round'
import LogIn from 'lucide-react/icons/log-in'
import LogOut from 'lucide-react/icons/log-out'
import Monitor from 'lucide-react/icons/monitor'
import Users from 'lucide-react/icons/users'
import { type KeyboardEvent, use, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Css } from '../paint/css.ts'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, type WidgetDef } from './shared/definition.ts'
import { ControlBox, ScreenOverlay } from './shared/frames.tsx'
import './user-badge.css'

export const userBadge: WidgetDef = {
  type: 'core.userBadge',
  name: 'User badge',
  category: 'Controls',
  icon: CircleUserIcon,
  size: [200, 40],
  scaleWithBox: true,
  description: 'Signed-in user. The menu stays on screen and lists only actions this session can run.',
  props: [
    {
      key: 'show',
      label: 'Show',
      kind: 'select',
      default: 'both',
      options: [
        { value: 'name', label: 'Name' },
        { value: 'role', label: 'Role' },
        { value: 'both', label: 'Both' },
      ],
    },
  ],
  binds: [],
  render: UserBadge,
}

type ItemId = 'changePassword' | 'switchUser' | 'openStationConsole' | 'logout'

const ITEMS: readonly { id: ItemId; label: string; icon: LucideIcon; needs?: Permission }[] = [
  { id: 'changePassword', label: 'Change password…', icon: KeyRound },
  { id: 'switchUser', label: 'Switch user…', icon: Users },
  { id: 'openStationConsole', label: 'Station console…', icon: Monitor, needs: 'engineer' },
  { id: 'logout', label: 'Sign out', icon: LogOut },
]

const SAMPLE: Pick<SessionInfo, 'user' | 'displayName' | 'roles'> = {
  user: 'operator',
  displayName: 'Operator',
  roles: ['operator'],
}

function UserBadge(ctx: WidgetCtx) {
  const isLive = ctx.mode === 'live'
  const system = useSystem()
  const session = isLive ? system?.session : SAMPLE
  const badge = useRef<HTMLButtonElement>(null)
  const menu = useRef<HTMLDivElement>(null)
  const overlay = use(ScreenOverlay)
  const [place, setPlace] = useState<Css>()
  const close = () => setPlace(undefined)
  const isOpen = place !== undefined
  useEffect(() => {
    if (!isOpen) return
    const closeOutside = ({ target }: PointerEvent) => {
      const isInside = [badge, menu].some(({ current }) => current?.contains(target as Node))
      if (!isInside) setPlace(undefined)
    }
    addEventListener('pointerdown', closeOutside, true)
    return () => removeEventListener('pointerdown', closeOutside, true)
  }, [isOpen])

  const run = (action: Action) => {
    close()
    system?.run(action)
  }
  if (!session?.user) {
    return (
      <ControlBox>
        <button type="button" className="hmi-button hmi-sign-in" onClick={() => run({ type: 'login' })}>
          <LogIn aria-hidden size={18} strokeWidth={1.75} />
          Sign in
        </button>
      </ControlBox>
    )
  }

  const items = ITEMS.filter(({ needs }) => !needs || system?.can(needs))
  const toggle = () => {
    if (isOpen) close()
    else if (isLive && overlay) setPlace(menuStyle(ctx, badge.current!, overlay, items.length))
  }
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !isOpen) return
    event.stopPropagation()
    close()
    badge.current?.focus()
  }
  const show = P<unknown>(ctx, 'show', 'both')
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: for the keys pressed in the badge and its menu
    <div className="hmi-user" onKeyDown={closeByKey}>
      <ControlBox>
        <button ref={badge} type="button" className="badge" aria-expanded={isOpen} onClick={toggle}>
          <CircleUserIcon aria-hidden size={18} strokeWidth={1.75} />
          <span className="texts">
            {show !== 'role' && <strong>{session.displayName || session.user}</strong>}
            {show !== 'name' && <span>{session.roles.join(', ')}</span>}
          </span>
        </button>
        {isOpen &&
          overlay &&
          createPortal(
            <div ref={menu} className="hmi-user-menu" style={place}>
              <p>Signed in as {session.user}</p>
              {items.map(({ id, label, icon: Icon }, index) => (
                <button
                  key={id}
                  type="button"
                  // biome-ignore lint/a11y/noAutofocus: the menu stands elsewhere in the page than its badge
                  autoFocus={index === 0}
                  onClick={() => run({ type: id })}
                >
                  <Icon aria-hidden size={16} strokeWidth={1.75} />
                  {label}
                </button>
              ))}
            </div>,
            overlay,
          )}
      </ControlBox>
    </div>
  )
}

interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** In pixels of the screen. */
export interface MenuPlace {
  side: 'below' | 'above'
  left: number
  width: number
  maxHeight: number
}

/** Before scaling. */
const MENU_WIDTH = 220
const HEAD_HEIGHT = 36
const ITEM_HEIGHT = 34
const GAP = 4

/** Where the menu of a badge fits: below it if possible, its right edge under that of the badge. */
export function badgeMenuPlace(
  badge: Box,
  screen: Pick<Box, 'w' | 'h'>,
  itemCount: number,
  { contentScale = 1, textScale = 1 }: Partial<Pick<WidgetCtx, 'contentScale' | 'textScale'>> = {},
): MenuPlace {
  const scale = contentScale * textScale
  const gap = GAP * contentScale
  const wanted = (HEAD_HEIGHT + ITEM_HEIGHT * Math.max(itemCount, 1)) * scale
  const below = Math.max(0, screen.h - (badge.y + badge.h) - gap)
  const above = Math.max(0, badge.y - gap)
  const side = below >= wanted || below >= above ? 'below' : 'above'
  const width = Math.min(MENU_WIDTH * scale, screen.w)
  return {
    side,
    left: clamp(badge.x + badge.w - width, 0, screen.w - width),
    width,
    maxHeight: side === 'below' ? below : above,
  }
}

/** Measured, for the badge may stand in frames and groups, and the screen in a layout of another size. */
function menuStyle(ctx: WidgetCtx, badge: Element, overlay: HTMLElement, itemCount: number): Css {
  const screen = { w: overlay.offsetWidth, h: overlay.offsetHeight }
  const drawn = overlay.getBoundingClientRect()
  const [scaleX, scaleY] = [drawn.width / screen.w, drawn.height / screen.h]
  const { left, top, width, height } = badge.getBoundingClientRect()
  const box = {
    x: (left - drawn.left) / scaleX,
    y: (top - drawn.top) / scaleY,
    w: width / scaleX,
    h: height / scaleY,
  }
  const place = badgeMenuPlace(box, screen, itemCount, ctx)
  const { contentScale = 1, textScale } = ctx
  const gap = GAP * contentScale
  return {
    left: place.left,
    ...(place.side === 'below' ? { top: box.y + box.h + gap } : { bottom: screen.h - box.y + gap }),
    width: place.width,
    maxHeight: place.maxHeight,
    '--zm-ts': contentScale * textScale,
  }
}
