import { readFileSync } from 'node:fs'

/** The text of one of the station's own small files, empty where there is none. */
export function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8').trim()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ''
  }
}
