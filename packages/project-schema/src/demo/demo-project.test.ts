/*
 * Tests the demo project as a whole: it parses without problems, its screens resolve completely,
 * its lamps label no unlisted value, and the connection options change only what they should. Each
 * test builds its own project, so none depends on another.
 */
import { expect, test } from 'vitest'
import { parseProject } from '../checks/parse-project.ts'
import { resolveScreen } from '../expansion/expand-elements.ts'
import { screenParamDefaults } from '../expansion/popups-and-clicks.ts'
import { projectVarDefaults } from '../site/variables.ts'
import { demoProject } from './demo-project.ts'

test('the demo has no problem, and nothing on its screens is missing or unfilled', () => {
  // The trip through JSON gives the parser what a saved project would hold, without undefined
  // fields.
  const { project, problems } = parseProject(JSON.parse(JSON.stringify(demoProject())))
  expect(problems).toEqual([])
  const vars = projectVarDefaults(project!)
  for (const screen of project!.screens) {
    const elements = resolveScreen(project!, screen, { vars, params: screenParamDefaults(screen) })
    expect(elements.filter(({ type }) => type === 'core.missing')).toEqual([])
    // Finds placeholders left unfilled, such as {pump} or the braces of ${SITE_NAME}. JSON's own
    // braces don't match, since a quote follows them.
    expect(JSON.stringify(elements)).not.toMatch(/\{[A-Za-z_]+\}/)
  }
})

test('a lamp claims nothing of a pump that nothing is known of', () => {
  const { screens, components } = demoProject()
  const elements = [...screens, ...components].flatMap(({ elements }) => elements)
  const lamps = elements.filter(({ type }) => type === 'core.multistate')
  expect(lamps.length).toBeGreaterThan(0)
  expect(lamps.filter(({ props }) => props.label !== undefined)).toEqual([])
})

test('another host and other ports change the variables and the stored port, and nothing else', () => {
  const text = JSON.stringify(demoProject({ host: 'plc.local', modbusPort: 1502, opcuaPort: 14_840 }))
  // Putting the defaults back must restore the demo exactly, which works only while the three
  // chosen values occur nowhere else in it.
  const back = text
    .replaceAll('plc.local', '127.0.0.1')
    .replaceAll('14840', '4840')
    .replaceAll('1502', '5020')
  expect(JSON.parse(back)).toEqual(demoProject())
  // Once as the default of MODBUS_PORT and once as the port of the controller connection.
  expect(text.match(/1502/g)).toHaveLength(2)
})
