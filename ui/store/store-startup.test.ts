/*
 * Runs the store against a fake backend to check its start, its recovery after the backend process
 * was replaced, and its reset. A test prepares the backend's answers, opens a page, and then
 * reports statuses, some with the generation number of a new process. Timers are faked, so
 * anything delayed happens only when a test advances the clock. A held command keeps its reply
 * back until it is released, which lets a test place other events in the middle of a load.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FakeBackend } from './app/fake-adapter.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Moves the clock on by one second and lets promise callbacks run between the timers, which the
 * synchronous variant wouldn't do.
 */
const settle = () => vi.advanceTimersByTimeAsync(1000)
const names = ({ state }: { state: { data: { projects: { name: string }[] } } }) =>
  state.data.projects.map(({ name }) => name)

test('concurrent calls share one start', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  // The second call comes before the first has finished, so it gets the same promise, and the app
  // state is requested once instead of twice.
  await Promise.all([store.init(), store.init()])
  expect(backend.countCalls('get_app_state')).toBe(1)
  expect(names(store)).toEqual(['/shop'])
  expect(store.state).toMatchObject({ ready: true, initializing: false, error: '' })
})

test('reports a missing backend, and starts by itself once it is ready', async () => {
  const backend = new FakeBackend('starting')
  const store = await backend.openPage()
  const started = store.init()
  // This holds without waiting, because the start sets the flag before its first `await`.
  expect(store.state.initializing).toBe(true)
  await vi.advanceTimersByTimeAsync(8000)
  await started
  expect(store.state).toMatchObject({
    ready: false,
    initializing: false,
    error: 'Backend is unavailable. Waiting for it to recover.',
  })
  backend.report('ready')
  await settle()
  expect(store.state).toMatchObject({ ready: true, error: '' })
})

test('a failed start is retried at the next status report of the backend', async () => {
  const backend = new FakeBackend()
  const { get_app_state } = backend.answers
  backend.answers.get_app_state = () => {
    throw new Error('The records are locked.')
  }
  const store = await backend.openPage()
  await store.init()
  expect(store.state).toMatchObject({ ready: false, error: 'The records are locked.' })
  backend.answers.get_app_state = get_app_state!
  backend.report('ready')
  await settle()
  expect(store.state).toMatchObject({ ready: true, error: '' })
})

test('a reply of a backend that was replaced meanwhile is ignored', async () => {
  const backend = new FakeBackend()
  backend.addProject('/old')
  const release = backend.hold('get_app_state')
  const store = await backend.openPage()
  const started = store.init()
  await settle()
  backend.setProjects([])
  backend.addProject('/new')
  backend.report('restarting')
  // The start is still waiting for its held reply here. Generation 2 makes that reply stale.
  backend.report('ready', 2)
  release()
  await started
  // The late reply is dropped, so neither project is shown yet. Since the generation now differs
  // from the one this start tried, the store starts again by itself and then finds `/new`.
  expect(names(store)).toEqual([])
  await settle()
  expect(names(store)).toEqual(['/new'])
  expect(store.state).toMatchObject({ ready: true, backendRecoveredGeneration: 2 })
})

test('reloads once from each new backend process, and saves what was changed meanwhile', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  await settle()
  backend.addProject('/shop')
  const release = backend.hold('get_app_state')
  backend.report('restarting', 2)
  store.state.explorerPane.size = 40
  store.state.settingsDraft.neutralTone = 'warm'
  await settle()
  backend.report('ready', 2)
  // The repeated report of generation 2 must not cause another load: of the two calls counted
  // below, one belongs to the start and one to the recovery.
  backend.report('ready', 2)
  expect(store.state.backendRecovering).toBe(true)
  release()
  await settle()
  expect(store.state).toMatchObject({ backendRecovering: false, backendRecoveredGeneration: 2, error: '' })
  expect(backend.countCalls('get_app_state')).toBe(2)
  expect(names(store)).toEqual(['/shop'])
  // The layout and a setting were changed while there was no backend. Both must be saved after the reconnection.
  expect(backend.stored.workspace).toMatchObject({ explorerPane: { size: 40 } })
  expect(backend.stored.settings).toMatchObject({ neutralTone: 'warm' })
  expect(store.state.settings.neutralTone).toBe('warm')
  expect(store.state.logs.map(({ message }) => message)).toContain('Backend recovered.')
})

test('a restart clears the errors of failed loads, but not of actions that weren’t done', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const reason = "Orvo's backend ended before it answered. It starts again by itself."
  // The first two are errors of loads, the third is that of an action. The rounds report
  // generations 2, 3 and 4, because a generation that was already recovered wouldn't be recovered
  // again.
  const errors = [reason, `Could not load the diff. ${reason}`, `Could not post the comment. ${reason}`]
  for (const [index, error] of errors.entries()) {
    store.state.error = error
    backend.report('restarting')
    backend.report('ready', index + 2)
    await settle()
    expect(store.state.error).toBe(index < 2 ? '' : error)
  }
})

test('a failed recovery is reported once and retried only with the next process', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  await store.init()
  const { get_app_state } = backend.answers
  backend.answers.get_app_state = () => {
    throw new Error('The records are locked.')
  }
  backend.report('ready', 2)
  await settle()
  expect(store.state).toMatchObject({ error: 'The records are locked.', backendRecovering: false })
  // Emptied by hand, so that the error would reappear if the second report of generation 2 led to
  // another attempt.
  store.state.error = ''
  backend.report('ready', 2)
  await settle()
  expect(store.state.error).toBe('')
  backend.answers.get_app_state = get_app_state!
  backend.report('ready', 3)
  await settle()
  expect(store.state.backendRecoveredGeneration).toBe(3)
})

test('a reset cancels the start and empties the state in place; the next start loads again', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  // These references are taken before the reset. Comparing with them afterwards shows that the
  // array and the set are still the same objects, so code that holds on to them keeps seeing the
  // current state.
  const { tabs, scanningProjectIds } = store.state
  const { id } = tabs[0]!
  scanningProjectIds.add('x')
  await store.reset()
  expect(store.state).toMatchObject({ ready: false, settingsHydrated: false })
  expect(names(store)).toEqual([])
  expect(store.state.tabs).toBe(tabs)
  expect(store.state.tabs.map(tab => tab.name)).toEqual(['Workspace'])
  expect(tabs[0]!.id).not.toBe(id)
  expect(store.state.activeTabId).toBe(tabs[0]!.id)
  expect(scanningProjectIds.size).toBe(0)

  const release = backend.hold('get_app_state')
  const cutOff = store.init()
  await settle()
  const ended = store.reset()
  // Must come before the wait below: `reset` resolves only after the start that it cut off has
  // ended, and that start is waiting for this reply.
  release()
  await Promise.all([cutOff, ended])
  expect(store.state).toMatchObject({ ready: false, initializing: false })
  await store.init()
  expect(names(store)).toEqual(['/shop'])
})

test('a paired device reloads its data when it gets new permissions', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  Object.assign(getActivePlatformAdapter().app, { isRemoteControlClient: true })
  await store.init()
  await settle()
  expect(backend.countCalls('get_app_state')).toBe(1)
  const { remoteControlPermissions, ...others } = store.state.settings
  const granted = { ...remoteControlPermissions, allowAiSessions: true }
  backend.stored.settings = { ...others, remoteControlPermissions: granted }
  backend.emit('settings:changed', backend.stored.settings)
  await settle()
  expect(backend.countCalls('get_app_state')).toBe(2)
  // A new object with equal contents. The permissions are compared as JSON text, so this isn't a
  // change, and the count stays at 2.
  backend.emit('settings:changed', { ...others, remoteControlPermissions: { ...granted } })
  await settle()
  expect(backend.countCalls('get_app_state')).toBe(2)
})

test('a paired device that was offline takes over settings changed meanwhile, and saves only its own edits', async () => {
  const backend = new FakeBackend()
  const store = await backend.openPage()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  Object.assign(getActivePlatformAdapter().app, { isRemoteControlClient: true })
  await store.init()
  await settle()
  backend.report('restarting')
  store.state.settingsDraft.neutralTone = 'warm'
  await settle()
  backend.stored.settings = { tabRailCollapsed: true }
  // While this reply is held back, the page hasn't loaded the changed `tabRailCollapsed` yet. A
  // save that sent all settings instead of just the edited one could overwrite it.
  const release = backend.hold('get_app_state')
  backend.report('ready', 2)
  // A failed save is repeated within this time.
  await vi.advanceTimersByTimeAsync(5000)
  release()
  await settle()
  const now = { neutralTone: 'warm', tabRailCollapsed: true }
  expect(backend.stored.settings).toMatchObject(now)
  expect(store.state.settings).toMatchObject(now)
})
