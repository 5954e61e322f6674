import { setImmediate as nextTurn } from 'node:timers/promises'
import { type OpenRequest, openFile } from '../src/projects/opener/open-file.ts'
import type { Opener } from '../src/projects/opener/project-opener.ts'

/**
 * Opens packages and kits in the test's own process, since starting a process for each would take most of a test's
 * time.
 */
export const openFilesHere = {
  async open(request: OpenRequest, bytes: Uint8Array = Buffer.of()) {
    await nextTurn()
    return openFile(request, bytes)
  },
  stop() {},
} as Opener
