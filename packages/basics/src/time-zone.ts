/**
 * Takes over the time zone that the system has now. To be called now and then: the runtime itself asks only at its start
 * and when this variable is set or deleted.
 */
export function followTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ
}
