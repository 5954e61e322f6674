import { connect } from 'node:net'

const STATUS_TEXT: ReadonlyMap<string, string> = new Map([
  ['BadUserAccessDenied', 'the server refused this user name or password'],
  ['BadIdentityTokenRejected', 'the server refused the sign-in'],
  ['BadIdentityTokenInvalid', 'the server does not accept this kind of sign-in'],
  ['BadSecurityChecksFailed', 'the server refused the security settings or the certificate'],
  ['BadCertificateUntrusted', 'the server does not trust the Zelmora certificate'],
  ['BadCertificateInvalid', 'the server certificate is not valid'],
  ['BadSecurityPolicyRejected', 'the server does not offer this security policy'],
  ['BadTcpEndpointUrlInvalid', 'the server does not know this endpoint URL'],
  ['BadTooManySessions', 'the server has too many sessions'],
  ['BadTimeout', 'the server did not answer in time'],
])

const ERRNO = new RegExp(
  `\\b(${[
    'ECONNREFUSED',
    'ECONNRESET',
    'ECONNABORTED',
    'ETIMEDOUT',
    'EHOSTUNREACH',
    'EHOSTDOWN',
    'ENETUNREACH',
    'ENETDOWN',
    'ENOTFOUND',
    'EAI_AGAIN',
    'EPIPE',
    'EADDRNOTAVAIL',
    'EACCES',
    'EPERM',
  ].join('|')})\\b`,
)

/** What the library says when the other side ends the connection. */
export const ENDED = /^(\w+: socket has been disconnected by third party|Connection Break)$/

interface OpcUaFailure {
  message?: string
  code?: unknown
  errno?: unknown
  statusCode?: { name?: string }
}

/** What engineers read about a failure: "<Code>: <text>". `fallback` is the code for a failure that has none. */
export function opcuaCause(failure: unknown, fallback: string): string {
  const { code, errno, message, statusCode } = (failure ?? {}) as OpcUaFailure
  // The library says so where a server answers with nothing but a status.
  const text = (message || String(failure)).replace(/^ serviceResult = /, '')
  const firstLine = text.split('\n', 1)[0]!
  const status = statusCode?.name ?? /^Bad[A-Za-z]+/.exec(text)?.[0]
  if (status) {
    const known = STATUS_TEXT.get(status)
    if (!known) return withCode(status, firstLine)
    const number = /\(0x[0-9a-f]{8}\)/i.exec(text)?.[0]
    return `${status}: ${known}${number ? ` ${number}` : ''}`
  }
  const name = [code, errno].find((candidate) => typeof candidate === 'string')
  if (typeof name === 'string') return withCode(name, firstLine)
  for (const [, inside = ''] of text.matchAll(/\(([^()\r\n]*)\)/g)) {
    const errorName = ERRNO.exec(inside)?.[0]
    if (errorName) return `${errorName}: ${inside}`
  }
  const told = firstLine.replace(ENDED, 'the server has ended the connection')
  return `${ERRNO.exec(text)?.[0] ?? fallback}: ${told}`
}

function withCode(code: string, text: string): string {
  return text.startsWith(`${code}:`) ? text : `${code}: ${text}`
}

/** The host and port of an opc.tcp:// address. */
export function parseEndpoint(endpointUrl: string): { host: string; port: number } | undefined {
  const match = /^opc\.tcp:\/\/(\[[^\]]+\]|[^:/]+)(?::(\d{1,5}))?(?:\/|$)/i.exec(endpointUrl.trim())
  const port = Number(match?.[2] ?? 4840)
  if (!match || port < 1 || port > 65_535) return undefined
  return { host: match[1]!.replace(/^\[|\]$/g, ''), port }
}

/** Why the server's port cannot be reached, or `undefined`. The OPC UA client does not always tell. */
export function probeEndpoint(endpointUrl: string, timeoutMs = 2000): Promise<string | undefined> {
  const endpoint = parseEndpoint(endpointUrl)
  if (!endpoint) {
    return Promise.resolve(`BadTcpEndpointUrlInvalid: "${endpointUrl}" is not an opc.tcp:// address`)
  }
  const { host, port } = endpoint
  return new Promise((resolve) => {
    const socket = connect(endpoint)
    const finish = (fault?: string) => {
      clearTimeout(timer)
      socket.destroy()
      resolve(fault)
    }
    const seconds = Math.round(timeoutMs / 1000)
    const timer = setTimeout(
      () => finish(`ETIMEDOUT: no answer from ${host}:${port} within ${seconds} s`),
      timeoutMs,
    )
    socket.on('connect', () => finish())
    socket.on('error', ({ code, message }: NodeJS.ErrnoException) =>
      finish(`${code ?? 'ECONNECT'}: ${message}`),
    )
  })
}
