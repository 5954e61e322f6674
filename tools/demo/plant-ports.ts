import { randomInt } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DEPLOYMENTS_DIR, deploymentIn, RUNTIME_DB_FILE } from '@zelmora/basics/node'
import { projectVarDefaults } from '@zelmora/project-schema'
import { demoProject } from '@zelmora/project-schema/demo'
import { isDeployKit, openDeployKit, openPackage } from '@zelmora/project-schema/node'

/** The ports at which a demo project looks for its devices. */
export interface PlantPorts {
  modbusPort: number
  opcuaPort: number
}

/**
 * Ports for a new demo, chosen at random so that several demos can run side by side. They lie below the ports that the
 * system gives out by itself.
 */
export function newPlantPorts(): PlantPorts {
  const modbusPort = 2 * randomInt(5000, 16_000)
  return { modbusPort, opcuaPort: modbusPort + 1 }
}

/** The ports of the demo that a station starts with; `undefined` for any other project, which needs no plant. */
export function plantPortsOf(dataFolder: string, givenPackage?: string): PlantPorts | undefined {
  try {
    const bytes = readFileSync(givenPackage ?? currentPackage(dataFolder))
    const kit = isDeployKit(bytes) ? openDeployKit(bytes) : undefined
    const { project } = kit ? (kit.ok ? kit.pkg : {}) : openPackage(bytes)
    const demo = demoProject()
    if (project?.id !== demo.id) return undefined
    const { CONTROLLER_HOST, MODBUS_PORT, OPCUA_PORT } = projectVarDefaults(project)
    if (CONTROLLER_HOST !== projectVarDefaults(demo).CONTROLLER_HOST) return undefined
    return { modbusPort: Number(MODBUS_PORT), opcuaPort: Number(OPCUA_PORT) }
  } catch {
    // No project can be read, so that no plant is needed. The engine tells why.
    return undefined
  }
}

function currentPackage(dataFolder: string): string {
  return join(dataFolder, DEPLOYMENTS_DIR, String(deploymentIn(join(dataFolder, RUNTIME_DB_FILE))))
}
