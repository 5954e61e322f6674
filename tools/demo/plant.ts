/** By how much a pump's speed can change in a second. */
const RAMP = 0.2
const WELL_M3 = 2.5
const TRIP_SPEED = 0.95
const TRIP_AFTER_S = 40

/** Speeds and positions run from 0 to 1. */
export class Pump {
  runCommand = false
  setpoint = 0.8
  speed = 0
  fault = false
  #overloadedFor = 0

  get running(): boolean {
    return this.runCommand && !this.fault
  }

  /** In ampere. */
  get current(): number {
    return this.speed > 0 ? 4 + 14 * this.speed ** 2 : 0
  }

  step(seconds: number): void {
    const target = this.running ? this.setpoint : 0
    const change = RAMP * seconds
    this.speed += Math.max(-change, Math.min(change, target - this.speed))
    this.#overloadedFor = this.speed > TRIP_SPEED ? this.#overloadedFor + seconds : 0
    if (this.#overloadedFor > TRIP_AFTER_S) this.fault = true
  }
}

/** A pump station: water runs into a well, two pumps empty it, and chlorine is added to what leaves. */
export class Plant {
  readonly pumps = [new Pump(), new Pump()] as const
  /** In percent. */
  level = 55
  valve = 1
  /** Whether the station may switch the pumps by itself. */
  auto = true
  faultReset = false
  /** Counts minutes and not hours, so that a visitor sees it change. */
  runHours = 1204
  chlorine = 0.6
  chlorineSetpoint = 0.6
  dosing = true
  /** In kWh. */
  energy = 0
  /** In seconds since the start. */
  time = 0
  #pumpedFor = 0
  #resetFor = 0

  /** In m³/h, as the outflow. */
  get inflow(): number {
    return (60 + 25 * Math.sin((2 * Math.PI * this.time) / 180)) * this.valve
  }

  get outflow(): number {
    return 150 * this.#sum(({ speed }) => speed)
  }

  /** In bar. */
  get pressure(): number {
    return 0.5 + 3.5 * (this.outflow / 240) ** 2
  }

  get highLevel(): boolean {
    return this.level > 90
  }

  /** In °C. */
  get temperature(): number {
    return 18 + 3 * Math.sin((2 * Math.PI * this.time) / 3600)
  }

  /** In kW. */
  get power(): number {
    return 1.5 + this.#sum(({ speed }) => 11 * speed ** 3)
  }

  step(seconds: number): void {
    this.time += seconds
    this.#resetFaults(seconds)
    for (const pump of this.pumps) pump.step(seconds)
    const gained = ((this.inflow - this.outflow) * seconds) / 3600
    this.level = Math.max(0, Math.min(100, this.level + (100 * gained) / WELL_M3))
    if (this.pumps.some(({ running }) => running)) this.#pumpedFor += seconds
    if (this.#pumpedFor >= 60) {
      this.#pumpedFor -= 60
      this.runHours += 1
    }
    const target = this.dosing ? this.chlorineSetpoint : 0.1
    this.chlorine += (target - this.chlorine) * Math.min(1, seconds / 60)
    this.energy += (this.power * seconds) / 3600
  }

  #resetFaults(seconds: number): void {
    if (!this.faultReset) return
    for (const pump of this.pumps) pump.fault = false
    this.#resetFor += seconds
    if (this.#resetFor < 1) return
    this.faultReset = false
    this.#resetFor = 0
  }

  #sum(of: (pump: Pump) => number): number {
    return of(this.pumps[0]) + of(this.pumps[1])
  }
}
