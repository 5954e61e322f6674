/*
 * Turns a project that asks for the legacy frame into one made of ordinary screens: a generated
 * layout with a slot, and a screen for each system page. The ids are settled first, because the
 * menu, the alarm banner and the display settings refer to them. The result is a new project
 * object, and the one passed in stays as it was. The full layout, its small variant and the page
 * screens share the same measures, so a change of one measure moves them together.
 */
import { DisplaySettings, type Project, Screen } from '@zelmora/project-schema'

/** The frame that older projects ask for: header, alarm banner, the current screen, and the system pages. */

const WIDTH = 1600
const HEIGHT = 900
/** The height of the header and the alarm banner. */
const SLOT_TOP = 100
/** Up to this width the parts of the header stand closer, to leave room for the menu. */
const SMALL_PANEL = { width: 800, height: 480, upTo: 1000 }
const CLASSIC_LAYOUT_ID = 'classic-frame'

/**
 * The alarms must stay first: `applyClassic` takes the first entry as the screen that the menu and
 * the banner lead to. `page` is also the id that the screen gets if it is free.
 */
const PAGES = [
  { page: 'alarms', name: 'Alarms', permission: 'view' },
  { page: 'trends', name: 'Trends', permission: 'view' },
  { page: 'recipes', name: 'Recipes', permission: 'view' },
  { page: 'reports', name: 'Reports', permission: 'report.run' },
  { page: 'audit', name: 'Audit', permission: 'audit.view' },
] as const

/**
 * A project with a layout of its own is returned untouched, even with the flag set. So is a
 * project that has been through here before, since its flag is off and it has a layout.
 */
export function withLegacyFrame(project: Project): Project {
  const hasLayout = project.screens.some(({ kind }) => kind === 'layout')
  return project.settings.legacyFrame && !hasLayout ? applyClassic(project) : project
}

function applyClassic(project: Project): Project {
  // `freeId` adds to this set, so the generated ids differ from the project's and from each other.
  const taken = new Set(project.screens.map(({ id }) => id))
  const layoutId = freeId(taken, CLASSIC_LAYOUT_ID)
  const pages = PAGES.map((page) => ({ ...page, id: freeId(taken, page.page) }))
  // The menu shows the project's own screens of level 2 and below first, in their order, then the
  // system pages. Screens of another kind or a higher level are left out.
  const items = [
    ...project.screens.filter(({ kind, level }) => kind === 'screen' && level <= 2),
    ...pages,
  ].map(({ id, name }) => ({ label: name, screenId: id }))
  const layout = Screen.parse({
    id: layoutId,
    name: 'Classic frame',
    kind: 'layout',
    width: WIDTH,
    height: HEIGHT,
    scaleMode: 'none',
    elements: frameElements(project, items, pages[0]!.id),
    layouts: [smallPanel()],
  })
  // Each page is as large as the slot: 1600 by 900 - 100 = 800. The element's id comes from the
  // page and not from the screen, so it stays "alarms-page" even where the screen had to become
  // "alarms-2".
  const pageScreens = pages.map(({ id, name, permission, page }) =>
    Screen.parse({
      id,
      name,
      permission,
      level: 1,
      width: WIDTH,
      height: HEIGHT - SLOT_TOP,
      scaleMode: 'none',
      elements: [
        {
          id: `${page}-page`,
          type: 'core.page',
          name: `${name} page`,
          ...box(0, 0, WIDTH, HEIGHT - SLOT_TOP, 'stretch', 'stretch'),
          props: { page },
        },
      ],
    }),
  )
  return {
    ...project,
    settings: {
      ...project.settings,
      legacyFrame: false,
      display: DisplaySettings.parse({ ...project.settings.display, layoutId }),
    },
    variables: withSiteName(project),
    screens: [layout, ...project.screens, ...pageScreens],
  }
}

/** The name, or the first free one with a number after it. */
function freeId(taken: Set<string>, name: string): string {
  // With "alarms" and "alarms-2" taken, the loop tries 2, then 3, and returns "alarms-3". The id
  // is reserved at once for the calls that follow.
  let id = name
  for (let number = 2; taken.has(id); number++) id = `${name}-${number}`
  taken.add(id)
  return id
}

function hasSiteName({ variables }: Project): boolean {
  return variables.some(({ name }) => name === 'SITE_NAME')
}

function withSiteName(project: Project): Project['variables'] {
  const { name, variables } = project
  // A variable that the project has already keeps its own default.
  if (hasSiteName(project)) return variables
  const description = 'Station name shown in the header'
  return [...variables, { name: 'SITE_NAME', type: 'string', default: name, description, required: false }]
}

/**
 * The keys of `frames` are the ids in `frameElements`: an id that is renamed there must be renamed
 * here too. The parts of the header fit into 800: the menu ends at 168 + 232 = 400, and the user
 * badge at 660 + 132 = 792.
 */
function smallPanel() {
  const { width, height, upTo } = SMALL_PANEL
  // The defaults centre a part in the header, which is 56 high: 8 above, 40 for the part, 8 below.
  const header = (x: number, w: number, y = 8, h = 40) => ({ x, y, w, h })
  return {
    id: 'small-panel',
    name: 'Small panel',
    width,
    height,
    match: { maxW: upTo, priority: 1 },
    frames: {
      'hdr-bg': header(0, width, 0, 56),
      'hdr-title': header(12, 148, 8, 24),
      'hdr-sub': header(12, 148, 30, 18),
      'hdr-nav': header(168, 232),
      'hdr-comm': header(408, 68),
      'hdr-theme': header(480, 40),
      'hdr-lang': header(520, 44),
      'hdr-clock': header(568, 88),
      'hdr-user': header(660, 132),
      'alarm-banner': header(0, width, 56, SLOT_TOP - 56),
      slot: header(0, width, SLOT_TOP, height - SLOT_TOP),
    },
  }
}

type Across = 'left' | 'right' | 'stretch'
type Down = 'top' | 'stretch'

/**
 * The outer `h` is the height, while the `h` within `constraints` is the horizontal rule.
 */
function box(x: number, y: number, w: number, h: number, across: Across, down: Down = 'top') {
  return { x, y, w, h, constraints: { h: across, v: down } }
}

/**
 * Expects the project as it was before `withSiteName` added the variable: the station line refers
 * to the variable only where the project brought its own.
 */
function frameElements(
  project: Project,
  items: { label: string; screenId: string }[],
  alarmScreenId: string,
) {
  return [
    {
      id: 'hdr-bg',
      type: 'core.shape',
      name: 'Header background',
      ...box(0, 0, WIDTH, 56, 'stretch'),
      props: { kind: 'rectangle' },
      style: {
        fills: [{ type: 'solid', color: 'var(--hmi-panel)' }],
        strokes: [{ type: 'solid', color: 'var(--hmi-line)' }],
        strokeWidth: 1,
        radius: 0,
      },
    },
    {
      id: 'hdr-title',
      type: 'core.text',
      name: 'Project name',
      ...box(16, 8, 232, 24, 'left'),
      props: { text: project.name, size: 16, weight: 600 },
    },
    {
      id: 'hdr-sub',
      type: 'core.text',
      name: 'Station',
      ...box(16, 30, 232, 18, 'left'),
      props: {
        // Variables in a project's name are filled in here, and would not be within the value of another.
        text: `Runtime · ${hasSiteName(project) ? '${SITE_NAME}' : project.name}`,
        size: 12,
        weight: 400,
        tone: 'muted',
      },
    },
    {
      id: 'hdr-nav',
      type: 'core.navMenu',
      name: 'Navigation',
      ...box(256, 8, 824, 40, 'stretch'),
      props: {
        orientation: 'horizontal',
        variant: 'tabs',
        source: 'manual',
        items,
        badgeAlarms: true,
        alarmScreenId,
      },
    },
    { id: 'hdr-comm', type: 'core.commStatus', name: 'Comms', ...box(1088, 12, 108, 32, 'right') },
    { id: 'hdr-theme', type: 'core.themeToggle', name: 'Theme toggle', ...box(1200, 8, 40, 40, 'right') },
    { id: 'hdr-lang', type: 'core.langSwitch', name: 'Language', ...box(1244, 8, 88, 40, 'right') },
    {
      id: 'hdr-clock',
      type: 'core.clock',
      name: 'Clock',
      ...box(1336, 8, 92, 40, 'right'),
      props: { format: 'both' },
    },
    {
      id: 'hdr-user',
      type: 'core.userBadge',
      name: 'User',
      ...box(1436, 8, 148, 40, 'right'),
      props: { show: 'both' },
    },
    {
      id: 'alarm-banner',
      type: 'core.alarmBanner',
      name: 'Alarm banner',
      ...box(0, 56, WIDTH, 44, 'stretch'),
      props: { summaryScreenId: alarmScreenId },
    },
    {
      id: 'slot',
      type: 'core.screenSlot',
      name: 'Screen slot',
      ...box(0, SLOT_TOP, WIDTH, HEIGHT - SLOT_TOP, 'stretch', 'stretch'),
      props: { slot: 'main' },
    },
  ]
}
