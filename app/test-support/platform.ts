/*
 * Runs an HTTP server in the test's own process that plays the platform's side of pairing,
 * publishing and updating. Tests change its state through the public methods, and a station sees
 * the result in its next request. Each request is recorded, then answered by a planned failure or
 * else from the current state, and the finished reply may be held back. Pairing yields the token
 * that the station routes demand, and the offered release carries links that lead on to its kit
 * and secrets.
 */
import { createHash, type KeyObject, randomUUID, sign } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * No server has to exist at this host. The fetch member sends a request for /ID on it to
 * /storage/ID on the local server, whether by https or http, and passes other addresses on
 * unchanged.
 */
const STORAGE = 'https://storage.example'

export interface KeptRequest {
  method: string
  path: string
  headers: IncomingHttpHeaders
  body: Record<string, unknown> | undefined
}

interface Release {
  releaseId: string
  kit: Uint8Array
  /** The text of the kit's passwords file. An empty text stands for a release that has no such file after all. */
  secrets?: string | undefined
  site?: string | null
  version: string
  project?: string | undefined
  notes?: string
}

interface Reply {
  status: number
  body?: unknown
  headers?: Record<string, string>
}

/** The maker's web platform as a station sees it: one server on a free local port, with all its state in memory. */
export class StandInPlatform {
  readonly requests: KeptRequest[] = []
  readonly statuses: (Record<string, unknown> | undefined)[] = []
  readonly #server = createServer((request, response) => void this.#serve(request, response))
  /**
   * Keyed by the device code, which the station polls with. The user code is what a test passes to
   * confirm() or deny().
   */
  readonly #pairings = new Map<string, { userCode: string; outcome: 'open' | 'confirmed' | 'denied' }>()
  readonly #keys = new Set<string>()
  /**
   * Keeps each published release, so links to an earlier one still work after the next publish()
   * and offer() can bring it back.
   */
  readonly #releases = new Map<string, Release>()
  readonly #updates = new Map<string, string | Uint8Array>()
  readonly #failures: { request: string; status: number; body: unknown; times: number }[] = []
  readonly #held: { request: string; released: Promise<void> }[] = []
  #published: Release | undefined
  /**
   * There is one token at a time: a new pairing replaces it, and requests with the old one then
   * get 401.
   */
  #token: string | undefined
  #sealKeyChecked = false
  #link: 'path' | 'https' | 'http' | 'missing' = 'path'

  static async start(): Promise<StandInPlatform> {
    const platform = new StandInPlatform()
    // Port 0 lets the system pick a free port. The address is known only once the server listens,
    // so url would fail before the event below.
    platform.#server.listen(0, '127.0.0.1')
    await once(platform.#server, 'listening')
    return platform
  }

  async stop(): Promise<void> {
    // close() waits for open connections to end, so a kept-alive connection or a held answer could
    // otherwise delay the end of a test.
    this.#server.closeAllConnections()
    await new Promise((resolve) => this.#server.close(resolve))
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  /** A fetch for the station, which finds the storage host on this server. */
  readonly fetch: typeof fetch = (input, init) =>
    fetch(String(input).replace(/^https?:\/\/storage\.example/, `${this.url}/storage`), init)

  confirm(userCode: string): void {
    this.#decide(userCode, 'confirmed')
  }

  deny(userCode: string): void {
    this.#decide(userCode, 'denied')
  }

  addKey(key: string): void {
    this.#keys.add(key)
  }

  publish(release: Omit<Release, 'releaseId'>): string {
    // The fresh id goes into the answer of #desired, so publishing the same kit and version twice
    // still gives a new tag and counts as news for the station.
    const releaseId = randomUUID()
    this.#published = { ...release, releaseId }
    this.#releases.set(releaseId, this.#published)
    return releaseId
  }

  /** Offers an earlier release again; `undefined` stands for none. */
  offer(releaseId: string | undefined): void {
    // An id that publish() never returned also leaves no release on offer.
    this.#published = this.#releases.get(releaseId ?? '')
  }

  checkSealKey(yes: boolean): void {
    this.#sealKeyChecked = yes
  }

  forgetStation(): void {
    this.#token = undefined
  }

  /** Decides where the links to kits lead: to the platform or to a storage host. */
  linkKind(kind: 'path' | 'https' | 'http' | 'missing'): void {
    this.#link = kind
  }

  /** `request` is the method and the path without its query, such as "GET /api/v1/stations/me/desired". */
  failNext(request: string, status: number, body?: unknown, times = 1): void {
    // Failures for the same request are used up in the order they were planned. With times = 2,
    // the next two such requests fail and the third is answered normally.
    this.#failures.push({ request, status, body, times })
  }

  /** Keeps the next answer back until the returned function is called. */
  hold(request: string): () => void {
    // The promise runs its callback at once, so this placeholder is replaced by the real resolve
    // function before hold() returns.
    let release = () => {}
    const released = new Promise<void>((resolve) => {
      release = resolve
    })
    this.#held.push({ request, released })
    return release
  }

  publishUpdate({ version, file, key }: { version: string; file: Uint8Array; key?: KeyObject }): void {
    const name = `Runtime-${version}.AppImage`
    const sha512 = createHash('sha512').update(file).digest('base64')
    const manifest = [
      `version: ${version}`,
      'files:',
      `  - url: ${name}`,
      `    sha512: ${sha512}`,
      `    size: ${file.length}`,
      `path: ${name}`,
      `sha512: ${sha512}`,
      `releaseDate: '2026-01-01T00:00:00.000Z'`,
      '',
    ].join('\n')
    // Without this, a signature from an earlier signed update would remain beside a new unsigned
    // manifest.
    this.#updates.clear()
    this.#updates.set(name, file)
    for (const manifestName of ['latest-linux.yml', 'latest-linux-arm64.yml']) {
      this.#updates.set(manifestName, manifest)
      // Without a key no .sig entry exists, and a request for it gets 404.
      if (!key) continue
      // With null, the type of the key decides the algorithm, which Ed25519 keys require.
      this.#updates.set(`${manifestName}.sig`, sign(null, Buffer.from(manifest), key).toString('base64'))
    }
  }

  #decide(userCode: string, outcome: 'confirmed' | 'denied'): void {
    const pairing = [...this.#pairings.values()].find((one) => one.userCode === userCode)
    // Also reached once the station has fetched the decision, because #pollPairing then drops the
    // pairing.
    if (!pairing) throw new Error(`No station shows ${userCode}`)
    pairing.outcome = outcome
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part)
    const text = Buffer.concat(parts).toString()
    const { headers, method = '', url: path = '' } = request
    const kept: KeptRequest = { method, path, headers, body: text ? JSON.parse(text) : undefined }
    // Recorded before any answer is chosen, so tests also find the requests that fail or are held.
    this.requests.push(kept)

    const name = `${method} ${path.replace(/\?.*/, '')}`
    const failure = this.#failures.find((one) => one.request === name && one.times > 0)
    if (failure) failure.times -= 1
    // A planned failure skips #answer and so changes no state: a failed poll does not use up the
    // pairing, and a failed status report does not reach statuses.
    const reply = failure ?? this.#answer(name, kept)
    const held = this.#held.findIndex((one) => one.request === name)
    // The reply is already made, so what a test changes during the wait shows only in later
    // answers. The entry leaves the list before the wait, so a second request of the same name
    // passes unless it has a hold of its own.
    if (held >= 0) await this.#held.splice(held, 1)[0]!.released

    const { body, status } = reply
    // Kits, manifests and the JSON text of #desired go out byte for byte; other bodies are turned
    // into JSON here.
    const isRaw = typeof body === 'string' || body instanceof Uint8Array
    response.writeHead(status, 'headers' in reply ? reply.headers : {})
    response.end(isRaw || body === undefined ? body : JSON.stringify(body))
  }

  #answer(name: string, { headers, path, body = {} }: KeptRequest): Reply {
    // Without the first check, an unpaired platform would accept the header "Bearer undefined".
    const isStation = this.#token !== undefined && headers.authorization === `Bearer ${this.#token}`
    // Takes a function, so that a request without the right token gets 401 before a status is
    // stored or the token is dropped.
    const forStation = (reply: () => Reply) =>
      isStation ? reply() : { status: 401, body: { error: 'Unknown station' } }

    switch (name) {
      case 'POST /api/v1/stations/pair/start':
        return this.#startPairing(headers, body)
      case 'POST /api/v1/stations/pair/poll':
        return this.#pollPairing(String(body.deviceCode))
      case 'POST /api/v1/stations/pair/key':
        if (this.#keys.has(String(body.key)) && isIdentity(body)) return this.#paired()
        return { status: 403, body: { error: 'Pairing key not valid' } }
      case 'GET /api/v1/stations/me/desired':
        return forStation(() => this.#desired(headers['if-none-match']))
      case 'POST /api/v1/stations/me/status':
        return forStation(() => {
          this.statuses.push(body)
          return { status: 204 }
        })
      case 'DELETE /api/v1/stations/me':
        return forStation(() => {
          this.#token = undefined
          return { status: 204 }
        })
    }
    // For /api/v1/releases/ID/kit?x=1 this gives kind "releases" and id ID, as the suffix and the
    // query are cut off. A path that does not match leaves both undefined and ends in the 404
    // below.
    const [, kind, id] =
      /\/(releases|files|storage|stable)\/(.+?)(?:\/kit|\/secrets)?(?:\?.*)?$/.exec(path) ?? []
    if (kind === 'stable') return foundOr404(this.#updates.get(id!.split('/').at(-1)!))
    const release = this.#releases.get(id ?? '')
    if (!release || !name.startsWith('GET ')) return { status: 404, body: { error: 'Not found' } }
    // The storage host asks for no token, unlike the two routes below.
    if (kind === 'storage') return { status: 200, body: release.kit }
    if (kind === 'files') return forStation(() => ({ status: 200, body: release.kit }))
    return forStation(() => (path.includes('/secrets') ? this.#secretsOf(release) : this.#linkTo(release)))
  }

  #startPairing(headers: IncomingHttpHeaders, body: Record<string, unknown>): Reply {
    if (headers.authorization) return { status: 400, body: { error: 'Already a station' } }
    if (!isIdentity(body)) return { status: 400, body: { error: 'Name, system and seal key are needed' } }
    const deviceCode = randomUUID()
    // The first station gets ABCD-1234, and one that starts while that pairing is open gets
    // ABCD-1235.
    const userCode = `ABCD-${1234 + this.#pairings.size}`
    this.#pairings.set(deviceCode, { userCode, outcome: 'open' })
    const verifyUrl = `${this.url}/pair`
    const verifyUrlComplete = `${verifyUrl}?code=${userCode}`
    return {
      status: 200,
      body: { userCode, verifyUrl, verifyUrlComplete, expiresIn: 600, deviceCode, interval: 1 },
    }
  }

  #pollPairing(deviceCode: string): Reply {
    const pairing = this.#pairings.get(deviceCode)
    if (!pairing) return { status: 410, body: { error: 'Code expired' } }
    if (pairing.outcome === 'open') return { status: 428, body: { error: 'pending' } }
    // A decision is delivered once. The next poll with the same device code gets 410.
    this.#pairings.delete(deviceCode)
    return pairing.outcome === 'confirmed'
      ? this.#paired()
      : { status: 403, body: { error: 'Pairing refused' } }
  }

  #paired(): Reply {
    this.#token = randomUUID()
    return { status: 200, body: { token: this.#token, stationId: 'station-1' } }
  }

  #desired(knownTag: string | undefined): Reply {
    if (!this.#published) return { status: 204 }
    const { kit, releaseId, secrets, site = null, version, project, notes = '' } = this.#published
    const folder = `/api/v1/releases/${releaseId}`
    // Made into text here, so that the tag is the hash of exactly what is sent. checkSealKey()
    // changes this text too, so it brings a new tag even for the same release.
    const body = JSON.stringify({
      ...{ releaseId, version, project, notes, site },
      kitUrl: `${folder}/kit`,
      sha256: createHash('sha256').update(kit).digest('hex'),
      size: kit.length,
      secrets: secrets === undefined ? null : `${folder}/secrets`,
      stationChecked: this.#sealKeyChecked,
    })
    const etag = `"${createHash('sha256').update(body).digest('hex')}"`
    return etag === knownTag ? { status: 304 } : { status: 200, body, headers: { etag } }
  }

  #linkTo({ releaseId }: Release): Reply {
    // The path form leads to /files, which needs the token, and the storage forms lead to
    // /storage, which does not. An undefined url is left out of the JSON altogether.
    const urls = {
      path: `/files/${releaseId}`,
      https: `${STORAGE}/${releaseId}`,
      http: `${STORAGE.replace('https', 'http')}/${releaseId}`,
      missing: undefined,
    }
    return { status: 200, body: { url: urls[this.#link], expiresAt: '2099-01-01T00:00:00.000Z' } }
  }

  /**
   * The order matters: a release without secrets answers 204 even while the seal key is unchecked,
   * and only real secrets are kept back with 409.
   */
  #secretsOf({ secrets }: Release): Reply {
    if (!secrets) return { status: 204 }
    return this.#sealKeyChecked
      ? { status: 200, body: secrets }
      : { status: 409, body: { error: 'seal_key_unchecked' } }
  }
}

/**
 * Each of the three must be a string that is not empty. Both ways of pairing depend on this check.
 */
function isIdentity(body: Record<string, unknown>): boolean {
  return [body.name, body.os, body.sealKey].every((text) => typeof text === 'string' && text)
}

function foundOr404(body: string | Uint8Array | undefined): Reply {
  return body === undefined ? { status: 404, body: { error: 'Not found' } } : { status: 200, body }
}
