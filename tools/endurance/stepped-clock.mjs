// Loaded into the station's processes before anything else. Moves their wall clock by so many milliseconds as the file
// at STEPPED_CLOCK says. Time that is measured is not changed.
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
