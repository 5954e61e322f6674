import { Engine } from '../../src/engine.ts'

/** Starts an engine on a data folder, says what it runs, and ends without a stop. */
const engine = new Engine({ dataDir: process.argv[2]! })
await engine.start()
console.log('runs', engine.parts.state.project?.name)
process.exit()
