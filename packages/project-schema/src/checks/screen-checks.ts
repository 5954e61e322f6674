/*
 * Finds mistakes in screens and components and returns them as problems, each with a document path
 * and a message. The image check covers the whole project in one call, while the screen and
 * component checks take one record with its index and build their paths from it. Both of these
 * hand their elements to the ExpandedElementChecks object from the caller, along with the default
 * values of their inputs. Nothing is changed in the project, and the helpers for walking elements
 * and comparing ids recurse through children.
 */
import { colorRefs } from '../appearance/token-usage.ts'
import { componentsUsed } from '../elements/element-walk.ts'
import { componentDefaults } from '../expansion/instance-inputs.ts'
import { screenParamDefaults } from '../expansion/popups-and-clicks.ts'
import type { Component, Element } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import { assetById, componentById } from '../records/project-index.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { Screen } from '../records/screens.ts'
import { imageFills } from './element-references.ts'
import type { ExpandedElementChecks } from './expanded-element-checks.ts'
import { duplicateProblems, error, warning } from './problems.ts'

/** Image paints whose asset the project does not have. */
export function imageFillProblems(project: Project): ProjectProblem[] {
  const problems: ProjectProblem[] = []
  // The path given is that of the screen's fills or of the element, not of the single paint. An
  // unknown asset used by two paints gives two warnings.
  const check = (value: unknown, path: string, where: string) => {
    for (const { assetId } of imageFills(value)) {
      if (assetById(project.assets, assetId)) continue
      problems.push(warning(path, `${where}: image fill uses unknown asset "${assetId}"`))
    }
  }
  const checkElements = ({ name, elements }: Screen | Component, base: string) => {
    visitWithPath(elements, `${base}.elements`, (element, path) => {
      // Style and text are searched together in one array, as both can hold image paints. An
      // element without a name is shown by its id.
      check([element.style, element.text], path, `${name}/${element.name || element.id}`)
    })
  }
  for (const [index, screen] of project.screens.entries()) {
    check(screen.fills, `screens.${index}.fills`, screen.name)
    checkElements(screen, `screens.${index}`)
  }
  for (const [index, component] of project.components.entries()) {
    checkElements(component, `components.${index}`)
  }
  return problems
}

/** Visits every element with its path, before its children. */
function visitWithPath(
  elements: readonly Element[],
  listPath: string,
  visit: (element: Element, path: string) => void,
): void {
  // The paths grow with the nesting: the first child of the third element is at
  // "screens.0.elements.2.children.0".
  for (const [index, element] of elements.entries()) {
    const path = `${listPath}.${index}`
    visit(element, path)
    if (element.children) visitWithPath(element.children, `${path}.children`, visit)
  }
}

/**
 * Joins the problems of the elements, inputs, colours and layouts first, then adds those that need
 * the screen's kind or the project's settings and components. The index has to be the screen's
 * position in project.screens, because the paths are built from it.
 */
export function screenProblems(
  screen: Screen,
  index: number,
  project: Project,
  elementChecks: ExpandedElementChecks,
): ProjectProblem[] {
  const { id, name, elements, params, layouts } = screen
  const base = `screens.${index}`
  const problems = [
    ...elementIdProblems(elements, `${base}.elements`, `screen ${name}`),
    ...elementChecks.problemsOf({ label: name, path: base, elements, params: screenParamDefaults(screen) }),
    ...duplicateProblems(
      params.map((param) => param.name),
      `${base}.params`,
      `input of ${name}`,
    ),
    ...Array.from(unknownColors(screen, project), (token) =>
      warning(base, `${name}: unknown style token "${token}"`),
    ),
    ...duplicateProblems(
      layouts.map((layout) => layout.id),
      `${base}.layouts`,
      `layout of ${name}`,
    ),
  ]
  // Frames are compared with the ids of the top-level elements, so a key that matches just a
  // nested child is warned about as well.
  const elementIds = new Set(elements.map((element) => element.id))
  for (const [layoutIndex, layout] of layouts.entries()) {
    const path = `${base}.layouts.${layoutIndex}`
    for (const key of Object.keys(layout.frames)) {
      if (elementIds.has(key)) continue
      problems.push(
        warning(path, `${name} · ${layout.name}: layout has a frame for missing element "${key}"`),
      )
    }
    // The warning comes once for each layout that the popup has, beside any warnings about its
    // frames.
    if (screen.kind === 'popup') {
      problems.push(warning(path, `${name}: popups use one size; layout "${layout.name}" is ignored`))
    }
  }
  // The path points at the setting and not at the screen, since that is where the popup was chosen
  // as the start.
  if (screen.kind === 'popup' && project.settings.startScreen === id) {
    problems.push(error('settings.startScreen', `Start screen "${name}" is a popup`))
  }
  for (const component of componentsUsed(project, elements)) {
    if (componentById(project.components, component)) continue
    problems.push(error(base, `${name}: uses missing component "${component}"`))
  }
  return problems
}

/**
 * Works like screenProblems but has no colour, layout or missing-component checks, and adds one
 * for a component that contains itself.
 */
export function componentProblems(
  component: Component,
  index: number,
  project: Project,
  elementChecks: ExpandedElementChecks,
): ProjectProblem[] {
  const { id, name, elements, params } = component
  const base = `components.${index}`
  const label = `component ${name}`
  const problems = elementIdProblems(elements, `${base}.elements`, label)
  const inputs = new Set<string>()
  for (const [paramIndex, param] of params.entries()) {
    // The later input is the one reported: the names a, b, a give a single error at params.2.
    if (inputs.has(param.name)) {
      problems.push(
        error(`${base}.params.${paramIndex}`, `Component ${name}: duplicate input "${param.name}"`),
      )
    }
    inputs.add(param.name)
  }
  // Returning here keeps a component that contains itself away from elementChecks. The id and
  // input problems found so far are still returned.
  if (componentsUsed(project, elements).has(id)) {
    return [...problems, error(base, `Component ${name} contains itself`)]
  }
  const owner = { label, path: base, elements, params: componentDefaults(component) }
  // The skipUnfilled option is set for components alone; screens are checked without it.
  return [...problems, ...elementChecks.problemsOf(owner, { skipUnfilled: true })]
}

/** Checks the ids in each list of siblings on its own. */
function elementIdProblems(
  elements: readonly Element[],
  listPath: string,
  label: string,
  problems: ProjectProblem[] = [],
): ProjectProblem[] {
  // A new set for each list lets elements in different groups share an id. Among siblings a, b, a
  // the error falls on index 2.
  const ids = new Set<string>()
  for (const [index, { id }] of elements.entries()) {
    if (ids.has(id)) problems.push(error(`${listPath}.${index}`, `Duplicate element id "${id}" on ${label}`))
    ids.add(id)
  }
  // Children come in a second loop, so the errors of a list precede those of its nested lists.
  // They are pushed into the shared array, which is why the result of the call is not used.
  for (const [index, { id, children }] of elements.entries()) {
    if (children) elementIdProblems(children, `${listPath}.${index}.children`, `${label}/${id}`, problems)
  }
  return problems
}

/** The colour tokens that the properties of the screen's elements name and the project does not have, each once. */
function unknownColors({ elements }: Screen, { styles }: Project): Set<string> {
  const unknown = new Set<string>()
  // The paths are not needed for this search, so the list path is left empty.
  visitWithPath(elements, '', ({ props }) => colorRefs(props, (name) => unknown.add(name)))
  // Taking the known colours out of the names found leaves the unknown ones, without a lookup for
  // each use.
  for (const { name } of styles.colors) unknown.delete(name)
  return unknown
}
