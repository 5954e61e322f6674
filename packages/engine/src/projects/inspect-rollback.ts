/*
 * Previews a return to a stored package: device addresses that would differ, site values that
 * would change, and whether somebody's change keeps the site file as it is. Addresses and values
 * both rest on what `readReturn` gives, so they are those with which the package would run now.
 */
import type { RollbackInspection } from '@zelmora/plugin-api'
import { connectionWithVars, deviceAddress, type Project, resolveString } from '@zelmora/project-schema'
import { DeployedSiteFiles, type SiteFileParts } from './deployed-site-files.ts'
import type { ProjectState } from './project-state.ts'
import { type SiteChangeParts, siteChanges, siteValuesOf } from './site-changes.ts'

/** What a return to a stored package would change for the plant. */
export function inspectionOfRollback(
  parts: SiteFileParts & SiteChangeParts & { state: Pick<ProjectState, 'running'> },
  file: string,
  project: Project,
): Omit<RollbackInspection, 'replaces'> {
  const siteFiles = new DeployedSiteFiles(parts)
  const values = siteValuesOf(project, siteFiles.readReturn(file, project))
  const connected = (parts.state.running?.connections ?? []).filter(({ enabled }) => enabled)
  const addresses = new Map(connected.map((connection) => [connection.id, deviceAddress(connection)]))
  return {
    name: project.name,
    connections: project.connections.flatMap((connection) => {
      const { enabled, id, name } = connection
      // A connection that does not run now, or is switched off, has no `from` and is listed once
      // it has an address.
      const [from, to] = [addresses.get(id), deviceAddress(connectionWithVars(connection, values.variables))]
      return enabled && from !== to ? [{ name: resolveString(project, name), from, to }] : []
    }),
    siteValues: siteChanges(parts, values),
    siteChange: siteFiles.keptChange(file),
  }
}
