import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, stop } from 'esbuild'

export interface PageServer {
  url: string
  close(): Promise<void>
}

const TYPES: Record<string, string> = {
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.woff2': 'font/woff2',
}

/** The content policy of the window, so that a test fails where the window would forbid something. */
const policy = (connect: string) =>
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; " +
  `font-src 'self' data:; connect-src 'self' ${connect}`

/**
 * Bundles a page and serves it on this machine. `entry` draws into the element "root"; `connect` is the origin of the
 * engine that it may reach.
 */
export async function servePage(entry: URL, { connect = '' } = {}): Promise<PageServer> {
  const files = await bundle(fileURLToPath(entry))
  const headers = { 'Content-Security-Policy': policy(connect) }
  const server = createServer(({ url = '/' }, response) => {
    const name = basename(new URL(url, 'http://page').pathname)
    const file = files.get(name)
    if (file) response.writeHead(200, { ...headers, 'Content-Type': TYPES[extname(name)] }).end(file)
    else if (name === '') response.writeHead(200, { ...headers, 'Content-Type': 'text/html' }).end(PAGE)
    else response.writeHead(404).end()
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

const PAGE = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <link rel="icon" href="data:," />
    <link rel="stylesheet" href="/page.css" />
  </head>
  <body>
    <div id="root"></div>
    <script type="module" src="/page.js"></script>
  </body>
</html>`

const bundles = new Map<string, Promise<Map<string, Uint8Array>>>()

/** Bundles a page, only once for all tests of a file. */
function bundle(entry: string): Promise<Map<string, Uint8Array>> {
  const known = bundles.get(entry) ?? makeBundle(entry)
  bundles.set(entry, known)
  return known
}

async function makeBundle(entry: string): Promise<Map<string, Uint8Array>> {
  const { outputFiles } = await build({
    entryPoints: { page: entry },
    outdir: 'page',
    write: false,
    bundle: true,
    format: 'esm',
    target: 'chrome120',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    loader: { '.woff2': 'file' },
    logLevel: 'warning',
  })
  // The bundler would keep 0.3 GB for as long as the tests of the file run.
  await stop()
  return new Map(outputFiles.map(({ path, contents }) => [basename(path), contents]))
}
