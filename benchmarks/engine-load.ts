/*
 * Deploys a packed project of 50,000 tags several times and takes three figures: the whole deploy,
 * the longest time that it holds up the event loop, and the gap between the old project and the
 * new. The package is made once beforehand, so its packing and signing do not count. An attached
 * client notes when it hears of the project, and the stopped device of the previous project tells
 * when the gap began.
 */
import { Project } from '@zelmora/project-schema'
import { sha256 } from '@zelmora/project-schema/node'
import { newSigner, packProject } from '@zelmora/project-schema/test-support'
import { makeProject } from './make-project.ts'
import { startStation } from './make-station.ts'
import { compareAsyncTimes, longestHold, printFigure, timeOf } from './measure.ts'

/** Deploying a project of 50,000 tags, from the package's bytes to the moment when its clients hear of it. */
const document = makeProject({ tags: 50_000, screens: 200, instances: 50 })
const text = JSON.stringify(document)
// This text has the form of a hash, but is the hash of no password.
const password = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`
const engineer = { username: 'eve', roles: ['admin'], password }
const packageBytes = packProject(Project.parse(document), [engineer], newSigner())

const { devices, engine, stop } = await startStation()
let loadedAt = 0
engine.attach({
  station: 'local',
  send(frame) {
    // The gap ends when a client is told of the project, and not when the deploy call returns.
    if ('event' in frame && frame.event === 'project') loadedAt = performance.now()
  },
})

const megabytes = Math.round(text.length / 1e6)
let withoutProject = Number.POSITIVE_INFINITY
let held = Number.POSITIVE_INFINITY
await compareAsyncTimes(
  `deploying a ${megabytes} MB project, against reading, checking and hashing its text (aim: 8)`,
  async () => {
    // Has to be read before the deploy, which brings devices of its own. In the first round no
    // project runs yet, so there is no gap to measure.
    const running = devices.at(-1)
    // Keeps the best round, as the other figures do, so that a disturbance from outside does not
    // count.
    held = Math.min(held, await longestHold(() => engine.deployPackage(packageBytes, 'eve')))
    if (running) withoutProject = Math.min(withoutProject, loadedAt - running.stoppedAt)
  },
  () => {
    // The least that a deploy has to do with the text: parse it, check it against the schema and
    // hash it.
    Project.parse(JSON.parse(text))
    sha256(text)
  },
  5,
)
printFigure(
  `longest wait of outputs, values and alarms during that deploy (aim: 100 ms), against JSON.parse of its text`,
  held,
  Math.min(...Array.from({ length: 5 }, () => timeOf(() => JSON.parse(text)))),
)
const name = 'milliseconds between two projects of 50,000 tags (aim: 1000)'
console.log(JSON.stringify({ name, value: Math.round(withoutProject) }))
await stop()
