import { expect, test } from 'vitest'
import { type ActivationLabel, ActivationLock } from './activation-lock.ts'

/** A lock whose changes run until they are told to end. */
function lockWithChanges({ fresh = true } = {}) {
  const lock = new ActivationLock({
    sessions: { isFresh: () => fresh },
    deployments: { running: () => null },
  })
  const started: ActivationLabel[] = []
  const change = (label: ActivationLabel, options = {}) => {
    let end = () => {}
    let fail = (_error: Error) => {}
    const ended = new Promise<void>((resolve, reject) => {
      end = resolve
      fail = reject
    })
    const done = lock.activate(label, options, () => {
      started.push(label)
      return ended
    })
    return { done, end, fail }
  }
  return { change, started }
}

const wait = { wait: true }
const refusal = (message: string) => ({ code: 'busy', message })

test('changes that wait run one at a time in their order, and the others are told what runs', async () => {
  const { change, started } = lockWithChanges()
  const resume = change('resume', wait)
  const reload = change('site reload', wait)
  const preview = change('studio preview', wait)
  await expect(change('deploy').done).rejects.toMatchObject(
    refusal('The station is still starting its project'),
  )
  expect(started).toEqual(['resume'])

  resume.fail(new Error('no package'))
  await expect(resume.done).rejects.toThrow('no package')
  // The next change holds the lock already, whether it has begun or not.
  await expect(change('rollback').done).rejects.toMatchObject(
    refusal('The site configuration is being reloaded'),
  )
  reload.end()
  await reload.done
  preview.end()
  await preview.done
  expect(started).toEqual(['resume', 'site reload', 'studio preview'])

  const deploy = change('deploy')
  await expect(change('deploy').done).rejects.toMatchObject(refusal('A deploy is already running'))
  deploy.end()
  await deploy.done
})

test('a first use is refused once the station is in use, and lets go of the lock', async () => {
  const { change, started } = lockWithChanges({ fresh: false })
  await expect(change('deploy', { requireFresh: true }).done).rejects.toMatchObject({ code: 'not_fresh' })
  expect(started).toEqual([])
  const next = change('deploy')
  next.end()
  await next.done
})
