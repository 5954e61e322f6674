/*
 * Draws the signed-in user as a button with a menu of session actions, or a sign-in button when
 * there is no user. In live mode the session comes from the system API, elsewhere from a fixed
 * sample, and it decides which texts are drawn. Sign-in and the menu entries share one path, which
 * closes the menu and then hands the action to the system. The menu opens in live mode only.
 */
import type { SessionInfo } from '@zelmora/plugin-api'
import { type Action, type Permission, roleName, scaledPx } from '@zelmora/project-schema'
import { CircleUserIcon, type LucideIcon } from 'lucide-react'
import KeyRound from 'lucide-react/icons/key-round'
import LogIn from 'lucide-react/icons/log-in'
import LogOut from 'lucide-react/icons/log-out'
import Monitor from 'lucide-react/icons/monitor'
import Users from 'lucide-react/icons/users'
import { useRef, useState } from 'react'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, type WidgetDef } from './shared/definition.ts'
import { ControlBox } from './shared/frames.tsx'
import { ScreenMenu } from './shared/screen-menu.tsx'
import { scaleOfLines } from './shared/text-fit.ts'
import './user-badge.css'

/**
 * There are no binds because the user comes from the session and not from a tag.
 */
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

/**
 * Each id is also the `type` of the action that its entry runs, so renaming one changes what is
 * sent. An entry without `needs` is listed for every signed-in user.
 */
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
  // Without a system API the live session is undefined, which leads to the sign-in button below.
  const session = isLive ? system?.session : SAMPLE
  const badge = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)

  // Closing first also matters for sign-in: if the session ended while the menu was open, `isOpen`
  // is still true, and the menu would reappear for the next user.
  const run = (action: Action) => {
    setOpen(false)
    system?.run(action)
  }
  // This return must stay below the hooks, since React needs the same hooks in the same order on
  // each render.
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
  const show = P<unknown>(ctx, 'show', 'both')
  // An empty display name falls back to the user id. A `show` value other than 'name' or 'role'
  // gives both texts.
  const name = show !== 'role' && (session.displayName || session.user)
  // A user without roles gives an empty text, so the second line is left out and counts as 0 in
  // the scale.
  const roles = show !== 'name' && session.roles.map((id) => roleName(ctx.project, id)).join(', ')
  // The texts stay inside the focus ring.
  const scale = scaleOfLines([name ? 13 : 0, roles ? 11 : 0], ctx.textScale, ctx.el.h - 4)
  return (
    <ControlBox className="hmi-user">
      <button
        ref={badge}
        type="button"
        className="badge"
        aria-expanded={isOpen}
        onClick={() => setOpen(isLive && !isOpen)}
      >
        <CircleUserIcon aria-hidden size={18} strokeWidth={1.75} />
        <span className="texts">
          {name && <strong style={{ fontSize: scaledPx(13, scale) }}>{name}</strong>}
          {roles && <span style={{ fontSize: scaledPx(11, scale) }}>{roles}</span>}
        </span>
      </button>
      {isOpen && (
        <ScreenMenu
          ctx={ctx}
          opener={badge}
          align="end"
          className="hmi-user-menu"
          onClose={() => setOpen(false)}
        >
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
        </ScreenMenu>
      )}
    </ControlBox>
  )
}
