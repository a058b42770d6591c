/*
 * Checks the terminal slices through a whole store on a fake backend: how often and in which order
 * commands are sent, which pane states are accepted, and what remains after a lost backend or
 * closed panes. Before each test, one script is put into two panes of a split. The tests replace
 * answers, emit events, and use `hold` to keep a request pending until they release it, which
 * makes overlapping calls repeatable.
 */
import { beforeEach, expect, test } from 'vitest'
import type { PaneStatus, TerminalPaneState } from '@shared/contract/terminals.ts'
import { createBoundLeaf, createSplitNode, listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

let backend: FakeBackend
let store: Velmora
let paneIds: string[]

/**
 * A running pane of session 's1' at epoch 1 and `stateSeq` 5. The tests choose older or newer
 * numbers relative to these.
 */
const pane = (paneId: string, fields: Partial<TerminalPaneState> = {}): TerminalPaneState => ({
  paneId,
  key: 'script:dev',
  sessionId: 's1',
  accessKind: 'command',
  status: 'running',
  exitCode: null,
  lastExitSuccess: null,
  displayStatus: 'running',
  health: { state: 'ready', writable: true, lastError: null },
  epoch: 1,
  stateSeq: 5,
  cwd: '/',
  liveCwd: '/',
  detectedLinks: [],
  endOffset: 0,
  shellIntegration: true,
  hasOutput: false,
  hasRunCommands: false,
  size: { cols: 80, rows: 24 },
  ...fields,
})
const status = (key: string, displayStatus: string): PaneStatus => ({
  key,
  source: 'terminal',
  displayStatus,
  detail: null,
  updatedAt: '',
})

beforeEach(async () => {
  backend = new FakeBackend()
  store = await backend.openPage()
  const panes = [1, 2].map(() => createBoundLeaf({ kind: 'script', scriptId: 'dev' }))
  paneIds = panes.map(({ id }) => id)
  await store.init()
  store.state.tabs[0]!.root = createSplitNode('horizontal', panes[0]!, panes[1]!)
  // Ensuring gives an idle pane without a session, so a session id in the state shows that the
  // start's answer was applied.
  backend.answers.ensure_terminal_pane = ({ request }: { request: { paneId: string } }) =>
    pane(request.paneId, { status: 'idle', sessionId: null })
  backend.answers.start_terminal_panes = ({ paneIds: ids }: { paneIds: string[] }) => ids.map(id => pane(id))
})

test('a script shown in two panes is started once, however often that is requested', async () => {
  // The calls overlap: the second finds the start of the first pane still running and shares its
  // promise.
  await Promise.all([store.runAllInActiveTab(), store.runScript(paneIds[0]!)])
  expect(backend.countCalls('ensure_terminal_pane')).toBe(1)
  expect(backend.countCalls('start_terminal_panes')).toBe(1)
  expect(store.state.scriptRuntime['script:dev']).toMatchObject({ status: 'running', sessionId: 's1' })
  // The second pane has no state of its own, because only the first was started, so there is
  // nothing to stop.
  await store.stopScript(paneIds[1]!)
  expect(backend.countCalls('stop_terminal_panes')).toBe(0)
})

test('stop, run and stop are executed in order, however quickly they are requested', async () => {
  const [paneId = ''] = paneIds
  const sent: string[] = []
  const names = ['start_terminal_panes', 'restart_terminal_panes', 'stop_terminal_panes'] as const
  // Logs 'start' for 'start_terminal_panes', then numbers the state by the length of the log: 6
  // for the first call, 7 for the second. Within a session, equal numbers would be dropped as
  // stale.
  const answer = (name: (typeof names)[number]) => () => (
    sent.push(name.split('_')[0]!),
    [pane(paneId, { stateSeq: 5 + sent.length })]
  )
  for (const name of names) backend.answers[name] = answer(name)
  await store.runScript(paneId)
  const release = backend.hold('stop_terminal_panes')
  const done = [store.stopScript(paneId), store.runScript(paneId), store.stopScript(paneId)]
  // The first stop is pending at once, while the run waits for it and the last stop waits for the
  // run.
  expect(store.isScriptStopping(paneId)).toBe(true)
  release()
  await Promise.all(done)
  expect(sent).toEqual(['start', 'stop', 'start', 'stop'])
  await store.runScript(paneId)
  const restarted = backend.hold('restart_terminal_panes')
  const last = [store.restartScript(paneId), store.stopScript(paneId)]
  restarted()
  await Promise.all(last)
  // The five entries before these are the four checked above and the start of the extra run.
  expect(sent.slice(5)).toEqual(['restart', 'stop'])
})

test('"Restart all" repeats no migration that has ended', async () => {
  backend.answers.restart_terminal_panes = ({ paneIds: ids }: { paneIds: string[] }) =>
    ids.map(id => pane(id))
  store.state.tabs[0]!.root = createSplitNode(
    'horizontal',
    createBoundLeaf({ kind: 'script', scriptId: 'migrate' }),
    createBoundLeaf({ kind: 'script', scriptId: 'dev' }),
  )
  const [migrate, dev] = listLayoutPanes(store.state.tabs[0]!.root).map(({ id }) => id)
  const ended = { key: 'script:migrate', status: 'exited', displayStatus: 'succeeded' } as const
  backend.emit('terminal:state', { state: pane(migrate!, ended) })
  backend.emit('terminal:state', { state: pane(dev!) })
  await store.restartAllInActiveTab()
  const restarted = backend.calls.filter(([command]) => command === 'restart_terminal_panes')
  // The request also carries a session id, hence the partial match.
  expect(restarted).toEqual([[expect.anything(), expect.objectContaining({ paneIds: [dev] })]])
})

test('within a session, only newer states are applied', () => {
  const shown = () => store.state.terminalPanes.a!.cwd
  const tell = (cwd: string, fields: Partial<TerminalPaneState>) =>
    backend.emit('terminal:state', { state: pane('a', { cwd, ...fields }) })
  tell('first', {})
  tell('same number', {})
  // The epoch counts before `stateSeq`: epoch 0 is older than 1, even with 99 against 5.
  tell('older stream', { epoch: 0, stateSeq: 99 })
  expect(shown()).toBe('first')
  tell('newer', { stateSeq: 6 })
  expect(shown()).toBe('newer')
  // Both numbers are lower than the stored ones, but they aren't compared across sessions.
  tell('another session', { sessionId: 's2', epoch: 0, stateSeq: 0 })
  expect(shown()).toBe('another session')
})

test('running terminals fail when their backend is lost, until the new one reports their state', async () => {
  await store.runScript(paneIds[0]!)
  backend.answers.list_terminal_pane_states = () => [pane(paneIds[0]!, { status: 'error', stateSeq: 9 })]
  // Holds the recovery halfway, so that the state between loss and reload can be checked.
  const release = backend.hold('get_app_state')
  backend.report('ready', 2)
  expect(store.state.terminalPanes[paneIds[0]!]).toMatchObject({
    displayStatus: 'failed',
    sessionId: null,
    health: { writable: false, lastError: 'Backend restarted; live process was lost.' },
  })
  expect(store.state.scriptRuntime['script:dev']).toMatchObject({ status: 'error', lastExitSuccess: false })
  release()
  await expect.poll(() => store.state.backendRecoveredGeneration).toBe(2)
  expect(store.state.terminalPanes[paneIds[0]!]!.stateSeq).toBe(9)
})

test('closed panes are removed with their runtime, even if dropping one of them fails', async () => {
  for (const id of ['a', 'b']) backend.emit('terminal:state', { state: pane(id) })
  backend.answers.drop_terminal_pane = ({ paneId }: { paneId: string }) => {
    if (paneId === 'a') throw new Error('no')
  }
  const gone = (paneId: string, key = 'script:dev') => ({ paneId, key })
  await store.detachRemovedPanes([gone('a')]).catch(() => {})
  // Pane b still shows this script, so the runtime entry must stay until b is closed too.
  expect(store.state.scriptRuntime).toHaveProperty('script:dev')
  await store.detachRemovedPanes([gone('b'), gone('unknown')])
  expect(store.state.scriptRuntime).toEqual({})
  // One call each for a, b and the pane that has no stored state.
  expect(backend.countCalls('drop_terminal_pane')).toBe(3)
})

test('a status event that arrives during a request overrides its list', async () => {
  backend.answers.list_pane_statuses = () => [status('a', 'idle'), status('b', 'idle')]
  store.state.paneStatuses = { gone: status('gone', 'running') }
  const release = backend.hold('list_pane_statuses')
  const loaded = store.loadPaneStatuses()
  // Arrives while the list is held, and contradicts its 'idle' for a.
  backend.emit('pane-status:changed', { status: status('a', 'running') })
  release()
  await loaded
  const shown = Object.values(store.state.paneStatuses).map(({ key, displayStatus }) => [key, displayStatus])
  // The status of a comes from the event and that of b from the list. The entry `gone` is removed,
  // because neither names it.
  expect(Object.fromEntries(shown)).toEqual({ a: 'running', b: 'idle' })
})
