/*
 * Starts a real OPC UA server on a free loopback port and returns handles with which a test
 * changes, disturbs and inspects it. The order of the steps matters: the certificate is made
 * before the server that uses it, the address space exists only after `initialize`, and the
 * session listener is attached before `start` so that it misses no session. The map `nodes` is
 * shared by the methods that add, answer for and remove nodes, while the collected sessions serve
 * those that end subscriptions or sessions. The caller has to call `close`, which also removes the
 * temporary folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AddVariableOptions, UAVariable } from 'node-opcua-address-space'
import { OPCUACertificateManager } from 'node-opcua-certificate-manager'
import {
  DataType,
  type StatusCode,
  StatusCodes,
  setWarningLogger,
  VariantArrayType,
  type VariantOptions,
  type WriteValueOptions,
} from 'node-opcua-client'
import { OPCUAServer, type ServerSession } from 'node-opcua-server'

type StatusCodeCallback = (error: null, status: StatusCode) => void

export interface TestServer {
  port: number
  /** The server's nodes by name. The node id is "ns=1;s=<name>". */
  nodes: Map<string, UAVariable>
  /** Names and passwords that were tried. */
  signIns: string[]
  server: OPCUAServer
  addNode(name: string, value: VariantOptions, options?: Partial<AddVariableOptions>): void
  /** Answers writes to a node in this way. The node itself keeps its value. */
  answerWrites(name: string, answer: (value: unknown) => StatusCode | Promise<StatusCode>): void
  removeNode(name: string): void
  /** Forgets all subscriptions, and tells nobody. */
  dropSubscriptions(): void
  /** As when an administrator changes a password. */
  endSessions(): void
  close(): Promise<void>
}

/**
 * The Int64 is given as its high and low 32 bits; with all bits set it is -1. The Float is NaN, so
 * that a test can see how a value that is no number is reported.
 */
const NODES: Record<string, VariantOptions> = {
  Double: { dataType: DataType.Double, value: 1.5 },
  Float: { dataType: DataType.Float, value: Number.NaN },
  Int16: { dataType: DataType.Int16, value: -3 },
  Int64: { dataType: DataType.Int64, arrayType: VariantArrayType.Scalar, value: [0xffff_ffff, 0xffff_ffff] },
  Bool: { dataType: DataType.Boolean, value: false },
  Text: { dataType: DataType.String, value: 'open' },
}

/**
 * With a single chunk of 65,536 bytes, a whole request or answer has to fit into 64 KB.
 */
const SHORT_MESSAGES = {
  receiveBufferSize: 65_536,
  sendBufferSize: 65_536,
  maxMessageSize: 65_536,
  maxChunkCount: 1,
}

interface TestServerOptions {
  /**
   * Counted for each subscription; 1000 if left out.
   */
  mostMonitoredItems?: number
  /**
   * 10 if left out.
   */
  mostSessions?: number
  /** Takes many operations in a call, but only 64 KB. */
  hasShortMessages?: boolean
  /**
   * The certificate is valid for 365 days from here, so an early date gives one that has expired
   * and a late date one that is not valid yet.
   */
  certificateFrom?: Date
  /** Machines with a namespace each, from number 2 on. Its node "s=Name" holds the machine's name. */
  machines?: string[]
}

/** A server that takes only a few operations in a call. "ann" signs in with "secret". */
export async function startTestServer(
  extraNodes: number,
  options: TestServerOptions = {},
): Promise<TestServer> {
  const folder = mkdtempSync(join(tmpdir(), 'opcua-server-'))
  const signIns: string[] = []
  setWarningLogger(() => {})
  const serverCertificateManager = new OPCUACertificateManager({
    rootFolder: folder,
    automaticallyAcceptUnknownCertificate: true,
  })
  const certificateFile = join(folder, 'certificate.pem')
  await serverCertificateManager.initialize()
  // The application URI has to equal the one in `serverInfo` below, since OPC UA ties a
  // certificate to its application by it.
  await serverCertificateManager.createSelfSignedCertificate({
    applicationUri: 'urn:test-server',
    dns: ['127.0.0.1'],
    outputFile: certificateFile,
    subject: '/CN=Test server',
    startDate: options.certificateFrom ?? new Date(),
    validity: 365,
  })
  // Port 0 lets the system choose, so several servers can run side by side. With the default
  // limits, 56 nodes take at least 6 calls to monitor and 12 to read.
  const server = new OPCUAServer({
    port: 0,
    host: '127.0.0.1',
    hostname: '127.0.0.1',
    serverInfo: { applicationUri: 'urn:test-server' },
    serverCertificateManager,
    certificateFile,
    serverCapabilities: {
      maxSessions: options.mostSessions ?? 10,
      maxMonitoredItemsPerSubscription: options.mostMonitoredItems ?? 1000,
      operationLimits: options.hasShortMessages
        ? { maxNodesPerRead: 10_000, maxMonitoredItemsPerCall: 10_000 }
        : { maxNodesPerRead: 5, maxMonitoredItemsPerCall: 10, maxNodesPerBrowse: 10 },
    },
    ...(options.hasShortMessages && { transportSettings: { adjustTransportLimits: () => SHORT_MESSAGES } }),
    userManager: {
      isValidUser(name: string, password: string) {
        // Noted before it is judged, so refused attempts count too.
        signIns.push(`${name} ${password}`)
        return name === 'ann' && password === 'secret'
      },
    },
  })
  await server.initialize()
  const { addressSpace } = server.engine
  const namespace = addressSpace!.getOwnNamespace()
  const plant = namespace.addFolder(addressSpace!.rootFolder.objects, {
    browseName: 'Plant',
    nodeId: 's=Plant',
  })
  const nodes = new Map<string, UAVariable>()
  // Each value equals its index, `N7` holding 7, so mixed-up answers would show.
  const extra = Array.from({ length: extraNodes }, (_, index): [string, VariantOptions] => [
    `N${index}`,
    { dataType: DataType.Int32, value: index },
  ])
  // `options` comes last and can therefore replace the data type that the value suggests: a node
  // may declare the abstract `Number` and hold a UInt16.
  const addNode: TestServer['addNode'] = (name, value, options) => {
    const node = namespace.addVariable({
      componentOf: plant,
      browseName: name,
      nodeId: `s=${name}`,
      dataType: value.dataType!,
      minimumSamplingInterval: 50,
      ...options,
    })
    node.setValueFromSource(value, StatusCodes.Good)
    nodes.set(name, node)
  }
  for (const [name, value] of [...Object.entries(NODES), ...extra]) addNode(name, value)
  for (const machine of options.machines ?? []) {
    // The node id is the same for every machine and only the namespace differs: for `['saw',
    // 'press']` the saw is `ns=2;s=Name` and the press `ns=3;s=Name`.
    const node = addressSpace!.registerNamespace(`urn:${machine}`).addVariable({
      componentOf: plant,
      browseName: machine,
      nodeId: 's=Name',
      dataType: DataType.String,
    })
    node.setValueFromSource({ dataType: DataType.String, value: machine })
    nodes.set(machine, node)
  }
  const sessions: ServerSession[] = []
  server.on('create_session', (session) => sessions.push(session))
  await server.start()
  return {
    port: server.endpoints[0]!.port,
    nodes,
    signIns,
    server,
    addNode,
    answerWrites(name, answer) {
      // Replaces the method on this one node object. `tell` is called only when the answer has
      // resolved, so a promise that stays open leaves the client's write unanswered.
      const writeAttribute = async (
        _context: unknown,
        { value }: WriteValueOptions,
        tell: StatusCodeCallback,
      ) => tell(null, await answer(value?.value?.value))
      Object.assign(nodes.get(name)!, { writeAttribute })
    },
    removeNode: (name) => addressSpace!.deleteNode(nodes.get(name)!),
    dropSubscriptions() {
      for (const session of sessions) {
        for (const { id } of session.publishEngine?.subscriptions ?? []) session.deleteSubscription(id)
      }
    },
    endSessions() {
      // `splice` empties the list, so a second call touches only sessions made since. Those that
      // have ended by themselves are unknown to the engine and are passed over.
      for (const { authenticationToken } of sessions.splice(0)) {
        if (server.engine.getSession(authenticationToken)) {
          server.engine.closeSession(authenticationToken, true, 'Terminated')
        }
      }
    },
    async close() {
      // Shut down first, because the server's key and certificate lie in the folder that is
      // removed next.
      await server.shutdown(0)
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
