/*
 * Checks the body that a webhook gets and the result that the caller gets back. Bodies are
 * compared as exact text, without a server. The exchanges run against a real HTTP server on the
 * loopback address, which `serve` starts and the hook after each test closes through the shared
 * `server`. Since failures come back as results, the tests look at these and at the log lines, not
 * for exceptions.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { buildNotifyBody, type NotifyPayload, notifyAlarmActive } from './webhook.ts'

/**
 * The message has quotes, which break a JSON template, and `$&`, which would turn into the matched
 * placeholder if `replace` were given the text itself and not a function.
 */
const payload: NotifyPayload = {
  event: 'ACTIVE',
  key: 'T:HI',
  tag: 'T',
  alarmId: 'HI',
  classId: 'high',
  priority: 1,
  message: 'costs "$&"',
  value: null,
  ts: 1,
}
const plain = JSON.stringify(payload)

// In the JSON row, the bare `{{priority}}` becomes the number 1, null becomes an empty text and
// the unknown `{{other}}` stays. In the row that breaks, the filled text is `{"m": "costs "$&""}`,
// which does not parse, so the plain payload is sent.
test.each([
  ['no template', undefined, plain],
  ['a blank template', ' \n ', plain],
  [
    'JSON',
    ' {"id": "{{key}}", "p": {{priority}}, "v": "{{value}}", "x": "{{other}}"} ',
    '{"id": "T:HI", "p": 1, "v": "", "x": "{{other}}"}',
  ],
  ['JSON that a value breaks', '{"m": "{{message}}"}', plain],
  ['text', '{{tag}}: {{message}}', JSON.stringify({ text: 'T: costs "$&"', ...payload })],
])('the body from %s', (_, payloadTemplate, body) => {
  expect(buildNotifyBody({ payloadTemplate }, payload)).toBe(body)
})

let server: Server | undefined
afterEach(() => {
  // Connections are cut as well, since a request that never got its answer would keep the server
  // from closing.
  server?.closeAllConnections()
  server?.close()
  server = undefined
})

async function serve(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<string> {
  const started = createServer(answer)
  server = started
  await new Promise<void>((resolve) => started.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(started.address() as AddressInfo).port}/hook`
}

test('posts the body with the class headers in place of the own ones', async () => {
  let received: unknown
  const webhookUrl = await serve(async (request, response) => {
    let body = ''
    for await (const chunk of request) body += chunk
    const { 'content-type': type, accept, 'x-key': key } = request.headers
    received = [request.method, type, accept, key, body]
    response.writeHead(204).end()
  })
  const headers = { 'Content-Type': 'text/x', 'x-key': 'k' }
  expect(await notifyAlarmActive({ enabled: true, webhookUrl, headers }, payload)).toEqual({
    status: 'posted',
    statusCode: 204,
    bodyPreview: plain,
  })
  expect(received).toEqual(['POST', 'text/x', 'application/json', 'k', plain])
})

// A followed 302 would ask for /elsewhere, get 200 and count as posted. The single entry in
// `requests` proves that it was not followed.
test.each([500, 302])('an answer of %i is a failure', async (status) => {
  const requests: string[] = []
  const webhookUrl = await serve((request, response) => {
    requests.push(request.url!)
    response.writeHead(request.url === '/hook' ? status : 200, { location: '/elsewhere' }).end('unread')
  })
  const lines: string[] = []
  const result = await notifyAlarmActive({ enabled: true, webhookUrl }, payload, {
    log: (line) => lines.push(line),
  })
  expect(result).toMatchObject({ status: 'failed', error: `HTTP ${status}` })
  expect(lines).toEqual([`alarm notify failed: T:HI HTTP ${status}`])
  expect(requests).toEqual(['/hook'])
})

test('failures of the exchange name a code and no address', async () => {
  const silent = await serve(() => {})
  const error = async (webhookUrl: string, timeoutMs = 30_000) =>
    (await notifyAlarmActive({ enabled: true, webhookUrl }, payload, { timeoutMs })).error
  // The `code` of the timeout's DOMException is a number, so the text falls back to its name.
  // ECONNREFUSED is read from the `cause` of fetch's error.
  expect(await error(silent, 50)).toBe('TimeoutError')
  await new Promise((resolve) => {
    server!.close(resolve)
    server!.closeAllConnections()
  })
  expect(await error(silent)).toBe('ECONNREFUSED')
  expect(await error('no address')).toBe('ERR_INVALID_URL')
})

test('calls to a host that nobody finds share one search, and hold up no other', async () => {
  const webhookUrl = await serve((_request, response) => response.writeHead(204).end())
  const searched: string[] = []
  const find = (host: string) => {
    searched.push(host)
    return host === 'localhost' ? Promise.resolve() : new Promise(() => {})
  }
  const call = (url: string, timeoutMs?: number) =>
    notifyAlarmActive({ enabled: true, webhookUrl: url }, payload, { find, ...(timeoutMs && { timeoutMs }) })
  const lost = await Promise.all([1, 2, 3].map(() => call('http://gone.example/hook', 50)))
  expect(lost.map(({ error }) => error)).toEqual(Array(3).fill('TimeoutError'))
  // The three calls before have given up, but their search never settles and so stays in the map.
  // This call joins it, which is why the host is searched for only once.
  await call('http://gone.example/hook', 50)
  // The bare IP address would skip the search, hence the name.
  expect(await call(webhookUrl.replace('127.0.0.1', 'localhost'))).toMatchObject({ status: 'posted' })
  expect(searched).toEqual(['gone.example', 'localhost'])
})

test('without a switch or an address nothing is sent', async () => {
  const lines: string[] = []
  const log = (line: string) => lines.push(line)
  const skipped = { status: 'skipped', bodyPreview: plain }
  expect(await notifyAlarmActive({ webhookUrl: 'http://127.0.0.1:9' }, payload, { log })).toEqual({
    ...skipped,
    reason: 'notify disabled',
  })
  expect(lines).toEqual([])
  expect(await notifyAlarmActive({ enabled: true, webhookUrl: ' ' }, payload, { log })).toEqual({
    ...skipped,
    reason: 'webhookUrl unset (dry-run)',
  })
  expect(lines).toEqual(['alarm notify dry-run (no webhook): T:HI — costs "$&"'])
})
