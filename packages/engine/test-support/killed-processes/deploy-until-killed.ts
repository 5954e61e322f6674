import { readFileSync } from 'node:fs'
import { Engine } from '../../src/engine.ts'
import { watchWrites } from './watched-writes.ts'

/** Deploys a kit on a data folder and ends like a killed process after the given number of writes, or after all. */
const [, , dataDir, kitFile, unlockCode, lastWrite] = process.argv as string[]

const engine = new Engine({ dataDir: dataDir!, log: () => {} })
await engine.start()
let writes = 0
watchWrites(() => {
  writes += 1
  if (writes > Number(lastWrite)) process.kill(process.pid, 'SIGKILL')
})
await engine.deployKit(readFileSync(kitFile!), 'Line 1', 'cli', undefined, { unlockCode })
process.kill(process.pid, 'SIGKILL')
