import type { IncomingFile } from '../../../shared/host-api.ts'

export type OpenedFile = IncomingFile

export async function readDropped(_: readonly File[]): Promise<OpenedFile> {
  throw new Error('Drop a Zelmora deploy kit (.zmdeploy) or package (.zmproj).')
}
