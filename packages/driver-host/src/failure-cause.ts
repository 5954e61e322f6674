/** What engineers read about a failure: "<Code>: <text>". Everyone else reads the code alone. */
export function causeOf(failure: unknown): string {
  const { code, errno, message, name } = (failure ?? {}) as Record<string, unknown>
  const text = typeof message === 'string' && message !== '' ? message : String(failure)
  const line = text.split('\n', 1)[0]!
  if (/^[a-z][\w.]*: /i.test(line)) return line
  const codes = [code, errno, name === 'Error' ? undefined : name]
  const known = codes.find((candidate) => typeof candidate === 'string' && candidate !== '')
  return `${known ?? 'DriverError'}: ${line}`
}
