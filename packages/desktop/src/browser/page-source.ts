/*
 * Pauses the requests of one browser session over the devtools pipe and decides for each whether
 * it is refused, sent on, or answered from here. `guard` registers the listener and then switches
 * interception on; from then on each paused request goes through `#answer`. Pages come from the
 * source's folder, while bytes handed to `offer` wait in a map until the page fetches their parts
 * under a reserved path. That map is the only state that changes, and `forgetOffers` empties it.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'
import type { FetchedBytes } from '../page/page-messages.ts'
import type { PageSource } from '../platform.ts'
import type { DevtoolsPipe, Reply } from './devtools-pipe.ts'

/**
 * The keys are compared as written, dot included and in lower case; an extension that is not
 * listed gets the default in `typeOf`.
 */
const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
}
/**
 * `#takePart` cuts this prefix off by its length, so the final slash belongs to it.
 */
const BYTES_PATH = '/~bytes/'
/** A multiple of three, so that the base64 texts of the parts join into that of the whole. */
const PART_BYTES = 3 * 2 ** 18

interface InterceptedRequest {
  requestId: string
  request: { url: string }
  frameId: string
  resourceType: string
  /** Present when the server has already answered the request. */
  responseStatusCode?: number
  responseHeaders?: { name: string; value: string }[]
}

/**
 * Answers every request that the window makes: for the application's pages from their folder, and for all others not at
 * all.
 */
export class PageServer {
  readonly #source: PageSource
  readonly #bytes = new Map<string, Uint8Array>()

  constructor(source: PageSource) {
    this.#source = source
  }

  mayShow(url: string): boolean {
    const { origin, devAddress } = this.#source
    // `URL` gives "null" as the origin of a data address, so such addresses are told by their
    // prefix instead.
    return url.startsWith('data:') || [origin, originOf(devAddress)].includes(originOf(url))
  }

  /** Keeps bytes for the page to fetch, once. */
  offer(bytes: Uint8Array): FetchedBytes {
    const id = randomUUID()
    this.#bytes.set(id, bytes)
    // A part has 786,432 bytes, so 2,000,000 bytes make ceil(2.54) = 3 parts, numbered from 0.
    // Empty bytes make 0 parts.
    return { $fetch: `${BYTES_PATH}${id}`, parts: Math.ceil(bytes.length / PART_BYTES) }
  }

  forgetOffers(): void {
    this.#bytes.clear()
  }

  /** `onDocument` is called for each page of the application that the main frame is about to load. */
  async guard(
    pipe: DevtoolsPipe,
    session: string,
    onDocument: (url: string, frame: string, found: boolean) => void = () => {},
  ): Promise<void> {
    const { devAddress } = this.#source
    // Listens before interception is enabled: a paused request stands still until somebody answers
    // it.
    pipe.on('Fetch.requestPaused', (params, from) => {
      if (from !== session) return
      this.#answer(pipe, session, params as unknown as InterceptedRequest, onDocument).catch(() => {
        // The page has been left.
      })
    })
    // The first pattern pauses requests before they are sent. Documents of the development server
    // are paused once more when their response headers are there, so that `#answer` can add the
    // policy to them.
    await pipe.send(
      'Fetch.enable',
      {
        patterns: [
          { urlPattern: '*' },
          ...(devAddress
            ? [
                {
                  urlPattern: `${originOf(devAddress)}/*`,
                  requestStage: 'Response',
                  resourceType: 'Document',
                },
              ]
            : []),
        ],
      },
      session,
    )
  }

  async #answer(
    pipe: DevtoolsPipe,
    session: string,
    { requestId, request, frameId, resourceType, ...response }: InterceptedRequest,
    onDocument: (url: string, frame: string, found: boolean) => void,
  ): Promise<Reply> {
    const url = new URL(request.url)
    const isDocument = resourceType === 'Document'
    if (!this.mayShow(request.url)) {
      // The error of an aborted navigation leaves the page that is shown in its place.
      const errorReason = isDocument ? 'Aborted' : 'BlockedByClient'
      return pipe.send('Fetch.failRequest', { requestId, errorReason }, session)
    }
    const policy = { name: 'Content-Security-Policy', value: this.#source.contentSecurityPolicy }
    // This is the second pause of a development page. The server's own headers stay, and the
    // policy is put after them.
    if (response.responseStatusCode !== undefined) {
      const responseHeaders = [...(response.responseHeaders ?? []), policy]
      const responseCode = response.responseStatusCode
      return pipe.send('Fetch.continueResponse', { requestId, responseCode, responseHeaders }, session)
    }
    // The offered address is only a path, so a development page asks its own origin for it.
    // Looking here before the origin is compared keeps that request from going on to the
    // development server.
    const bytes = url.pathname.startsWith(BYTES_PATH) ? this.#takePart(url.pathname) : undefined
    if (!bytes && url.origin !== this.#source.origin) {
      // Nothing has been fetched yet, so the page is reported as found.
      if (isDocument) onDocument(request.url, frameId, true)
      return pipe.send('Fetch.continueRequest', { requestId }, session)
    }
    // An id that is unknown or used up is looked for as a file, and ends as a 404 when there is
    // none.
    const file = bytes ?? (await this.#read(url.pathname))
    if (isDocument) onDocument(request.url, frameId, file !== undefined)
    return pipe.send(
      'Fetch.fulfillRequest',
      {
        requestId,
        responseCode: file ? 200 : 404,
        responseHeaders: [
          { name: 'Content-Type', value: typeOf(url.pathname) },
          { name: 'Cache-Control', value: 'no-store' },
          { name: 'X-Content-Type-Options', value: 'nosniff' },
          policy,
        ],
        body: (file ?? Buffer.from('Not found')).toString('base64'),
      },
      session,
    )
  }

  async #read(path: string): Promise<Buffer | undefined> {
    // The path is absolute, so ".." cannot lead out of the folder.
    const inside = normalize(decodeURIComponent(path === '/' ? '/index.html' : path))
    // Any failure to read, also that of a folder, becomes `undefined` and so a 404.
    return readFile(join(this.#source.folder, inside)).catch(() => undefined)
  }

  #takePart(path: string): Buffer | undefined {
    const [id = '', part] = path.slice(BYTES_PATH.length).split('/')
    const bytes = this.#bytes.get(id)
    if (!bytes) return undefined
    const start = Number(part) * PART_BYTES
    // Asking for the last part drops the whole entry, so the other parts must have been fetched
    // before. Of 2,000,000 bytes, part 2 starts at 1,572,864; one more part would pass the end, so
    // the entry goes and the remaining 427,136 bytes are answered.
    if (start + PART_BYTES >= bytes.length) this.#bytes.delete(id)
    const slice = bytes.subarray(start, start + PART_BYTES)
    // The buffer holds the base64 text itself. `#answer` encodes it once more, as the protocol
    // demands of a body, and the browser takes off only that outer layer.
    return Buffer.from(Buffer.from(slice.buffer, slice.byteOffset, slice.length).toString('base64'))
  }
}

function typeOf(path: string): string {
  // "/" has no extension, though `#read` serves `index.html` for it.
  return CONTENT_TYPES[extname(path)] ?? (path === '/' ? CONTENT_TYPES['.html']! : 'application/octet-stream')
}

function originOf(address: string | undefined): string | undefined {
  return address && URL.canParse(address) ? new URL(address).origin : undefined
}
