/*
 * Puts a live plant behind an OPC UA server, driven by a table that gives each node its type,
 * getter and optional setter. The server is initialized first, then gets a folder for each group
 * and a variable for each entry, and only then starts to listen. It holds no values of its own: a
 * read calls the getter on the plant, and a write changes the plant, whose next step works with
 * the new value.
 */
import { OPCUACertificateManager } from 'node-opcua-certificate-manager'
import { DataType, StatusCodes, setWarningLogger, Variant } from 'node-opcua-client'
import { OPCUAServer } from 'node-opcua-server'
import type { Plant } from './plant.ts'

/** What an OPC UA node shows, and how it is written, if it can be. */
interface PlantNode {
  type: DataType
  get(): number | boolean
  set?(value: number | boolean): void
}

/** Serves the plant's water quality and energy. Every client is welcome, but only on the loopback address. */
export async function startOpcUaServer(plant: Plant, port: number, folder: string): Promise<OPCUAServer> {
  setWarningLogger(() => {})
  const server = new OPCUAServer({
    port,
    host: '127.0.0.1',
    hostname: '127.0.0.1',
    serverCertificateManager: new OPCUACertificateManager({
      rootFolder: folder,
      automaticallyAcceptUnknownCertificate: true,
    }),
    buildInfo: { productName: 'Demo water works' },
  })
  // The address space exists only after this, and the nodes below are added to it.
  await server.initialize()
  const { addressSpace } = server.engine
  const namespace = addressSpace!.getOwnNamespace()
  const folders = new Map<string, ReturnType<typeof namespace.addFolder>>()
  for (const [name, { type, get, set }] of Object.entries(plantNodes(plant))) {
    // "Water.ChlorineSetpoint" becomes the variable ChlorineSetpoint in the folder Water, while
    // its node id keeps the full name: s=Water.ChlorineSetpoint. Clients address nodes by that id,
    // so renaming a key breaks them.
    const [group = '', browseName = ''] = name.split('.')
    const parent =
      folders.get(group) ?? namespace.addFolder(addressSpace!.rootFolder.objects, { browseName: group })
    // The next entry of the same group finds the folder here and does not add a second one.
    folders.set(group, parent)
    namespace.addVariable({
      componentOf: parent,
      browseName,
      nodeId: `s=${name}`,
      dataType: type,
      minimumSamplingInterval: 100,
      value: {
        get: () => new Variant({ dataType: type, value: get() }),
        ...(set && {
          // Only entries with a setter get this function; the others show a value and offer no way
          // to write it.
          set: ({ value }: Variant) => {
            set(value)
            return StatusCodes.Good
          },
        }),
      },
    })
  }
  await server.start()
  return server
}

function plantNodes(plant: Plant): Record<string, PlantNode> {
  return {
    'Water.Chlorine': { type: DataType.Double, get: () => plant.chlorine },
    'Water.ChlorineSetpoint': {
      type: DataType.Double,
      get: () => plant.chlorineSetpoint,
      set: (value) => {
        plant.chlorineSetpoint = Number(value)
      },
    },
    'Dosing.Run': {
      type: DataType.Boolean,
      get: () => plant.dosing,
      set: (value) => {
        plant.dosing = value === true
      },
    },
    'Ambient.Temperature': { type: DataType.Double, get: () => plant.temperature },
    'Energy.Power': { type: DataType.Double, get: () => plant.power },
    'Energy.Total': { type: DataType.Double, get: () => plant.energy },
    'Server.Heartbeat': { type: DataType.UInt32, get: () => Math.floor(plant.time) },
  }
}
