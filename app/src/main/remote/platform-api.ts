import { fetchFromOrigin } from '@zelmora/desktop'
import { KIT_SECRETS_MAX_BYTES } from '@zelmora/project-schema'
import * as z from 'zod'

/** The station's side of the maker's web platform. */

const ANSWER_MAX_BYTES = 2 ** 20
const REQUEST_LIMIT_MS = 30_000

const PairingCode = z.object({
  userCode: z.string(),
  verifyUrl: z.string(),
  verifyUrlComplete: z.string(),
  /** In seconds, like `interval`. */
  expiresIn: z.number(),
  deviceCode: z.string(),
  interval: z.number(),
})

const Confirmation = z.object({ token: z.string().min(1), stationId: z.string() })
export type Confirmation = z.infer<typeof Confirmation>

const DesiredRelease = z.object({
  releaseId: z.string(),
  version: z.string(),
  project: z.string().nullish(),
  notes: z.string().nullish(),
  /** The station in the kit that this one is. */
  site: z.string().nullish(),
  kitUrl: z.string(),
  sha256: z.string().toLowerCase(),
  size: z.number().nullish(),
  /** The address of the sealed passwords file. */
  secrets: z.string().nullish(),
  /** Whether the platform's owner has confirmed this station's seal key. */
  stationChecked: z.boolean().nullish(),
})
export type DesiredRelease = z.infer<typeof DesiredRelease>

interface StationIdentity {
  name: string
  os: string
  sealKey: string
}

export type Passwords =
  { passwords: 'none' | 'missing' | 'unchecked'; text?: undefined } | { passwords: 'sealed'; text: string }

/** The platform has answered, but not as it should. */
export class PlatformRefusal extends Error {}

interface PlatformAddress {
  fetch: typeof fetch
  /** The address without a slash at its end. */
  url: string
  headers: Record<string, string>
  requestLimitMs?: number | undefined
}

interface Answer {
  status: number
  ok: boolean
  headers: Headers
  /** Absent when the answer was longer than allowed. */
  body: Buffer | undefined
}

interface Request {
  token?: string
  headers?: Record<string, string>
  json?: unknown
  signal?: AbortSignal
  maxBytes?: number
}

/** The platform as an unpaired station sees it. */
export class Platform {
  readonly #address: PlatformAddress

  constructor(address: PlatformAddress) {
    this.#address = address
  }

  async startPairing(station: StationIdentity): Promise<z.infer<typeof PairingCode>> {
    const answer = await this.request('POST', '/api/v1/stations/pair/start', { json: station })
    return parsed(PairingCode, answer)
  }

  /** Asks whether somebody has confirmed the code; `undefined` while nobody has. */
  async askConfirmation(deviceCode: string): Promise<Confirmation | undefined> {
    const answer = await this.request('POST', '/api/v1/stations/pair/poll', { json: { deviceCode } })
    return answer.status === 428 ? undefined : parsed(Confirmation, answer)
  }

  async pairWithKey(key: string, station: StationIdentity): Promise<Confirmation> {
    const json = { key: key.trim(), ...station }
    return parsed(Confirmation, await this.request('POST', '/api/v1/stations/pair/key', { json }))
  }

  /** Sends a short request, and answers once the whole answer is there. */
  async request(method: string, path: string, request: Request): Promise<Answer> {
    const { fetch, headers, requestLimitMs = REQUEST_LIMIT_MS, url } = this.#address
    const { json, maxBytes = ANSWER_MAX_BYTES, signal, token } = request
    const limit = AbortSignal.timeout(requestLimitMs)
    const response = await fetchFromOrigin(fetch, `${url}${path}`, {
      method,
      headers: {
        ...headers,
        ...request.headers,
        ...(token !== undefined && { authorization: `Bearer ${token}` }),
        ...(json !== undefined && { 'content-type': 'application/json' }),
      },
      ...(json !== undefined && { body: JSON.stringify(json) }),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    })
    const { status, ok } = response
    return { status, ok, headers: response.headers, body: await readBody(response, maxBytes) }
  }

  /** Fetches bytes of any length. Addresses outside the platform get nothing that tells of the station. */
  async download(
    address: string,
    token: string,
    maxBytes: number,
    signal: AbortSignal,
  ): Promise<Buffer | undefined> {
    const { fetch, headers, url } = this.#address
    let response: Response
    if (isPlatformPath(address)) {
      const own = { ...headers, authorization: `Bearer ${token}` }
      response = await fetchFromOrigin(fetch, `${url}${address}`, { headers: own, signal })
    } else if (/^https:\/\//i.test(address)) {
      response = await fetchFromOrigin(fetch, address, { headers: {}, signal })
    } else {
      throw new Error('kit link failed (not an https URL)')
    }
    if (response.ok) return readBody(response, maxBytes)
    await response.body?.cancel()
    throw new Error(`kit download failed (HTTP ${response.status})`)
  }
}

/** The platform as a paired station sees it, until the pairing ends. Requests that still wait then have no effect. */
export class PairedStation {
  readonly #platform: Platform
  readonly #token: string
  readonly #end = new AbortController()

  constructor(platform: Platform, token: string) {
    this.#platform = platform
    this.#token = token
  }

  get ended(): boolean {
    return this.#end.signal.aborted
  }

  end(): void {
    this.#end.abort()
  }

  /**
   * Every wait of a run goes through this function, which fails once the pairing has ended, so that the run goes no
   * further.
   */
  async during<Result>(work: Promise<Result>): Promise<Result> {
    try {
      return await work
    } finally {
      this.#end.signal.throwIfAborted()
    }
  }

  /** The release that the platform wants on this station, if it has changed since the answer with this `etag`. */
  async desired(
    etag: string | undefined,
  ): Promise<
    'unknown station' | 'unchanged' | 'nothing' | { release: DesiredRelease; etag: string | undefined }
  > {
    const headers: Record<string, string> = etag ? { 'if-none-match': etag } : {}
    const answer = await this.#request('GET', '/api/v1/stations/me/desired', { headers })
    if (answer.status === 401) return 'unknown station'
    if (answer.status === 304) return 'unchanged'
    if (answer.status === 204) return 'nothing'
    if (answer.status !== 200) throw refusalOf(answer)
    return { release: parsed(DesiredRelease, answer), etag: answer.headers.get('etag') ?? undefined }
  }

  /** Fetches a kit; `undefined` when it is longer than `maxBytes`. */
  async kit(kitUrl: string, maxBytes: number): Promise<Buffer | undefined> {
    if (!isPlatformPath(kitUrl)) throw new Error('the kit address is not on the platform')
    const answer = await this.#request('GET', `${kitUrl}${kitUrl.includes('?') ? '&' : '?'}link=1`, {})
    if (!answer.ok) {
      const hint = answer.status === 410 ? ': build this release again' : ''
      throw new Error(`kit link failed (HTTP ${answer.status}${hint})`)
    }
    const { url } = jsonOf(answer)
    if (typeof url !== 'string' || !url) throw new Error('kit link failed (no URL)')
    return this.during(this.#platform.download(url, this.#token, maxBytes, this.#end.signal))
  }

  async passwords(address: string): Promise<Passwords> {
    if (!isPlatformPath(address)) throw new Error('the passwords address is not on the platform')
    const answer = await this.#request('GET', address, { maxBytes: KIT_SECRETS_MAX_BYTES })
    if (answer.status === 204) return { passwords: 'none' }
    if (answer.status === 409) {
      return { passwords: jsonOf(answer).error === 'seal_key_unchecked' ? 'unchecked' : 'missing' }
    }
    if (answer.status !== 200) throw new Error(`passwords download failed (HTTP ${answer.status})`)
    if (!answer.body) throw new Error('passwords file too large')
    return { passwords: 'sealed', text: answer.body.toString('utf8') }
  }

  /** Reports the station's state, and answers whether the platform got it. */
  async report(status: Record<string, string>): Promise<boolean> {
    const request = this.#platform.request('POST', '/api/v1/stations/me/status', {
      token: this.#token,
      json: status,
      signal: this.#end.signal,
    })
    return this.during(
      request.then(
        ({ status }) => status < 500,
        () => false,
      ),
    )
  }

  /** Tells the platform to end the pairing, also after it has ended here. */
  async leave(): Promise<void> {
    await this.#platform.request('DELETE', '/api/v1/stations/me', { token: this.#token }).catch(() => {
      // The platform's owner can still remove the station there.
    })
  }

  #request(method: string, path: string, request: Request): Promise<Answer> {
    const { signal } = this.#end
    return this.during(this.#platform.request(method, path, { ...request, token: this.#token, signal }))
  }
}

function isPlatformPath(address: string): boolean {
  return address.startsWith('/') && !address.startsWith('//')
}

function parsed<Schema extends z.ZodType>(schema: Schema, answer: Answer): z.infer<Schema> {
  if (!answer.ok) throw refusalOf(answer)
  const result = schema.safeParse(jsonOf(answer))
  if (result.success) return result.data
  throw new PlatformRefusal('The platform sent an answer that this version does not understand')
}

function refusalOf(answer: Answer): PlatformRefusal {
  const { error } = jsonOf(answer)
  return new PlatformRefusal(typeof error === 'string' && error ? error : `HTTP ${answer.status}`)
}

/** The JSON object in an answer, or an empty one. */
function jsonOf({ body }: Answer): Record<string, unknown> {
  try {
    return Object(JSON.parse(String(body)))
  } catch {
    return {}
  }
}

/** Reads the body of an answer; `undefined` when it is longer than `maxBytes`. */
async function readBody(response: Response, maxBytes: number): Promise<Buffer | undefined> {
  if (Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel()
    return undefined
  }
  // The whole buffer is taken at the start, since joining the parts of a kit would hold up the main thread. Memory
  // costs nothing until something is written to it.
  const bytes = Buffer.allocUnsafe(maxBytes)
  let length = 0
  for await (const part of response.body ?? []) {
    if (length + part.length > maxBytes) return undefined
    bytes.set(part, length)
    length += part.length
  }
  return bytes.subarray(0, length)
}
