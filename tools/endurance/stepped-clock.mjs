// Loaded into the station's processes before anything else: moves their wall clock by as many milliseconds as the file
// says that STEPPED_CLOCK names. Measured time goes on.
import { readFileSync } from 'node:fs'

const RealDate = Date
const realNow = Date.now
let offset = 0
const look = () => {
  offset = Number(readFileSync(process.env.STEPPED_CLOCK, 'utf8'))
}
look()
setInterval(look, 100).unref()

Date.now = () => realNow() + offset
globalThis.Date = new Proxy(RealDate, {
  construct: (target, args, newTarget) =>
    Reflect.construct(target, args.length > 0 ? args : [Date.now()], newTarget),
})
RealDate.prototype.constructor = globalThis.Date
