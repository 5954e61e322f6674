import type { DeployedProject, Restored } from '@zelmora/plugin-api'
import type { EngineHost } from '@zelmora/shell'
import type { RuntimeNotice } from '../shared/host-api.ts'

/**
 * Tells that a backup was restored, for as long as its project is the station's: the plant may be run by another one than
 * before.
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

  /** A new page knows nothing of it. */
  pageLoaded(): void {
    if (this.#told) this.#show(restoredNotice(this.#told))
  }

  /** It may be the same one, with another site file. */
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

/** Two releases of one project differ by their time alone. */
function named(project: DeployedProject | undefined): string {
  if (!project) return 'No project'
  const at = new Date(project.deployedAt).toLocaleString(undefined, {
    dateStyle: 'medium',
    timeStyle: 'short',
  })
  return `${project.name} (deployed ${at})`
}
