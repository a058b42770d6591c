/*
 * Tests the store's activity list against a `FakeBackend`: the order and names of its rows, and
 * when the list is requested again. A test sets the answer to `list_activity`, refreshes, and then
 * reads the tree or counts the requests. Statuses also arrive separately, as `pane-status:changed`
 * events, and take precedence over those in the list. Timers are faked, so a delay passes when a
 * test advances the clock.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import { createProjectShellBinding, createShellBinding } from '@shared/workspace/pane-binding-factories.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { interruptsWork } from '@/model/explorer/activity-tree.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

/**
 * `fields` is spread last and overrides the defaults, which describe an idle script that isn't
 * live.
 */
const item = (key: string, fields: Partial<ActivityItem> = {}): ActivityItem => ({
  key,
  kind: 'customScript',
  label: key,
  displayStatus: 'idle',
  live: false,
  ...fields,
})
let backend: FakeBackend
let store: Velmora
beforeEach(async () => {
  // Faked before the page is opened, so that timers started by the store are under the test's
  // control, too.
  vi.useFakeTimers()
  backend = new FakeBackend()
  backend.addProject('/shop')
  // Lies inside `/shop`, so an item in `/shop/api/src` has two candidate projects and must get the
  // inner one.
  backend.addProject('/shop/api')
  backend.answers.list_activity = () => []
  store = await backend.openPage()
  await store.init()
})
afterEach(() => void vi.useRealTimers())
const changeStatus = (key: string, displayStatus: string) =>
  backend.emit('pane-status:changed', { status: { key, source: 'terminal', displayStatus } })

test('items that need attention come first, and a space shows only its own', async () => {
  backend.answers.list_activity = () => [
    item('done', { displayStatus: 'succeeded', cwd: '/shop' }),
    item('ai:1', { kind: 'aiThread', displayStatus: 'running', live: true, cwd: '/shop' }),
    item('ai:2', { kind: 'aiThread', displayStatus: 'running', threadId: '2', cwd: '/shop' }),
    item('zsh', { kind: 'shell', cwd: '/shop/api' }),
    item('build@env:box', { displayStatus: 'failed', cwd: '/shop/api/src' }),
    item('elsewhere', { displayStatus: 'running', live: true }),
  ]
  await store.refreshActivity()
  // Both threads are `running` in the list. This summary alone puts `ai:2` before `ai:1`.
  store.state.aiThreadSummaries['2'] = {
    activity: 'needsAttention',
    pending: [],
  } as unknown as AiThreadSummary
  const shown = () =>
    store.activityNodes.value.flatMap(({ id, children }) => [
      id.replace('activity-group:', '# '),
      ...children.map(child => child.id),
    ])
  // The list was loaded as done, zsh, build, elsewhere. The rows are sorted by status instead:
  // running, failed, succeeded, idle.
  expect(shown()).toEqual([
    '# terminals',
    'elsewhere',
    'build@env:box',
    'done',
    'zsh',
    '# ai',
    'ai:2',
    'ai:1',
  ])

  // Changes the status without a refresh. `zsh` moves ahead of the failed build, although its list
  // item still says `idle`.
  changeStatus('zsh', 'running')
  // Drops `done`, which belongs to the outer project, and `elsewhere`, which has no folder.
  store.openSpace('id:/shop/api')
  expect(shown()).toEqual(['# terminals', 'zsh', 'build@env:box'])
  // The shell was idle when the list was loaded. By now, it runs a command, so stopping it needs a confirmation.
  const [group] = store.activityNodes.value
  const [shell, build] = group!.children
  expect(interruptsWork(shell!)).toBe(true)
  // The item has no field for the environment; `box` comes from the end of its key.
  expect(build).toMatchObject({ envId: 'box', projectName: '/shop/api' })
  expect(group).toMatchObject({ status: 'running' })
})

test('a phone shows the names that terminals have on the computer', async () => {
  const bridge = await import('@/platform/backend-bridge.ts')
  vi.spyOn(bridge, 'isRemoteControlClient').mockReturnValue(true)
  const place = createProjectShellBinding({ id: 'p', name: 'shop', path: '/shop' })
  const shells = ['1', '2', '3'].map(instanceId => createShellBinding({ ...place, instanceId }))
  // The second terminal has no name of its own. It gets `shop 2`, which the other two leave free.
  const names = ['shop 3', undefined, 'shop']
  backend.answers.list_activity = () =>
    shells.map((binding, at) =>
      item(getBindingRuntimeKey(binding, ''), { kind: 'shell', label: 'shop', binding, ownName: names[at] }),
    )
  // Gives the second terminal a pane, so its label is the pane's title. The others have no pane
  // and are named by their runtime keys.
  await store.openPane({ binding: shells[1]!, placement: { mode: 'newTab' } })
  await store.refreshActivity()
  const labels = store.activityNodes.value[0]!.children.map(({ id, label }) => [id.at(-1), label])
  expect(Object.fromEntries(labels)).toEqual({ 1: 'shop 3', 2: 'shop 2', 3: 'shop' })
})

test('a terminal started on a phone keeps its name when another one is opened here', async () => {
  const place = createProjectShellBinding({ id: 'p', name: 'shop', path: '/shop' })
  const [own, ofPhone] = ['1', '2'].map(instanceId => createShellBinding({ ...place, instanceId }))
  const key = getBindingRuntimeKey(ofPhone!, '')
  backend.answers.list_activity = () => [item(key, { kind: 'shell', label: 'shop', binding: ofPhone })]
  // Must come before the pane is opened: the phone's terminal is then known as `shop`, and the new
  // one has to become `shop 2`.
  await store.refreshActivity()
  await store.openPane({ binding: own!, placement: { mode: 'newTab' } })
  expect([store.getNameOfRuntime(key), store.getPaneTitle(store.activePaneId.value!)]).toEqual([
    'shop',
    'shop 2',
  ])
})

test('several events cause one refresh of the list, and only while it is visible', async () => {
  const { useActivityRefresh } = await import('./activity-refresh.ts')
  const isSeen = ref(false)
  // Stands in for a component, so that the watchers can be stopped at the end of the test.
  const scope = effectScope()
  scope.run(() => useActivityRefresh(() => isSeen.value, store))
  const calls = () => backend.countCalls('list_activity')
  const session = { id: 's', status: 'running', spec: { key: 'other', kind: 'shell' } }
  const burst = async () => {
    for (let n = 0; n < 5; n++) backend.emit('session:registered', { session })
    await vi.advanceTimersByTimeAsync(300)
  }
  await burst()
  expect(calls()).toBe(0)
  // From here on, `dev` is a known key, which matters for the status changes below.
  backend.answers.list_activity = () => [item('dev')]
  isSeen.value = true
  // No time passes, so becoming visible must request the list without the delay that events have.
  await vi.advanceTimersByTimeAsync(0)
  expect(calls()).toBe(1)
  await burst()
  expect(calls()).toBe(2)
  // `dev` is in the list, so its row can follow the event without a request. `test` below is
  // unknown and needs one.
  changeStatus('dev', 'running')
  await vi.advanceTimersByTimeAsync(300)
  expect(calls()).toBe(2)
  changeStatus('test', 'running')
  await vi.advanceTimersByTimeAsync(300)
  expect(calls()).toBe(3)

  // If an item ends while the list is being requested, the list must be requested again.
  const release = backend.hold('list_activity')
  void store.refreshActivity()
  // Lets the first request go out. Without this step, both calls would share one request and
  // nothing would be outdated.
  await vi.advanceTimersByTimeAsync(0)
  backend.answers.list_activity = () => []
  // Joins the refresh that is under way and marks it as outdated, so its loop requests the list a
  // second time.
  const refreshed = store.refreshActivity()
  release()
  await refreshed
  expect(store.state.activity.items).toEqual([])
  scope.stop()
})
