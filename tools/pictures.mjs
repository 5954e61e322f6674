// Takes pictures of everything that the operator's window shows, for people to look at: `npm run pictures`, or
// `npm run pictures -- alarm` for those whose name holds "alarm". They come into node_modules/.cache/pictures.
import { startVitest } from 'vitest/node'

process.env.PICTURES = process.argv[2] ?? ''
const vitest = await startVitest('test', [], {
  include: ['app/test/window/pictures/take-pictures.ts'],
  reporters: ['default'],
  run: true,
  testTimeout: 900_000,
})
await vitest.close()
