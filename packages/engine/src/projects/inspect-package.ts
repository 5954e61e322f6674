/*
 * Tells what deploying an opened file would change at this station: a diff of the project's items
 * and, where the file holds a kit, the effect on the site values and a verdict on the passwords.
 * The kit part sets the values that each station entry brings against two readings of the present
 * site file, as it is now and as it was before somebody's corrections. Trouble with the passwords
 * text comes back as a verdict and not as an error.
 */
import { KEYCHAIN_UNAVAILABLE } from '@zelmora/basics/node'
import type { Inspect, KitInspection, SecretsVerdict } from '@zelmora/plugin-api'
import { SecretsError } from '@zelmora/project-schema'
import { inspectSecrets, type ReleaseManifest } from '@zelmora/project-schema/node'
import { inSlices } from '../base/slices.ts'
import type { StationKeys } from '../keys/station-keys.ts'
import { DeployedSiteFiles, type SiteFileParts } from './deployed-site-files.ts'
import type { OpenedFile, OpenedKit } from './opener/open-file.ts'
import { differences, NO_ITEMS } from './project-differences.ts'
import type { ProjectState } from './project-state.ts'
import { type SiteChangeParts, siteChanges, siteValuesOf, undoesCorrection } from './site-changes.ts'
import { readSite } from './site-file.ts'

export interface InspectionParts extends SiteFileParts, SiteChangeParts {
  state: Pick<ProjectState, 'project' | 'hash' | 'site'>
  keys: Pick<StationKeys, 'sealKey' | 'secrets'>
}

/**
 * What a deploy of the opened file would do here. A passwords file that came beside a kit is used in place of the kit's
 * own.
 */
export async function inspectionOf(
  parts: InspectionParts,
  { digests, facts, kit }: OpenedFile,
  passwordsFile?: string,
): Promise<Omit<Inspect, 'replaces'>> {
  const { hash, project } = parts.state
  // Without digests the running project is left out of the comparison too. Set against `NO_ITEMS`
  // alone, its items could come out as removed.
  return {
    ...facts,
    diff: await inSlices(differences(digests && project, digests ?? NO_ITEMS)),
    sameAsCurrent: facts.hash === hash,
    ...(kit && { kit: kitInspection(parts, kit, passwordsFile) }),
  }
}

function kitInspection(
  parts: InspectionParts,
  { reason, release, secretsText: ownPasswords, stations }: OpenedKit,
  passwordsFile: string | undefined,
): KitInspection {
  // An empty passwords file still takes the place of the kit's own, since `??` falls back on a
  // missing one only.
  const secretsText = passwordsFile ?? ownPasswords
  const { project, site } = parts.state
  const running = project ?? { variables: [] }
  // Somebody may have edited the file since it was loaded, and the kit's would replace that, too.
  const file = readSite(parts.options, running)
  const now = siteValuesOf(running, file)
  // If the station wrote "a" and somebody made it "b", `now` holds "b" and `before` still "a". A
  // kit that brings "a" can so be told from one that changes something nobody had corrected.
  const before = siteValuesOf(running, new DeployedSiteFiles(parts).readUncorrected(running))
  // The file on disk counts where it exists and can be read. Otherwise the changes are measured
  // against the values of the last load.
  const present = { ...parts, state: { project, site: file.source && !file.unreadable ? file : site } }
  return {
    ok: reason === undefined,
    reason,
    releaseId: release?.releaseId,
    version: release?.projectVersion,
    notes: release?.notes,
    created: release?.created,
    stations: stations.map(({ values, ...station }) => ({
      ...station,
      changes: siteChanges(present, values),
      undoesCorrection: undoesCorrection(before, now, values),
    })),
    // A station without a project still has its site file.
    ownSite: project ? (site.site ?? null) : file.site,
    secrets: secretsText === undefined ? null : inspectSecretsFor(parts, release, secretsText),
    secretsSource: secretsText === undefined ? null : passwordsFile === undefined ? 'kit' : 'file',
  }
}

function inspectSecretsFor(
  { keys }: Pick<InspectionParts, 'keys'>,
  release: ReleaseManifest | undefined,
  text: string,
): SecretsVerdict {
  // The checks run from the text itself to the station, and the first that fails gives the reason.
  // Without a release there is nothing to match the ids against, so that check is passed over.
  try {
    const { projectId, refs, releaseId, unlock } = inspectSecrets(text, {
      fingerprint: keys.sealKey?.fingerprint,
    })
    const refused = (code: SecretsVerdict['code'], reason: string) => ({
      ok: false,
      code,
      reason,
      refs,
      unlock,
    })
    if (release && (projectId !== release.projectId || releaseId !== release.releaseId)) {
      const { code, message } = new SecretsError('secrets_mismatch')
      return refused(code, message)
    }
    if (!keys.secrets.available) return refused('secrets_unavailable', KEYCHAIN_UNAVAILABLE)
    if (unlock === 'locked') {
      const { code, message } = new SecretsError('secrets_locked')
      return refused(code, message)
    }
    return { ok: true, refs, unlock }
  } catch (error) {
    // An error of another kind counts as invalid passwords. Nothing can be said of the references
    // then, so the list is empty.
    const { code, message } = error instanceof SecretsError ? error : new SecretsError('secrets_invalid')
    return { ok: false, code, reason: message, refs: [], unlock: 'locked' }
  }
}
