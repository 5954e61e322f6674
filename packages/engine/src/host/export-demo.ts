import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { demoProject } from '@zelmora/project-schema/demo'
import { ASSETS_DIR, MANAGED_DIRS, SAVE_JOURNAL, saveProjectFolder } from '@zelmora/project-schema/node'

/** Writes the demo as a project folder, in place of an older project there, but never of anything else. */
export async function exportDemo(folder: string): Promise<void> {
  const holds = (name: string) => existsSync(join(folder, name))
  const foreign = [...MANAGED_DIRS, ASSETS_DIR].find(holds)
  if (foreign && !holds('project.json') && !holds(SAVE_JOURNAL)) {
    throw new Error(
      `${folder} is no project folder, and saving would replace its folder "${foreign}". Nothing was changed.`,
    )
  }
  await saveProjectFolder(folder, demoProject())
}
