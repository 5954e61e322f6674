import type { DeployedProject, Restored } from '@zelmora/plugin-api'
import type { EngineHost } from '@zelmora/shell'
import type { RuntimeNotice } from '../shared/host-api.ts'

/**
 * Tells that a backup was restored. The notice stays as long as the station runs that backup's project, which may not
 * be the one that ran before.
 */
export class RestoredNotice {
  readonly #engine: Pick<EngineHost, 'call'>
  readonly #show: (notice: RuntimeNotice | null) => void
  #told: Restored | undefined

  constructor(engine: Pick<EngineHost, 'call'>, show: (notice: RuntimeNotice | null) => void) {
    this.#engine = engine
    this.#show = show
  }

  restored(change: Restored): void {
    this.#told = change
    this.pageLoaded()
  }

  /** Shows the notice to a new page, which does not have it. */
  pageLoaded(): void {
    if (this.#told) this.#show(restoredNotice(this.#told))
  }

  /** The project that was loaded may be the same one, with another site file. */
  async projectLoaded(): Promise<void> {
    const told = this.#told
    if (!told) return
    const state = await this.#engine.call('stationState').catch(() => undefined)
    if (!state?.deployed || state.deployed === told.now?.file || told !== this.#told) return
    this.#told = undefined
    this.#show(null)
  }
}

export function restoredNotice({ before, now }: Restored): RuntimeNotice {
  const isSame = before?.file === now?.file
  if (isSame) return { kind: 'warn', title: 'Backup restored', desc: `${named(now)} runs, as before.` }
  return {
    kind: 'warn',
    title: 'Backup restored: another project runs',
    desc: `Now: ${named(now)}\nBefore: ${named(before)}`,
  }
}

/** The project's name with the time of its deployment, since two releases of one project differ by the time alone. */
function named(project: DeployedProject | undefined): string {
  if (!project) return 'No project'
  const at = new Date(project.deployedAt).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
  })
  return `${project.name} (deployed ${at})`
}
