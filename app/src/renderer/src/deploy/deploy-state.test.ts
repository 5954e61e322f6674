/*
 * Drives the deploy flow through its public methods against a fake engine and checks the view, the
 * callbacks, the notices and the requests sent. A flow method is started without waiting for it,
 * its request lands in a list, and the test then resolves or rejects that request and lets the
 * flow run on. This makes the moments between request and answer testable: a late answer, a cancel
 * in between, a lost connection. The last test covers the separate flag for a sign-in made only to
 * deploy.
 */
import type { Inspect, KitInspection, SecretsVerdict } from '@zelmora/plugin-api'
import { type EngineClient, EngineError } from '@zelmora/widgets'
import { expect, test, vi } from 'vitest'
import { noticeLog } from '../notices.ts'
import type { OpenedFile } from './deploy-files.ts'
import { canDeploy, DeployFlow, DeploySignIn } from './deploy-state.ts'

interface Answer {
  resolve(result: unknown): void
  reject(failure: Error): void
}

/** A flow whose engine answers only when the test tells it to. */
function startFlow() {
  // Requests in the order they were made, each with the handles that settle it. Nothing settles by
  // itself, so a test that awaits a flow method before answering would hang.
  const asked: { method: string; params: Record<string, unknown>; answer: Answer }[] = []
  const call = (method: string, params: Record<string, unknown>) =>
    new Promise((resolve, reject) => asked.push({ method, params, answer: { resolve, reject } }))
  const given = {
    client: { call } as unknown as EngineClient,
    allowed: true,
    onDeployed: vi.fn(),
    onCancelled: vi.fn(),
    onWaited: vi.fn(),
  }
  const flow = new DeployFlow(given)
  const last = () => asked.at(-1)!
  /** Answers the latest request, unless another one is given. */
  const answer = async (result: unknown, request = last()) => {
    // The default request is looked up when `answer` is called, so one made just before counts as
    // the latest.
    request.answer.resolve(result)
    await settled()
  }
  return {
    flow,
    asked,
    ...given,
    answer,
    // Keeps the same client object, so the flow sees a change of permission but no reconnection.
    setAllowed: (allowed: boolean) => flow.setOptions({ ...given, allowed }),
    /** Connects to the next engine, where nobody is signed in. */
    async reconnect() {
      // The flow detects a new connection by comparing client objects, so a fresh object is
      // needed. It shares `call`, which puts later requests into the same list.
      flow.setOptions({ ...given, client: { call } as unknown as EngineClient, allowed: false })
      await settled()
    },
    async refuse(code: EngineError['code'], message: string) {
      last().answer.reject(new EngineError(code, message))
      await settled()
    },
    async show(file: OpenedFile, info: Inspect) {
      // Not awaited, because `open` finishes only after the answer on the next line.
      void flow.open(file)
      await answer(info)
    },
  }
}

/**
 * A timer runs after all pending promise callbacks, so a whole chain of awaits in the flow has
 * finished by then, up to its next request.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

const file = (name: string): OpenedFile => ({ name, data: `${name} in base64` })

const inspected = (name: string, kit?: Partial<KitInspection>): Inspect =>
  ({
    name,
    deployable: true,
    problems: [],
    replaces: 'before.zmproj',
    ...(kit && { kit: { ok: true, stations: [], secrets: null, secretsSource: null, ...kit } }),
  }) as unknown as Inspect

const ROWS = [
  { path: 'sites/1.json', site: 'North', errors: 0, changes: [], undoesCorrection: false },
  { path: 'sites/2.json', site: 'South', errors: 0, changes: [], undoesCorrection: false },
]
const LOCKED: Partial<KitInspection> = {
  secretsSource: 'kit',
  secrets: { ok: true, refs: ['plc'], unlock: 'code' },
}
/**
 * Counts as complete because 20 characters remain once the three dashes are taken out of its 23.
 */
const CODE = 'K7QD2-9XFMA-00000-11111'

test('a station whose site file has errors cannot be deployed, others of the kit can', async () => {
  const { flow, show } = startFlow()
  const [north, south] = ROWS
  await show(
    file('a'),
    inspected('Plant', { stations: [north!, { ...south!, errors: 1 }], ownSite: 'South' }),
  )
  // `ownSite` preselects the South row, whose one error blocks the deploy; the errors of a row
  // that is not chosen do not count.
  expect([flow.view.station, canDeploy(flow.view)]).toEqual(['sites/2.json', false])
  flow.choose('sites/1.json')
  expect(canDeploy(flow.view)).toBe(true)
})

test('deploys a kit with the row, the code and the comment that were given', async () => {
  const { flow, answer, show, asked, onDeployed, onCancelled } = startFlow()
  const info = inspected('Plant', { ...LOCKED, stations: ROWS, ownSite: 'South' })
  await show(file('a'), info)
  expect([flow.view.station, canDeploy(flow.view)]).toEqual(['sites/2.json', false])
  flow.typeComment('storm mode')
  // The leading space is ignored when the length is checked, but the code is sent exactly as
  // typed.
  flow.typeUnlockCode(` ${CODE}`)
  void flow.deploy()
  // Has no effect while the deploy is under way, which is why `onCancelled` has no calls at the
  // end.
  flow.cancel()
  expect(asked.at(-1)).toMatchObject({
    method: 'project.deploy',
    params: {
      data: 'a in base64',
      replaces: 'before.zmproj',
      comment: 'storm mode',
      station: 'sites/2.json',
      unlockCode: ` ${CODE}`,
    },
  })
  // The passwords came inside the kit, so there is no separate file to send.
  expect(asked.at(-1)!.params).not.toHaveProperty('secrets')
  await answer(null)
  expect(onDeployed).toHaveBeenCalledExactlyOnceWith({}, info)
  expect([flow.view.pkg, flow.view.unlockCode, onCancelled.mock.calls.length]).toEqual([null, '', 0])
})

test('stays open after a refused deploy, and says what is wrong with the passwords until they are edited', async () => {
  const { flow, refuse, show, onCancelled } = startFlow()
  await show(file('a'), inspected('Plant', LOCKED))
  flow.typeComment('again')
  // Only codes that contain "secrets" or "unlock" put the message beside the passwords; "busy"
  // gives just the notice. Both leave the typed values in place for another try.
  for (const [code, shown] of [
    ['bad_unlock_code', 'No.'],
    ['busy', null],
  ] as const) {
    flow.typeUnlockCode(CODE)
    void flow.deploy()
    await refuse(code, 'No.')
    expect(flow.view).toMatchObject({ secretsErr: shown, busy: false, comment: 'again', unlockCode: CODE })
    expect(noticeLog[0]).toMatchObject({ kind: 'err', title: 'Deploy failed', desc: 'No.', audience: 'all' })
  }
  flow.cancel()
  flow.cancel()
  expect(onCancelled).toHaveBeenCalledOnce()
})

test('attaches and removes a passwords file without losing the rest', async () => {
  const { flow, answer, refuse, show, asked } = startFlow()
  const plain = inspected('Plant', { stations: ROWS })
  await show(file('a'), plain)
  flow.choose('sites/1.json')
  flow.typeComment('kept')
  const secrets = { name: 'a.zmsecrets', text: '{}' }
  void flow.withSecrets(secrets)
  // The deploy is blocked while the inspection with the new passwords file is unanswered.
  expect([asked.at(-1)!.params.secrets, canDeploy(flow.view)]).toEqual(['{}', false])
  const sealedForOthers: SecretsVerdict = {
    ok: false,
    refs: [],
    unlock: 'locked',
    reason: 'Not for this station',
  }
  await answer(inspected('Plant', { stations: ROWS, secretsSource: 'file', secrets: sealedForOthers }))
  expect(flow.view).toMatchObject({ pkg: { secrets }, station: 'sites/1.json', comment: 'kept' })
  expect(canDeploy(flow.view)).toBe(false)

  void flow.withSecrets()
  await refuse('invalid', 'Broken')
  // A refused inspection changes nothing in the shown file, so the passwords file stays attached
  // until a later inspection succeeds.
  expect(flow.view.pkg?.secrets).toEqual(secrets)
  void flow.withSecrets()
  await answer(plain)
  expect([flow.view.pkg?.secrets, canDeploy(flow.view)]).toEqual([undefined, true])
})

test('shows the latest file only, and nothing that was asked for a dialog since closed', async () => {
  const { flow, answer, refuse, show, asked, onCancelled } = startFlow()
  void flow.open(file('slow'))
  await show(file('a'), inspected('A'))
  // Answers the first request after the second one is done. Its inspection number is no longer the
  // latest, so the result is dropped.
  await answer(inspected('Slow'), asked[0])
  expect(flow.view.pkg?.name).toBe('a')

  void flow.open(file('broken'))
  await refuse('invalid', 'Not a zip')
  expect(noticeLog[0]).toMatchObject({ title: 'Not a valid package', desc: 'Not a zip' })
  expect([flow.view.pkg?.name, onCancelled.mock.calls.length]).toEqual(['a', 0])

  void flow.withSecrets({ name: 's', text: '' })
  flow.cancel()
  // This inspection is still the latest, but the dialog no longer shows the file it was made for,
  // so the answer must not reopen it.
  await answer(inspected('A'))
  expect([flow.view.pkg, onCancelled.mock.calls.length]).toEqual([null, 1])
})

test('a file that comes during a deploy waits for its end', async () => {
  const { flow, answer, show, asked, onDeployed, onWaited } = startFlow()
  const info = inspected('A')
  await show(file('a'), info)
  void flow.deploy()
  void flow.open(file('b'))
  // The second file is only kept aside: no inspection is requested for it, and it is handed to
  // `onWaited` after the deploy has ended.
  expect(asked.map(({ method }) => method)).toEqual(['project.inspect', 'project.deploy'])
  await answer({ signedOut: true })
  expect(onDeployed).toHaveBeenCalledWith({ signedOut: true }, info)
  expect(onWaited).toHaveBeenCalledExactlyOnceWith(file('b'))
})

test('compares anew when another project has come to run, and keeps what was typed', async () => {
  const { flow, answer, asked, refuse, show, onCancelled } = startFlow()
  const kit = { ...LOCKED, stations: ROWS }
  const comparedWith = (replaces: string, ownSite?: string) => ({
    ...inspected('A', { ...kit, ownSite }),
    replaces,
  })
  await show(file('a'), comparedWith('before.zmproj'))
  flow.choose('sites/1.json')
  flow.typeUnlockCode(CODE)
  // The site file was read again, which counts as a change of the project.
  void flow.projectChanged()
  // `replaces` is the same as before, so the file does not count as compared anew.
  await answer(comparedWith('before.zmproj'))
  expect(flow.view.isComparedAnew).toBe(false)

  void flow.projectChanged()
  expect(canDeploy(flow.view)).toBe(false)
  await answer(comparedWith('theirs.zmproj'))
  expect(flow.view).toMatchObject({ isComparedAnew: true, station: 'sites/1.json', unlockCode: CODE })

  // The engineer was signed out meanwhile by the change, and has asked for nothing.
  const told = noticeLog.length
  void flow.projectChanged()
  await refuse('forbidden', 'Permission "engineer" required')

  // Another deployment runs than the dialog knows of.
  void flow.deploy()
  void flow.projectChanged()
  // A project change during a deploy sends no inspection, so the deploy is still the latest
  // request.
  expect(asked.at(-1)).toMatchObject({ method: 'project.deploy', params: { replaces: 'theirs.zmproj' } })
  await refuse('changed', 'Somebody was faster')
  // The "changed" refusal made the flow inspect again instead of showing a notice. `ownSite` goes
  // from undefined to South, so the row chosen by hand is replaced by `sites/2.json`.
  await answer(comparedWith('last.zmproj', 'South'))
  expect([noticeLog.length, onCancelled.mock.calls.length, canDeploy(flow.view)]).toEqual([told, 0, true])
  expect(flow.view.station).toBe('sites/2.json')
  void flow.deploy()
  expect(asked.at(-1)!.params.replaces).toBe('last.zmproj')
})

test('does not outlive the sign-in of its engineer', async () => {
  const { flow, answer, refuse, show, setAllowed, onCancelled } = startFlow()
  await show(file('a'), inspected('A', LOCKED))
  flow.typeUnlockCode(CODE)
  void flow.deploy()
  setAllowed(false)
  // The dialog cannot close during a deploy; it closes once the refusal arrives and the flow finds
  // the session no longer allowed.
  expect(flow.view.busy).toBe(true)
  await refuse('busy', 'Another deploy')
  expect([flow.view.pkg, flow.view.unlockCode, onCancelled.mock.calls.length]).toEqual([null, '', 1])

  void flow.open(file('late'))
  await answer(inspected('Late'))
  expect(flow.view.pkg).toBeNull()

  setAllowed(true)
  await show(file('a'), inspected('A'))
  setAllowed(false)
  expect(flow.view.pkg).toBeNull()
})

test('when the engine ends during a deploy, what the next one runs tells how it went', async () => {
  // The deploy counts as done only if the hash equals the file's and the deployment differs from
  // `before.zmproj`. The second case fails on the hash, the third on the deployment.
  for (const [hash, deployment, isRunning] of [
    ['new', 'next.zmproj', true],
    ['old', 'before.zmproj', false],
    // The same package ran before, with other addresses.
    ['new', 'before.zmproj', false],
  ] as const) {
    const { flow, answer, asked, reconnect, refuse, show, onCancelled, onDeployed } = startFlow()
    const info = { ...inspected('A'), hash: 'new' }
    await show(file('a'), info)
    void flow.deploy()
    const told = noticeLog.length
    await refuse('disconnected', 'Connection to the engine closed')
    // A lost connection is not yet a failure: the flow stays busy and silent until it can ask the
    // next engine.
    expect([flow.view.busy, noticeLog.length]).toEqual([true, told])
    await reconnect()
    expect(asked.at(-1)!.method).toBe('project.info')
    await answer({ name: 'Before', hash, deployment })
    expect(flow.view.pkg).toBeNull()
    expect(onDeployed.mock.calls).toEqual(isRunning ? [[{ signedOut: true }, info]] : [])
    expect(onCancelled).toHaveBeenCalledTimes(isRunning ? 0 : 1)
    if (isRunning) continue
    const desc = 'The engine ended before it was done; Before is running as before.'
    expect(noticeLog[0]).toMatchObject({ title: 'Deploy failed', desc })
  }
})

test('only a sign-in made for a deploy ends without one', () => {
  const signIn = new DeploySignIn()
  expect(signIn.ended('cancelled')).toBe(false)
  signIn.started()
  // The first call clears the flag, so the second answers false.
  expect([signIn.ended('cancelled'), signIn.ended('cancelled')]).toEqual([true, false])
  signIn.started()
  expect([signIn.ended('deployed'), signIn.ended('cancelled')]).toEqual([false, false])
  signIn.started()
  signIn.reset()
  expect(signIn.ended('cancelled')).toBe(false)
})
