/*
 * Turns HTML into a PDF with a headless browser that is started for this one job on a temporary
 * profile. `printHtml` owns the browser and the folder and clears both away, also after a failure,
 * while `print` drives a tab over the pipe. The tab navigates to an invented address, whose
 * request is intercepted and answered with the HTML; requests for other addresses are refused.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { PdfOptions } from '../platform.ts'
import type { DevtoolsPipe } from './devtools-pipe.ts'
import { launchBrowser } from './launch.ts'

const ADDRESS = 'https://document.internal/'
const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"

/** Prints in a second browser, which has no window: in the first one, the page to print would open a window. */
export async function printHtml(browserProgram: string, html: string, page: PdfOptions): Promise<Uint8Array> {
  const profile = await mkdtemp(join(tmpdir(), 'print-'))
  const browser = launchBrowser(browserProgram, profile, ['--headless'])
  try {
    // Without this, a browser that ends early would leave `print` waiting. The race also handles a
    // rejection that comes later, when `finally` closes the browser after a good print.
    const failed = browser.ended.then((how) => {
      throw new Error(`The browser that prints ended (${how})`)
    })
    return await Promise.race([print(browser.pipe, html, page), failed])
  } finally {
    await browser.close()
    // The folder goes after the browser, which uses it while it runs. The retries help where a
    // file is still held for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function print(pipe: DevtoolsPipe, html: string, page: PdfOptions): Promise<Uint8Array> {
  const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
  const send = (method: string, params?: object) => pipe.send(method, params, String(sessionId))
  pipe.on('Fetch.requestPaused', (params) => {
    const { requestId, request } = params as { requestId: string; request: { url: string } }
    const answer =
      request.url === ADDRESS
        ? send('Fetch.fulfillRequest', {
            requestId,
            responseCode: 200,
            responseHeaders: [
              { name: 'Content-Type', value: 'text/html; charset=utf-8' },
              { name: 'Content-Security-Policy', value: POLICY },
            ],
            body: Buffer.from(html).toString('base64'),
          })
        : send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    answer.catch(() => {})
  })
  // Listens before navigating, so that the event cannot pass unheard.
  const loaded = new Promise((resolve) => pipe.on('Page.loadEventFired', resolve))
  await send('Page.enable')
  await send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  await send('Emulation.setScriptExecutionDisabled', { value: true })
  await send('Page.navigate', { url: ADDRESS })
  await loaded
  // The protocol takes paper sizes and margins in inches.
  const { data } = await send('Page.printToPDF', {
    paperWidth: page.paperWidth,
    paperHeight: page.paperHeight,
    marginTop: page.margin,
    marginBottom: page.margin,
    marginLeft: page.margin,
    marginRight: page.margin,
    printBackground: page.printBackground,
  })
  return Buffer.from(String(data), 'base64')
}
