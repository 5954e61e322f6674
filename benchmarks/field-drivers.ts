/*
 * Measures how fast field values pass through a driver process, for Modbus and then for OPC UA,
 * each against the bare protocol library. The script forks itself: without a role argument it is
 * the parent that measures, and with one it is a simulated device or a bare OPC UA listener. A
 * child reports by a first message that it is ready, servers with their port, and exits when the
 * parent disconnects. The parent creates one temporary folder, passes it to the children for their
 * certificates, and removes it at the end.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { answerTo, modbusDevice } from '@zelmora/driver-modbus/test-support'
import { DriverProc } from '@zelmora/engine'
import type { DriverItem } from '@zelmora/plugin-api'
import { Connection } from '@zelmora/project-schema'
import ModbusRTU from 'modbus-serial'
import { OPCUACertificateManager } from 'node-opcua-certificate-manager'
import {
  AttributeIds,
  ClientMonitoredItemGroup,
  DataType,
  OPCUAClient,
  setWarningLogger,
  TimestampsToReturn,
} from 'node-opcua-client'
import { OPCUAServer } from 'node-opcua-server'
import { amount } from './measure.ts'

/** Field values through a driver process, against the bare protocol library. Every device has its own process. */

const REGISTERS = 5000
/**
 * REGISTERS and NODES have to be multiples of this, because the loops below ask for whole blocks
 * up to the end. REGISTERS / BLOCK, here 50, also serves as the number of reads in one poll.
 */
const BLOCK = 100
const NODES = amount(5000, 100)
/**
 * The server changes its nodes at this pace, and both clients sample and publish at it, so driver
 * and bare listener face the same load.
 */
const INTERVAL_MS = 250
/** The pause between two polls, which does not count. */
const POLL_PAUSE_MS = 1
/** The driver has to read so many blocks until its code is as fast as it gets. */
const WARM_READS = amount(20_000, 100)
const MEASURED_MS = amount(5000, 100)

const folder = process.argv[3] ?? mkdtempSync(join(tmpdir(), 'benchmark-drivers-'))
const roles: Record<string, () => Promise<void>> = { serveModbus, serveOpcUa, listenToOpcUa }
const role = roles[process.argv[2] ?? '']

if (role) {
  // The servers and timers of a role would keep its process alive. Losing the channel to the
  // parent ends it, also when the parent dies early.
  process.on('disconnect', () => process.exit())
  await role()
} else {
  // The script was built beside the benchmarks.
  const script = join(import.meta.dirname, 'driver-host.cjs')
  await measureModbus(script)
  await measureOpcUa(script)
  rmSync(folder, { recursive: true, force: true })
}

/** Starts this file in another role, and waits for what it has to say first. */
async function start(name: string, ...args: string[]): Promise<{ child: ChildProcess; port: number }> {
  // The child finds the role in argv[2], the folder in argv[3] and further arguments from argv[4]
  // on.
  const child = fork(process.argv[1]!, [name, folder, ...args])
  const [port] = await once(child, 'message')
  return { child, port }
}

function print(name: string, value: number, baseline: number): void {
  // Rounds to three significant digits, so 12,345 is printed as 12300. The ratio is worked out
  // from the unrounded numbers.
  const [a, b, ratio] = [value, baseline, value / baseline].map((number) => Number(number.toPrecision(3)))
  console.log(JSON.stringify({ name, value: a, baseline: b, ratio }))
}

async function measureModbus(script: string): Promise<void> {
  const { child, port } = await start('serveModbus')
  const items = Array.from(
    { length: REGISTERS },
    (_, offset): DriverItem => ({
      id: `Tag${offset}`,
      address: `hr:${offset}`,
      dataType: 'uint16',
    }),
  )
  // Runs before the driver starts, so that the bare library has the device to itself.
  const bareRegisters = await readBare(port)
  const params = { host: '127.0.0.1', port, maxRegistersPerRead: BLOCK }
  const connection = Connection.parse({ id: 'plc', name: 'PLC', driver: 'modbus-tcp', params })
  const driver = new DriverProc({ ...connection, pollMs: POLL_PAUSE_MS }, items, script)
  let values = 0
  driver.on('values', (changed) => {
    values += changed.length
  })
  driver.start()
  while ((await readsOf(driver)) < WARM_READS) await pause(100)
  // The read counter comes from the driver's diagnosis. This checks separately that values have
  // reached this process too.
  if (values < WARM_READS) throw new Error('The values do not arrive')

  const readsBefore = await readsOf(driver)
  const startedAt = performance.now()
  await pause(MEASURED_MS)
  // The counter is in blocks, so 10,000 reads are 200 polls. Over 5000 ms their pauses take 200 ms
  // off, which leaves 4800 ms and about 208,333 registers a second. The reads are fetched before
  // the clock is read, so the wait for them counts as time.
  const polls = ((await readsOf(driver)) - readsBefore) / (REGISTERS / BLOCK)
  const polledMs = performance.now() - startedAt - polls * POLL_PAUSE_MS
  const perSecond = (1000 * REGISTERS * polls) / polledMs
  print('Modbus registers a second (aim: 0.67)', perSecond, bareRegisters)

  // Both are measured in turns, so that they meet the same state of the machine. The bare reads go to a device that has
  // nothing else to do.
  const idle = await start('serveModbus')
  const master = new ModbusRTU()
  await master.connectTCP('127.0.0.1', { port: idle.port })
  const times: number[] = []
  const bareTimes: number[] = []
  for (let value = 0; value < amount(1000, 10); value += 1) {
    await pause(1)
    const bareSentAt = performance.now()
    await master.writeRegister(0, value)
    bareTimes.push(performance.now() - bareSentAt)
    await pause(1)
    const sentAt = performance.now()
    const [result] = await driver.write([{ ...items[0]!, value }])
    // A missing result counts as a failure too.
    if (!result?.ok) throw new Error(result?.error)
    times.push(performance.now() - sentAt)
  }
  // The last term is the time of one block read in milliseconds: at 200,000 registers a second,
  // 100 registers take 0.5 ms.
  print(
    'milliseconds of a write during a poll, against three bare ones and a block read (aim: 1)',
    median(times),
    3 * median(bareTimes) + (1000 * BLOCK) / bareRegisters,
  )
  master.close(() => {})
  idle.child.disconnect()
  // The driver stops before its device goes away, so that it does not meet a lost connection.
  await driver.stop()
  child.disconnect()
}

/** How many registers are read in a second by the bare library. */
async function readBare(port: number): Promise<number> {
  const master = new ModbusRTU()
  await master.connectTCP('127.0.0.1', { port })
  const readAll = async () => {
    for (let offset = 0; offset < REGISTERS; offset += BLOCK) await master.readHoldingRegisters(offset, BLOCK)
  }
  // One pass outside the clock, so that connecting and first calls do not count.
  await readAll()
  let polls = 0
  const startedAt = performance.now()
  // The clock is checked between whole passes, so the last one may run past the limit. The time is
  // therefore taken again afterwards and not assumed to be MEASURED_MS.
  while (performance.now() - startedAt < MEASURED_MS) {
    await readAll()
    polls += 1
  }
  const seconds = (performance.now() - startedAt) / 1000
  master.close(() => {})
  return (polls * REGISTERS) / seconds
}

/** How many blocks the driver has read. */
async function readsOf(driver: DriverProc): Promise<number> {
  // The old object is kept before asking, and the wait ends when the driver holds another one.
  // This relies on the diagnosis being replaced and not updated in place.
  const { diag } = driver
  driver.refreshDiag()
  while (driver.diag === diag) await pause(1)
  return driver.diag.reads
}

async function measureOpcUa(script: string): Promise<void> {
  const { child, port } = await start('serveOpcUa')
  const endpointUrl = `opc.tcp://127.0.0.1:${port}`
  const params = { endpointUrl, publishingIntervalMs: INTERVAL_MS, samplingIntervalMs: INTERVAL_MS }
  const connection = Connection.parse({ id: 'opc', name: 'OPC', driver: 'opcua', params })
  const items = Array.from(
    { length: NODES },
    (_, index): DriverItem => ({
      id: `Tag${index}`,
      address: `ns=1;s=N${index}`,
      dataType: 'int32',
    }),
  )
  const certificateFolder = join(folder, 'driver')
  const driver = new DriverProc(connection, items, script, { certificateFolder })
  let changes = 0
  driver.on('values', (changed) => {
    changes += changed.length
  })
  driver.start()
  const listener = await start('listenToOpcUa', endpointUrl)
  // One value for each node would give just NODES, so reaching twice that shows that changes keep
  // coming after the first values.
  while (changes < 2 * NODES) await pause(20)

  const before = { changes, cpu: cpuSeconds(driver.pid()!), bareCpu: cpuSeconds(listener.child.pid!) }
  // The first message starts the listener's count and gets no answer. The second, after the pause,
  // makes it send the count.
  listener.child.send('count')
  await pause(2 * MEASURED_MS)
  const counted = once(listener.child, 'message')
  listener.child.send('count')
  const seconds = (2 * MEASURED_MS) / 1000
  // Read before waiting for the listener's answer, so that both counts cover nearly the same span.
  // With 5000 nodes changing every 250 ms, 20,000 changes a second are possible.
  const arrived = changes - before.changes
  const [bareChanges] = await counted
  print('OPC UA changes a second (aim: 1)', arrived / seconds, bareChanges / seconds)
  const cpu = cpuSeconds(driver.pid()!) - before.cpu
  const bareCpu = cpuSeconds(listener.child.pid!) - before.bareCpu
  print('processor time of the OPC UA driver (aim: 1.5)', cpu / seconds, bareCpu / seconds)
  await driver.stop()
  listener.child.disconnect()
  child.disconnect()
}

/** The processor time of a process. Linux counts it in hundredths of a second. */
function cpuSeconds(pid: number): number {
  // The process name in parentheses may contain spaces, so the fields are split after it. Index 0
  // is then the third field of the file, and 11 and 12 are user and system time. Counts of 150 and
  // 50 give 2 seconds.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100
}

function median(values: number[]): number {
  // Sorts a copy and leaves the caller's list as it is. For an even length this is the upper of
  // the two middle values, index 500 of 1000. The list must not be empty.
  return values.toSorted((a, b) => a - b)[values.length >> 1]!
}

async function serveModbus(): Promise<void> {
  const registers = new Uint16Array(REGISTERS)
  const memory = {
    // The area is ignored, so all areas share one set of registers.
    read: (_area: string, offset: number) => registers[offset],
    write(_area: string, offset: number, value: number) {
      registers[offset] = value
      return true
    },
  }
  const server = modbusDevice((request) => answerTo(request, memory)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  process.send?.((server.address() as AddressInfo).port)
}

async function serveOpcUa(): Promise<void> {
  setWarningLogger(() => {})
  // The port goes into the server's options and into the message to the parent, so it has to be
  // known beforehand.
  const port = await freePort()
  const server = new OPCUAServer({
    port,
    host: '127.0.0.1',
    hostname: '127.0.0.1',
    serverCertificateManager: certificates('server'),
  })
  await server.initialize()
  const { addressSpace } = server.engine
  const namespace = addressSpace!.getOwnNamespace()
  const nodes = Array.from({ length: NODES }, (_, index) =>
    namespace.addVariable({
      organizedBy: addressSpace!.rootFolder.objects,
      browseName: `N${index}`,
      nodeId: `s=N${index}`,
      dataType: DataType.Int32,
      minimumSamplingInterval: 50,
    }),
  )
  let value = 0
  const change = () => {
    value += 1
    // All nodes get a new value at once, so each round is a change for each of them.
    for (const node of nodes) node.setValueFromSource({ dataType: DataType.Int32, value })
  }
  // Gives the nodes a value before the server accepts clients.
  change()
  setInterval(change, INTERVAL_MS)
  await server.start()
  process.send?.(port)
}

/** Counts changes that the bare library receives. */
async function listenToOpcUa(): Promise<void> {
  setWarningLogger(() => {})
  const client = OPCUAClient.create({
    endpointMustExist: false,
    clientCertificateManager: certificates('listener'),
  })
  await client.connect(process.argv[4]!)
  const session = await client.createSession()
  // OPC UA wants the lifetime count to be at least three times the keep-alive count, which 100
  // against 10 fulfils.
  const subscription = await session.createSubscription2({
    requestedPublishingInterval: INTERVAL_MS,
    requestedLifetimeCount: 100,
    requestedMaxKeepAliveCount: 10,
    maxNotificationsPerPublish: 1000,
    publishingEnabled: true,
    priority: 10,
  })
  let changes = 0
  for (let start = 0; start < NODES; start += BLOCK) {
    const group = ClientMonitoredItemGroup.create(
      subscription,
      Array.from({ length: BLOCK }, (_, index) => ({
        nodeId: `ns=1;s=N${start + index}`,
        attributeId: AttributeIds.Value,
      })),
      { samplingInterval: INTERVAL_MS, queueSize: 1, discardOldest: true },
      TimestampsToReturn.Both,
    )
    group.on('changed', () => {
      changes += 1
    })
    // Groups are set up one after another, so the ready message at the end means that all nodes
    // are monitored.
    await once(group, 'initialized')
  }
  let counting = false
  // Changes from before the first message are dropped by the reset. Each later message answers
  // with the count since the previous one.
  process.on('message', () => {
    if (counting) process.send?.(changes)
    counting = true
    changes = 0
  })
  // The 0 just signals readiness. It lands in the port that start returns, which is not used for
  // this role.
  process.send?.(0)
}

function certificates(name: string): OPCUACertificateManager {
  return new OPCUACertificateManager({
    rootFolder: join(folder, name),
    automaticallyAcceptUnknownCertificate: true,
  })
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // Port 0 let the system choose. The probe has to be closed completely before another server can
  // listen on that port.
  await new Promise((resolve) => server.close(resolve))
  return port
}
