/*
 * Builds a complete HTML page, as one string, that tells why a window did not start and links back
 * to the application. The facts become table rows, and the end of the log follows below them. Text
 * that comes from outside passes through `escapeHtml` on its way into the markup, so a new value
 * has to take the same path.
 */
import type { EngineHealth } from '@zelmora/plugin-api'

const LOG_LINES = 40

interface Diagnosis {
  appName: string
  reason: string
  engine: EngineHealth
  /** The versions of the application, of what shows its window, and of the system. */
  versions: string[]
  /**
   * Oldest line first, since the page takes its lines from the end.
   */
  log: readonly string[]
  /** The page that did not start. */
  address: string
}

/** Stands in for a window that did not start. It has no scripts, so that nothing in it can fail. */
export function diagnosticsHtml({ appName, reason, engine, versions, log, address }: Diagnosis): string {
  // Only the first line, which leaves out a stack; without an error the row shows the state alone.
  const error = engine.error?.split('\n')[0]
  const time = new Date().toLocaleString(undefined, { dateStyle: 'long', timeStyle: 'long' })
  const rows = [
    ['Reason', reason],
    ['Engine', error ? `${engine.state} — ${error}` : engine.state],
    ['Data folder', engine.dataDir],
    ['Backups', String(engine.backups.length)],
    ['Version', versions.join(' · ')],
    ['Time', time],
  ]
  const name = escapeHtml(appName)
  // The log box is laid out in reverse, so that it opens scrolled to its newest lines though the
  // text keeps its order. The sentence about trying every minute has to agree with the pause that
  // the caller keeps.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${name} — diagnostics</title>
<style>
body { margin: 0; padding: 32px 16px; background: #eceef1; color: #26282c; font: 15px/1.5 system-ui, sans-serif }
main { max-width: 720px; margin: auto; padding: 24px 32px; box-sizing: border-box; background: #fff; border-radius: 8px }
h1 { font-size: 20px }
h2 { font-size: 14px }
table { border-collapse: collapse }
td { padding: 4px 0; vertical-align: top; overflow-wrap: anywhere }
td:first-child { width: 120px; color: #6b6e75 }
pre { display: flex; flex-direction: column-reverse; max-height: 260px; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; font: 12px/1.5 monospace }
a { display: inline-block; padding: 12px 24px; border-radius: 6px; background: #26282c; color: #fff; text-decoration: none }
</style>
<main>
<h1>${name} could not start its window</h1>
<p>It tries again by itself every minute. If this keeps happening, restart the application and send this page to your system integrator.</p>
<p><a href="${escapeHtml(address)}">Try again</a></p>
<table>${rows.map((row) => `<tr>${row.map((text) => `<td>${escapeHtml(text)}</td>`).join('')}</tr>`).join('\n')}</table>
<h2>Recent log</h2>
<pre>${escapeHtml(log.slice(-LOG_LINES).join('\n') || '(empty)')}</pre>
</main>
</html>`
}

/**
 * Replaces in a single pass, so the ampersands it writes are not escaped again: "<b>" becomes
 * "&#60;b&#62;". Quotes are included because the address stands inside an attribute.
 */
function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)
}
