/*
 * Walks a project section by section, noting where one item names another, and tells which of
 * those names lead nowhere. One ReferenceList runs through the whole walk: Referrer objects and
 * the element helpers append to it, so the order of the calls is the order of the result. The list
 * may carry a filter, which danglingRefs uses to keep just the missing names. What counts as
 * existing comes from refTargets, which for areas turns back to the walk itself.
 */
import { hasTemplate } from '../expansion/templates.ts'
import type { Project } from '../records/project.ts'
import { recordsByName } from '../records/project-index.ts'
import { elementImages, elementReferences, imageFills } from './element-references.ts'
import { type DocumentPath, type Reference, type ReferenceKind, ReferenceList, Referrer } from './referrer.ts'

/** Every place in the project where one item names another. */
export function collectRefs(project: Project, list = new ReferenceList()): Reference[] {
  // Each Referrer made here writes to the same list. The trailing arguments become the path in
  // front of every field it notes, so callers give paths relative to their item.
  const referrer = (where: string, ...path: DocumentPath) => new Referrer(list, where, path)
  screenReferences(project, list, referrer)
  tagReferences(project, referrer)
  for (const [index, connection] of project.connections.entries()) {
    const from = referrer(`connection ${named(connection)}`, 'connections', index)
    for (const [key, variable] of Object.entries(connection.vars ?? {})) {
      // The whole value is a variable's name, so dropping it deletes the setting: port: 'PORT'
      // gives a deleteKey of "port" in connections.0.vars.
      from.names('variable', variable, ['vars', key], `setting ${key}`, 'name')
    }
    // Here variables stand as "${NAME}" inside the texts, at any depth, and such a mention has to
    // be edited by hand.
    from.variables(connection.params, ['params'], 'setting')
  }
  for (const [index, script] of project.scripts.entries()) {
    const from = referrer(`script ${named(script)}`, 'scripts', index)
    const { trigger, code } = script
    // Triggers of other types have no tag list, so an empty one takes its place.
    for (const [tagIndex, tag] of (trigger.type === 'tagChange' ? trigger.tags : []).entries()) {
      from.names('tag', tag, ['trigger', 'tags', tagIndex], 'script trigger', 'name')
    }
    from.tagCalls(code, ['code'], 'script code', 'code')
  }
  for (const [index, recipeType] of project.recipeTypes.entries()) {
    const from = referrer(`recipe ${named(recipeType)}`, 'recipeTypes', index)
    for (const [fieldIndex, { tag }] of recipeType.fields.entries()) {
      // With "holder" the entry around the name goes: the path recipeTypes.0.fields.0.tag loses
      // its last step and becomes a splice of field 0, as a recipe field is not left behind
      // without its tag.
      from.names('tag', tag, ['fields', fieldIndex, 'tag'], 'recipe field', 'holder')
    }
  }
  databaseReferences(project, referrer)
  for (const [index, report] of project.reports.entries()) {
    const from = referrer(`report ${named(report)}`, 'reports', index)
    for (const [blockIndex, block] of report.blocks.entries()) {
      // The index counts blocks of every type, so the path stays right when other blocks come
      // before this one.
      for (const [tagIndex, tag] of (block.type === 'tagStats' ? block.tags : []).entries()) {
        from.names(
          'tag',
          tag,
          ['blocks', blockIndex, 'tags', tagIndex],
          `report block ${block.title}`,
          'name',
        )
      }
    }
  }
  for (const [index, role] of project.roles.entries()) {
    const from = referrer(`role ${named(role)}`, 'roles', index)
    for (const [areaIndex, area] of role.areas.entries()) {
      // The "*" entry is not the name of an area. Noting it would also make it a target in
      // refTargets, which builds the areas from these references.
      if (area !== '*') from.names('area', area, ['areas', areaIndex], 'role areas', 'name')
    }
  }
  settingReferences(project.settings, referrer)
  // The paths from imageFills start at the paints list, so they follow "styles.paints" directly.
  // Dropping one removes the image fill that holds the asset id, not the id alone.
  for (const { assetId, at } of imageFills(project.styles.paints)) {
    referrer('style tokens', 'styles', 'paints').names('asset', assetId, at, 'image fill', 'holder')
  }
  // Images on elements are gathered in a separate pass over the same list, which puts them behind
  // the references of all sections.
  return elementImages(project, list)
}

type ReferrerOf = (where: string, ...path: DocumentPath) => Referrer

/**
 * The id keeps two items of one name apart in the messages, as in "PLC [plc]".
 */
function named({ name, id }: { name: string; id: string }): string {
  return `${name} [${id}]`
}

/**
 * A new kind of screen needs an entry here, or its places would start with "undefined".
 */
const SCREEN_NOUN = { screen: 'screen', popup: 'popup', layout: 'layout screen' } as const

function screenReferences(project: Project, list: ReferenceList, referrer: ReferrerOf): void {
  for (const [index, screen] of project.screens.entries()) {
    const label = `${SCREEN_NOUN[screen.kind]} ${screen.name}`
    // The elements take the list itself instead of a Referrer, because each element has a place of
    // its own, such as "screen Main › box › t".
    elementReferences(screen.elements, ['screens', index, 'elements'], label, list)
    const from = referrer(label, 'screens', index)
    // The fields from here on may be absent. names() ignores a value that is not text, so no check
    // is needed at the call.
    from.names('screen', screen.parentId, ['parentId'], 'parent screen', 'name')
    from.names('screen', screen.layoutId, ['layoutId'], 'layout screen', 'name')
    from.names('area', screen.area, ['area'], 'screen area', 'name')
    for (const { assetId, at } of imageFills(screen.fills)) {
      from.names('asset', assetId, ['fills', ...at], 'image fill', 'holder')
    }
    from.variables(screen.popup?.title, ['popup', 'title'], 'popup title')
  }
  for (const [index, { name, elements }] of project.components.entries()) {
    elementReferences(elements, ['components', index, 'elements'], `component ${name}`, list)
  }
}

function tagReferences(project: Project, referrer: ReferrerOf): void {
  for (const [index, { name, source, area, alarms }] of project.tags.entries()) {
    const from = referrer(`tag ${name}`, 'tags', index)
    if (source.type === 'device') {
      // A device source has no automatic replacement for its connection, hence "nothing", which
      // makes the drop manual.
      from.names('connection', source.connectionId, ['source', 'connectionId'], 'tag source', 'nothing')
      from.variables(source.address, ['source', 'address'], 'address')
    } else if (source.type === 'expression') {
      // The expression is read twice, for two kinds of name: "tag('D') + ${N}" yields tag D here
      // and variable N in the next call.
      from.tagCalls(source.expr, ['source', 'expr'], 'expression tag')
      from.variables(source.expr, ['source', 'expr'], 'expression tag')
    }
    from.names('area', area, ['area'], 'tag area', 'name')
    for (const [alarmIndex, alarm] of alarms.entries()) {
      // An alarm has its own place and path, so its references read "alarm D#a" and start at
      // tags.0.alarms.0 instead of counting as the tag's.
      const fromAlarm = referrer(`alarm ${name}#${alarm.id}`, 'tags', index, 'alarms', alarmIndex)
      fromAlarm.names('alarmClass', alarm.classId, ['classId'], 'alarm class', 'nothing')
      fromAlarm.tagCalls(alarm.suppressWhen, ['suppressWhen'], 'alarm suppressWhen')
      fromAlarm.names('area', alarm.area, ['area'], 'alarm area', 'name')
    }
  }
}

/**
 * These two sections may be missing from a parsed project, so both default to empty lists.
 */
function databaseReferences({ dbQueries = [], dbLoggers = [] }: Project, referrer: ReferrerOf): void {
  for (const [index, query] of dbQueries.entries()) {
    const from = referrer(`query ${named(query)}`, 'dbQueries', index)
    for (const [paramIndex, { name, tag }] of query.params.entries()) {
      from.names('tag', tag, ['params', paramIndex, 'tag'], `query parameter :${name}`, 'nothing')
    }
  }
  for (const [index, logger] of dbLoggers.entries()) {
    const from = referrer(`logger ${named(logger)}`, 'dbLoggers', index)
    const { columns, mode } = logger
    for (const [columnIndex, column] of columns.entries()) {
      // Columns such as the timestamp carry no tag. They are skipped inside the loop, not filtered
      // out before it, so that columnIndex still matches the document.
      if (!('tag' in column)) continue
      const field = `logger column ${column.column} (${column.source})`
      from.names('tag', column.tag, ['columns', columnIndex, 'tag'], field, 'nothing')
    }
    if (mode.type === 'trigger') from.names('tag', mode.tag, ['mode', 'tag'], 'logger trigger', 'nothing')
    // An onChange mode may leave out its tags, and other modes have none; both cases end in an
    // empty list.
    for (const [tagIndex, tag] of ((mode.type === 'onChange' && mode.tags) || []).entries()) {
      from.names('tag', tag, ['mode', 'tags', tagIndex], 'logger change tag', 'nothing')
    }
  }
}

function settingReferences(settings: Project['settings'], referrer: ReferrerOf): void {
  const from = referrer('settings', 'settings')
  from.names('screen', settings.startScreen, ['startScreen'], 'start screen', 'name')
  for (const key of ['screenId', 'afterLogin', 'afterLogout'] as const) {
    from.names('screen', settings.login?.[key], ['login', key], `login ${key}`, 'name')
  }
  from.names('screen', settings.display?.layoutId, ['display', 'layoutId'], 'default layout screen', 'name')
  // The value "none" stands for no role. Without this test it would be reported as a role that
  // does not exist.
  if (settings.anonymousRole !== 'none') {
    from.names('role', settings.anonymousRole, ['anonymousRole'], 'anonymous role', 'name')
  }
  for (const [index, { username, roles }] of (settings.seedUsers ?? []).entries()) {
    const fromUser = referrer(`user ${username}`, 'settings', 'seedUsers', index)
    for (const [roleIndex, role] of roles.entries()) {
      fromUser.names('role', role, ['roles', roleIndex], 'user role', 'name')
    }
  }
}

/** What a reference of that kind may name. */
export function refTargets(project: Project, kind: ReferenceKind): Set<string> {
  // The empty default lets a section that the project lacks count as one without items.
  const ids = (items: readonly { id: string }[] = []) => new Set(items.map(({ id }) => id))
  // Tags and variables are referred to by name, the other recorded kinds by id.
  const names = (items: readonly { name: string }[]) => new Set(items.map(({ name }) => name))
  switch (kind) {
    case 'tag':
      return names(project.tags)
    case 'screen':
      return ids(project.screens)
    case 'script':
      return ids(project.scripts)
    case 'component':
      return ids(project.components)
    case 'connection':
      return ids(project.connections)
    case 'alarmClass':
      return ids(project.alarmClasses)
    case 'role':
      return ids(project.roles)
    case 'asset':
      return ids(project.assets)
    case 'variable':
      return names(project.variables)
    case 'area': {
      // Areas have no records of their own, so this walks the whole project once more, which is
      // costly in a large one.
      const areas = collectRefs(project).filter((reference) => reference.kind === 'area')
      return new Set(areas.map(({ target }) => target))
    }
  }
}

/**
 * The references to items that the project does not hold. An area exists by being named, and the role "admin" always
 * does.
 */
export function danglingRefs(project: Project, references?: readonly Reference[]): Reference[] {
  // The index of tags exists already, since other checks use it as well. There may be very many tags.
  const targets = new Map<ReferenceKind, { has(name: string): boolean }>([
    ['tag', recordsByName(project.tags)],
  ])
  const isDangling = (kind: ReferenceKind, target: string): boolean => {
    // This comes before the lookup, so that an area does not start a second walk through
    // refTargets.
    if (kind === 'area' || (kind === 'role' && target === 'admin')) return false
    let known = targets.get(kind)
    // The names of a kind are gathered when its first reference turns up and then kept, so a kind
    // that nobody refers to costs nothing.
    if (!known) {
      known = refTargets(project, kind)
      targets.set(kind, known)
    }
    // A name with a template, such as "Pump{index}.Run", cannot be judged before it is filled in,
    // so it does not count as dangling.
    return !known.has(target) && !hasTemplate(target)
  }
  // The test runs while gathering, so references that lead somewhere are not stored at all. With a
  // list given, the walk is saved and just the filter below runs.
  if (!references) return collectRefs(project, new ReferenceList(isDangling))
  return references.filter(({ kind, target }) => isDangling(kind, target))
}
