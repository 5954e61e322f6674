/*
 * Assembles the demo project from the tags, scripts, screens and other parts defined beside it,
 * and runs the whole through the Project schema. The host and ports become defaults of site
 * variables, which connections and screens refer to by name. A station can thus be adapted through
 * its variables while the screens and connections stay as they are.
 */
import { SCHEMA_VERSION } from '../migrations/versions.ts'
import { Project } from '../records/project.ts'
import type { Variable } from '../records/vocabulary.ts'
import { DEFAULT_ALARM_CLASSES, DEFAULT_ROLES } from './demo-classes-and-roles.ts'
import { DEMO_COMPONENTS } from './demo-components.ts'
import { DEMO_RECIPE_TYPES, DEMO_REPORTS } from './demo-recipes-and-reports.ts'
import { DEMO_SCREENS } from './demo-screens.ts'
import { DEMO_SCRIPTS } from './demo-scripts.ts'
import { CONTROLLER, DEMO_TAGS, WATER_SERVER } from './demo-tags.ts'

interface DemoOptions {
  /** Where the controller and the OPC UA server are reached. */
  host?: string | undefined
  /**
   * Stored in two places: as the default of MODBUS_PORT and as the number in the controller's
   * params, where vars links the port to that variable.
   */
  modbusPort?: number | undefined
  opcuaPort?: number | undefined
}

/**
 * A small pump station: a wet well with two pumps on a Modbus controller, water quality and energy on an OPC UA
 * server, and a project script that keeps the level.
 */
export function demoProject(options: DemoOptions = {}): Project {
  // The defaults also apply to an option passed as undefined, which the types allow.
  const { host = '127.0.0.1', modbusPort = 5020, opcuaPort = 4840 } = options
  // parse throws if a part doesn't fit the schema, and fills in the fields that parts such as the
  // screens and components leave to defaults. Ids used across parts must agree: startScreen names
  // a screen, anonymousRole a role, and the connection ids come from the same module as the tags.
  return Project.parse({
    schemaVersion: SCHEMA_VERSION,
    id: 'demo-pump-station',
    name: 'Demo pump station',
    description: 'A wet well with two pumps, water quality and energy',
    settings: {
      startScreen: 'overview',
      theme: 'dark',
      anonymousRole: 'viewer',
      sessionTimeoutMin: 30,
      historianSync: 'NORMAL',
      locale: 'en',
      legacyFrame: true,
      // At the right, messages would cover the buttons that stop the pumps.
      runtime: { toastCorner: 'bottom-left' },
    },
    variables: siteVariables(host, modbusPort, opcuaPort),
    connections: [
      {
        id: CONTROLLER,
        name: 'Pump controller',
        driver: 'modbus-tcp',
        pollMs: 250,
        vars: { port: 'MODBUS_PORT' },
        params: {
          host: '${CONTROLLER_HOST}',
          port: modbusPort,
          unitId: 1,
          timeoutMs: 1500,
          byteOrder: 'ABCD',
          maxRegistersPerRead: 100,
        },
      },
      {
        id: WATER_SERVER,
        name: 'Water quality and energy',
        driver: 'opcua',
        pollMs: 500,
        params: {
          endpointUrl: 'opc.tcp://${CONTROLLER_HOST}:${OPCUA_PORT}',
          securityMode: 'None',
          securityPolicy: 'None',
          auth: 'anonymous',
          publishingIntervalMs: 250,
          samplingIntervalMs: 250,
        },
      },
    ],
    tags: DEMO_TAGS,
    alarmClasses: DEFAULT_ALARM_CLASSES,
    roles: DEFAULT_ROLES,
    scripts: DEMO_SCRIPTS,
    recipeTypes: DEMO_RECIPE_TYPES,
    reports: DEMO_REPORTS,
    styles: {
      colors: [
        { name: 'title', value: '#f3f3f4', light: '#0e0f11', description: 'Titles of the screens' },
        { name: 'water', value: '#3f5a76', light: '#a9bdd2', description: 'Water in the wet well' },
      ],
    },
    components: DEMO_COMPONENTS,
    screens: DEMO_SCREENS,
  })
}

/** What differs from station to station; a site file may set each of them. */
function siteVariables(host: string, modbusPort: number, opcuaPort: number): Partial<Variable>[] {
  // Screens and bindings use these names inside ${...}, so a renamed variable must be renamed
  // there too. PUMP_COUNT stops at 2 because the screens draw two pumps; with 1, the condition
  // ${PUMP_COUNT} > 1 is false and hides the second. Partial suffices as the type, since
  // Project.parse completes the entries.
  return [
    {
      name: 'SITE_NAME',
      type: 'string',
      default: 'Northfield',
      description: 'Shown in the titles of the screens',
    },
    {
      name: 'CONTROLLER_HOST',
      type: 'string',
      default: host,
      description: 'Address of the controller and the OPC UA server',
    },
    {
      name: 'MODBUS_PORT',
      type: 'number',
      default: modbusPort,
      min: 1,
      max: 65_535,
      description: 'Modbus TCP port of the controller',
    },
    {
      name: 'OPCUA_PORT',
      type: 'number',
      default: opcuaPort,
      min: 1,
      max: 65_535,
      description: 'Port of the OPC UA server',
    },
    { name: 'PUMP_COUNT', type: 'number', default: 2, min: 1, max: 2, description: 'Installed pumps' },
    {
      name: 'DOSING_INSTALLED',
      type: 'bool',
      default: true,
      description: 'Whether the station doses chlorine',
    },
  ]
}
