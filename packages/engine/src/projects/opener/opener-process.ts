import { writeFileSync } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import { messageOf } from '@zelmora/basics'
import type { Project } from '@zelmora/project-schema'
import {
  isOwnPackage,
  type OpenedDocument,
  type OpenedFile,
  type OpenRequest,
  openFile,
  PackageUnread,
} from './open-file.ts'
import type { OpenerMessage } from './project-opener.ts'

/**
 * The entry of the process that opens one file and ends. Its first message says what to open; the bytes come on the
 * standard input.
 */

/** Characters of JSON in one message, which the engine reads in some milliseconds. */
const MESSAGE_LENGTH = 250_000

process.on('disconnect', () => process.exit())
process.once('message', async (request: OpenRequest) => {
  if (!isOwnPackage(request)) offerItsMemory()
  const bytes = await buffer(process.stdin)
  try {
    report(openFile(request, bytes))
  } catch (error) {
    send({ t: 'failed', message: messageOf(error), unread: error instanceof PackageUnread })
  }
})

/** Tells the system to end this process first when the station runs out of memory. Only Linux can be told so. */
function offerItsMemory(): void {
  try {
    writeFileSync('/proc/self/oom_score_adj', '1000')
  } catch {
    // On other systems, the memory limit of this process has to do.
  }
}

/**
 * Sends the result. The lists of a project follow in parts: reading a large project as one message would hold the
 * engine up.
 */
function report(opened: OpenedFile | OpenedDocument): void {
  const { project } = opened
  const lists = Object.entries(project ?? {}).filter(([, value]) => Array.isArray(value))
  const emptied = project && { ...project, ...Object.fromEntries(lists.map(([list]) => [list, []])) }
  send({ t: 'opened', opened: { ...opened, project: emptied } })
  for (const [list, items] of lists as [keyof Project, unknown[]][]) {
    let texts: string[] = []
    let length = 0
    const sendPart = () => {
      if (texts.length > 0) send({ t: 'items', list, json: `[${texts.join()}]` })
      texts = []
      length = 0
    }
    for (const item of items) {
      const text = JSON.stringify(item)
      texts.push(text)
      length += text.length
      if (length > MESSAGE_LENGTH) sendPart()
    }
    sendPart()
  }
  send({ t: 'end' })
}

function send(message: OpenerMessage): void {
  process.send?.(message)
}
