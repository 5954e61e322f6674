/*
 * Tests the shell's control through a real engine client whose other end is played by the test.
 * Requests pile up in a list until the test answers them by method name, so each test decides the
 * order in which answers arrive and can look at what is still open. Most of the tests start from a
 * control that has already loaded a session and a project. Toasts live outside the control and are
 * therefore cleared after each test.
 */
import type { RpcRequest, SessionInfo } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { dismissToast, shownToasts } from '@zelmora/ui'
import { EngineClient } from '@zelmora/widgets'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { ShellControl } from './shell-control.ts'

const person = (user: string | null, ...permissions: SessionInfo['permissions']): SessionInfo => ({
  user,
  roles: [],
  permissions,
  areas: ['*'],
  fresh: false,
})
/**
 * Has no user but may view, so a project is fetched without a sign-in.
 */
const nobody = person(null, 'view')
const operator = person('op', 'view', 'operate')
const engineer = person('eve', 'view', 'engineer')
const plant = Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'plant', name: 'Plant' })

/** An engine that the test plays: it sees each request, and answers when the test wants. */
function playedEngine() {
  // Holds the requests that are still open: answering one takes it out.
  const requests: RpcRequest[] = []
  // Does nothing until the client registers its own handler through `onMessage`.
  let receive: (frame: unknown) => void = () => {}
  const client = new EngineClient({
    send: (request) => requests.push(request),
    onMessage: (given) => {
      receive = given
    },
  })
  // Registered here so that the client is closed even when the test fails halfway.
  onTestFinished(() => client.close())
  return {
    client,
    /** The requested methods, without those that the client calls by itself. */
    methods: () => requests.map(({ method }) => method).filter((method) => method !== 'ui.snapshot'),
    // An event carries no id, unlike a reply, which repeats the id of its request.
    tell: (event: string, data?: unknown) => receive({ event, data }),
    async answer(method: string, reply: { result: unknown } | { error: object }) {
      // Finds the oldest open request of that method. When two fetches are under way, the first
      // answer therefore goes to the earlier one.
      const indexOf = () => requests.findIndex((request) => request.method === method)
      // The request may not be there yet: a sign-out, for example, first waits for a timer and for
      // the screens to close.
      await expect.poll(indexOf).toBeGreaterThan(-1)
      const [request] = requests.splice(indexOf(), 1)
      receive({ id: request!.id, ...reply })
      // Lets the code go on that has waited for the answer.
      await new Promise((done) => setTimeout(done))
    },
  }
}

/**
 * Answers the first load in the order in which the control asks: the session, and then the project
 * and the site values that its rights lead to. A test that calls this starts with no open fetch.
 */
async function running(session: SessionInfo) {
  const engine = playedEngine()
  const control = new ShellControl({ getItem: () => null, setItem: () => {} })
  control.connect(engine.client)
  await engine.answer('session.info', { result: session })
  await engine.answer('project.get', { result: plant })
  await engine.answer('site.info', { result: null })
  return { engine, control }
}

const titles = () => shownToasts().map(({ title }) => title)
// `shownToasts` is shared by the tests in this module, so a toast left over would turn up in the
// titles of the next one.
afterEach(() => {
  for (const { id } of shownToasts()) dismissToast(id)
})

// The event alone causes just the session request. The answer lacks the right to view, so no
// project request follows and the project shown before is dropped.
test('after a load the rights come first, and decide what is fetched', async () => {
  const { engine, control } = await running(nobody)
  engine.tell('project')
  expect(engine.methods()).toEqual(['session.info'])
  await engine.answer('session.info', { result: person(null) })
  expect(engine.methods()).toEqual([])
  expect(control.state.project).toBeNull()
})

test('only the latest answer about the project counts, and a lost engine takes none away', async () => {
  const { engine, control } = await running(nobody)
  engine.tell('session', operator)
  engine.tell('session', engineer)
  // Each of the two sessions started a fetch, and these answers reach the operator's. Its number
  // is no longer the latest, so its null does not clear the project.
  await engine.answer('project.get', { result: null })
  await engine.answer('site.info', { result: null })
  expect(control.state.project?.id).toBe('plant')
  // Calls that fail as disconnected give undefined, on which the fetch stops. A null would count
  // as an answer and remove the project.
  engine.tell('disconnected')
  await new Promise((done) => setTimeout(done))
  expect(control.state.project?.id).toBe('plant')
})

test('a project is shown only once the variables of its station are known', async () => {
  const engine = playedEngine()
  const control = new ShellControl({ getItem: () => null, setItem: () => {} })
  control.connect(engine.client)
  await engine.answer('session.info', { result: nobody })
  await engine.answer('project.get', { result: plant })
  // One of the two answers is not enough, since the fetch waits for both before it changes the
  // state.
  expect(control.state.project).toBeNull()
  await engine.answer('site.info', { result: { effective: { LINE: 2 }, issues: [] } })
  expect([control.state.project?.id, control.site?.effective]).toEqual(['plant', { LINE: 2 }])
})

test('whoever signs in at once is not signed out by the user before', async () => {
  const { engine, control } = await running(operator)
  void control.signOut()
  const ask = (client: EngineClient) => client.call('auth.login', { username: 'eve', password: 'x' })
  const signedIn = control.signIn(ask, 'eve')
  // The missing `auth.login` is the point: the sign-in holds back its request until the sign-out
  // is done.
  await expect.poll(engine.methods).toEqual(['auth.logout'])
  await engine.answer('auth.logout', { result: nobody })
  await engine.answer('auth.login', { result: engineer })
  await signedIn
  expect(control.state.session?.user).toBe('eve')
})

test('a sign-in that nobody waits for any more is undone', async () => {
  const { engine, control } = await running(nobody)
  const form = new AbortController()
  const ask = (client: EngineClient) => client.call('auth.login', { username: 'eve', password: 'x' })
  const signedIn = control.signIn(ask, 'eve', form.signal)
  form.abort()
  await engine.answer('auth.login', { result: engineer })
  // The session that came too late is not entered in the state, even before the logout is
  // answered.
  expect(control.state.session).toEqual(nobody)
  await engine.answer('auth.logout', { result: nobody })
  await signedIn
  expect([control.state.session, titles()]).toEqual([nobody, []])
})

test('a failed sign-out closes the console and keeps showing who is signed in', async () => {
  const { engine, control } = await running(engineer)
  control.step({ type: 'toggleConsole' })
  // The second toggle closes the console, and that alone starts the sign-out.
  control.step({ type: 'toggleConsole' })
  expect(control.state.overlay.kind).toBe('none')
  await engine.answer('auth.logout', { error: { code: 'internal', message: 'No' } })
  expect([control.state.session?.user, titles()]).toEqual(['eve', ['Sign-out failed']])
})

// In the first round the engineer who signed in for the file is still there, so cancelling sends a
// logout. In the second, the operator has taken over, which resets the mark: only the fetch for
// the operator is open.
test('a deploy that comes to nothing signs out whoever signed in for it, and nobody else', async () => {
  for (const [next, methods, result] of [
    [engineer, ['auth.logout'], nobody],
    [operator, ['project.get', 'site.info'], plant],
  ] as const) {
    const { engine, control } = await running(nobody)
    // Stands in for the dialog, which the control needs as soon as the engineer's sign-in releases
    // the waiting file.
    control.deployApi = { open: async () => {}, pick: async () => {} }
    control.step({ type: 'file', name: 'new.zmproj', file: { name: 'new.zmproj', data: '' } })
    control.step({ type: 'signedIn', session: engineer })
    await engine.answer('project.get', { result: plant })
    await engine.answer('site.info', { result: null })
    control.step({ type: 'session', session: next })
    control.deployCancelled()
    await expect.poll(engine.methods).toEqual(methods)
    // The result has to fit the method: a session for the logout, a project for `project.get`.
    await engine.answer(methods[0], { result })
  }
})

test('of the problems with a site, engineers hear the first and the number', async () => {
  const { engine } = await running(engineer)
  const issue = (message: string) => ({ severity: 'error', path: '', message })
  // Loads everything anew although the session stays the same. The site was null in the first
  // load, so no toast is left from there.
  engine.tell('project')
  await engine.answer('session.info', { result: engineer })
  await engine.answer('project.get', { result: plant })
  await engine.answer('site.info', { result: { issues: ['One', 'Two', 'Three'].map(issue) } })
  expect(shownToasts()).toMatchObject([
    {
      title: 'Site configuration: 3 problems',
      desc: 'One (+2 more)\nSee the station console → Site configuration.',
    },
  ])
})
