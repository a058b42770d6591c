/*
 * Tests the inbox as a user meets it, with the real store on a `FakeBackend`. The tests emit
 * thread summaries or pane states as the backend would, wait a tick for the watchers, and then
 * check the lists, the selection or the stored triage state. `beforeEach` opens a page at a fixed
 * noon; tests that need projects or a restart call `open` again, which replaces the shared `store`
 * and `inbox`.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'
import type { Inbox } from './inbox.ts'

let backend: FakeBackend
let store: Velmora
let inbox: Inbox
/**
 * Noon in local time, on 17 June as months count from 0. The tests move on by little more than an
 * hour, so the day doesn't change and today's records stay.
 */
const NOON = new Date(2026, 5, 17, 12).getTime()

const request = (id: string) => ({
  kind: 'question',
  requestId: id,
  key: JSON.stringify(['question', id]),
  preview: id,
})
/**
 * No requests but an unread badge: the thread becomes an `aiCompletion` item.
 */
const finish = (threadId: string) => tellSummary(threadId, [], 'completion')
/**
 * Without any ids, the thread has nothing pending and no badge, so its item disappears.
 */
const tell = (threadId: string, ...asked: string[]) => tellSummary(threadId, asked)
/**
 * `updatedAt` is the same in each summary, so what changes for a thread is its requests and its
 * badge. The returned tick lets the store's watchers run before the test goes on.
 */
function tellSummary(threadId: string, asked: string[], unreadBadge: string | null = null): Promise<void> {
  const summary = {
    threadId,
    title: threadId,
    provider: 'scripted',
    cwd: '/code/shop',
    projectRootPath: '/code/shop',
    purpose: 'default',
    archived: false,
    unreadBadge,
    agentNotification: null,
    updatedAt: '2026-06-17T10:00:00Z',
    pending: asked.map(request),
  } as unknown as AiThreadSummary
  backend.emit('ai-thread-summary:changed', { summary })
  return nextTick()
}
/**
 * Imports the inbox when called, so that after `vi.resetModules` it gets the new module and not
 * the one loaded before.
 */
async function open(): Promise<void> {
  store = await backend.openPage()
  await store.init()
  const { useInbox } = await import('./inbox.ts')
  inbox = useInbox()
}
const shown = (key: string) => inbox.inboxVisibleItems.value.filter(item => item.key === key)
const listed = () => inbox.inboxListItems.value.map(({ title }) => title)

beforeEach(async () => {
  vi.useFakeTimers({ now: NOON, toFake: ['Date', 'setTimeout', 'clearTimeout', 'performance'] })
  backend = new FakeBackend()
  backend.answers.list_ai_thread_summaries = () => []
  backend.answers.mark_ai_session_seen = () => null
  await open()
})
afterEach(() => vi.useRealTimers())

test('a done item stays away until its thread asks something new', async () => {
  await tell('a', 'q1', 'q2')
  await tell('b', 'q')
  store.setInboxOpen(true)
  await nextTick()
  inbox.markInboxDone(shown('ai:a'))
  expect(listed()).toEqual(['b'])
  // `q1` was answered. What remains was already there when the item was marked, so the mark holds;
  // `q3` below is new and ends it.
  await tell('a', 'q2')
  expect(listed()).toEqual(['b'])
  await tell('a', 'q2', 'q3')
  expect(listed()).toEqual(['a', 'b'])
  inbox.markInboxDone(shown('ai:a'))
  inbox.undoInboxDone(['ai:a'])
  expect(listed()).toEqual(['a', 'b'])
})

test('the record of what was handled today forgets a deleted thread', async () => {
  await tell('a', 'q')
  await tell('a')
  await expect.poll(() => store.state.inbox?.resolved).toMatchObject({ 'ai:a': { title: 'a' } })
  // The record under `ai:a` was made when the request was answered; deleting the thread must take
  // it along.
  backend.emit('ai-thread-summary:removed', { threadId: 'a' })
  await nextTick()
  expect(store.state.inbox?.resolved).toEqual({})
})

test('a script that fails in a worktree is listed, and opens there', async () => {
  const script = { id: 'p:dev', label: 'dev', command: 'vite', cwd: '/code/shop' }
  const group = { id: 'g', label: 'root', path: '/code/shop', scripts: [script] }
  backend.setProjects([{ id: 'p', name: 'Shop', path: '/code/shop', scriptGroups: [group] } as never])
  await open()
  const status = {
    source: 'terminal',
    displayStatus: 'failed',
    detail: null,
    updatedAt: '2026-06-17T10:00:00Z',
  }
  backend.emit('pane-status:changed', { status: { ...status, key: 'script:p:dev@env:wt:/w' } })
  await nextTick()
  store.setInboxOpen(true)
  inbox.inboxFilter.value = 'updates'
  await nextTick()
  expect(listed()).toEqual(['dev'])
  const [item] = inbox.inboxListItems.value
  const { inboxItemPaneBinding } = await import('./item-binding.ts')
  expect(inboxItemPaneBinding(store, item!)).toEqual({ kind: 'script', scriptId: 'p:dev', envId: 'wt:/w' })
})

test('a failed command that was marked done stays done while another terminal at its location runs', async () => {
  backend.setProjects([{ id: 'p', name: 'Shop', path: '/code/shop', scriptGroups: [] } as never])
  backend.answers.ensure_terminal_pane = ({ request }: { request: { paneId: string } }) => ({
    paneId: request.paneId,
    key: request.paneId,
    sessionId: 's',
    epoch: 1,
    stateSeq: 1,
  })
  await open()
  const openShell = async () => {
    await store.newTerminalInActiveTab()
    const paneId = store.activePaneId.value!
    return getBindingRuntimeKey(store.getPaneBinding(paneId), paneId)!
  }
  const tellShell = async (key: string, displayStatus: string) => {
    const at = { source: 'terminal', detail: null, updatedAt: '2026-06-17T10:00:00Z' }
    backend.emit('pane-status:changed', { status: { ...at, key, displayStatus } })
    await nextTick()
  }
  const [failing, other] = [await openShell(), await openShell()]
  store.state.explorer.savedShellIds = ['shell:project:p']
  await tellShell(failing, 'failed')
  store.setInboxOpen(true)
  inbox.inboxFilter.value = 'updates'
  await nextTick()
  expect(listed()).toHaveLength(1)
  inbox.markInboxDone(inbox.inboxListItems.value)
  // The mark belongs to the failure in the first terminal. Neither the start nor the end of work
  // in the second may bring the item back.
  await tellShell(other, 'running')
  await tellShell(other, 'idle')
  expect(listed()).toEqual([])
})

test('the button opens the tab with requests if there are any, whatever was shown last', async () => {
  store.toggleInbox()
  inbox.inboxFilter.value = 'updates'
  store.toggleInbox()
  // The request arrives while the inbox is closed, with the updates tab shown last. That tab
  // wouldn't list it, so finding `a` shows that the tab was switched.
  await tell('a', 'q')
  store.toggleInbox()
  expect(listed()).toEqual(['a'])
})

test('the last selection is restored, unless a thread has asked something since', async () => {
  for (const thread of ['a', 'b', 'c']) await tell(thread, 'q')
  const reopen = async () => {
    store.toggleInbox()
    vi.advanceTimersByTime(1000)
    // Tells the same request again, which isn't a new question, so `b` mustn't take the selection.
    await tell('b', 'q')
    store.toggleInbox()
    await nextTick()
    return inbox.selectedInboxKey.value
  }
  store.toggleInbox()
  await nextTick()
  inbox.setSelectedInboxKey('ai:c')
  expect(await reopen()).toBe('ai:c')
  store.toggleInbox()
  // The clock moves between closing, asking and opening, so the three have different times.
  // `followItems` stores a new first-seen time for `a`, as `q2` changes its occurrence.
  vi.advanceTimersByTime(1000)
  await tell('a', 'q2')
  vi.advanceTimersByTime(1000)
  store.toggleInbox()
  await nextTick()
  expect(inbox.selectedInboxKey.value).toBe('ai:a')
  expect(await reopen()).toBe('ai:a')
})

test('an answered thread stays selected until the user moves on', async () => {
  await tell('a', 'q')
  await tell('b', 'q')
  store.setInboxOpen(true)
  await nextTick()
  inbox.setSelectedInboxKey('ai:a')
  await nextTick()
  await tell('a')
  await nextTick()
  // The answered thread keeps its row because it is selected, but no longer counts: one request is
  // open, in a group of two rows.
  expect([inbox.selectedInboxKey.value, inbox.inboxListCounts.value.needsYou]).toEqual(['ai:a', 1])
  expect(inbox.inboxListGroups.value.map(({ count, items }) => [count, items.length])).toEqual([[1, 2]])
  expect(inbox.triage.value.resolved['ai:a']).toMatchObject({ reason: 'answered', title: 'a' })
  inbox.leaveInboxSelection()
  await nextTick()
  expect([listed(), inbox.selectedInboxKey.value]).toEqual([['b'], 'ai:b'])
})

test('in the other tabs, a thread that was answered and has finished is listed among the updates', async () => {
  await tell('a', 'q')
  store.setInboxOpen(true)
  await nextTick()
  inbox.setSelectedInboxKey('ai:a')
  await nextTick()
  await finish('a')
  await nextTick()
  const groups = () => inbox.inboxListGroups.value.map(({ key, count }) => [key, count])
  // In the tab where it was selected, the thread keeps its row though no request is left, hence
  // the group with a count of 0.
  expect(groups()).toEqual([['needsYou', 0]])
  for (const tab of ['updates', 'all'] as const) {
    inbox.inboxFilter.value = tab
    await nextTick()
    expect(groups()).toEqual([['updates', 1]])
  }
})

test('the selected item and all rows keep their place while the user works in its pane', async () => {
  for (const thread of ['a', 'b', 'c']) await tell(thread, 'q')
  store.setInboxOpen(true)
  await nextTick()
  inbox.setSelectedInboxKey('ai:b')
  inbox.keepInboxSelection(true)
  await nextTick()
  await tell('b')
  await nextTick()
  inbox.keepInboxSelection(false)
  await nextTick()
  // Ending the hold on the selection doesn't remove the row by itself. `b` stays between `a` and
  // `c`, while the count falls to the 2 open requests.
  expect([listed(), inbox.selectedInboxItem.value?.key]).toEqual([['a', 'b', 'c'], 'ai:b'])
  expect(inbox.inboxListCounts.value.needsYou).toBe(2)
  await finish('b')
  await nextTick()
  expect([listed(), inbox.selectedInboxItem.value?.kind]).toEqual([['a', 'b', 'c'], 'aiCompletion'])
  inbox.setSelectedInboxKey('ai:c')
  await nextTick()
  expect([listed(), inbox.selectedInboxItem.value?.key]).toEqual([['a', 'c'], 'ai:c'])
  inbox.keepInboxSelection(true)
  await nextTick()
  await tell('c')
  // Leaving works although the selection is still being kept: `c` has been answered, so its row
  // goes and `a` is next.
  inbox.leaveInboxSelection()
  await nextTick()
  expect([listed(), inbox.selectedInboxItem.value?.key]).toEqual([['a'], 'ai:a'])
})

test('a thread with an unsent message stays listed until that is sent or deleted', async () => {
  backend.answers.update_ai_session_composer = () => null
  await finish('a')
  await finish('b')
  store.ensureAiSession('ai:a', 'scripted', '/code/shop', 'a', 'a')
  store.setInboxOpen(true)
  inbox.inboxFilter.value = 'updates'
  await nextTick()
  inbox.setSelectedInboxKey('ai:a')
  // Takes the badge from `a`, so that its place in the list rests on the selection and then on the
  // unsent text.
  await tell('a')
  store.updateAiSessionComposer('ai:a', { text: 'And then', document: null })
  await nextTick()
  inbox.setSelectedInboxKey('ai:b')
  await nextTick()
  inbox.leaveInboxSelection()
  inbox.markInboxDone(shown('ai:b'))
  await nextTick()
  expect([listed(), inbox.inboxListItems.value[0]?.subtitle]).toEqual([['a'], 'Unsent message'])
  store.updateAiSessionComposer('ai:a', { text: '', document: null })
  await nextTick()
  expect(shown('ai:a')).toEqual([])
})

test('a review that was marked done in a fork is still asked for in the original, at the same number', async () => {
  backend.setProjects([{ id: 'p', name: 'Shop', path: '/code/shop', scriptGroups: [] } as never])
  await open()
  const ask = async (repoFullName: string) => {
    const reviewRequested = [{ number: 3, title: repoFullName, htmlUrl: '' }]
    const signals = {
      projectId: 'p',
      repoFullName,
      reviewRequested,
      checksFailing: [],
      recentReviewEvents: [],
    }
    store.state.pullRequests.signalsByProjectId.p = signals as never
    await nextTick()
  }
  // An earlier version stored its marks by the number alone.
  const mark = { occurrence: '3', atMs: NOON }
  // Both marks are needed: `adoptNumberedMarks` looks for old keys in `firstSeen`, and `done` is
  // what hides the item.
  store.state.inbox = {
    ...store.state.inbox!,
    firstSeen: { 'pr:p#3:review': mark },
    done: { 'pr:p#3:review': mark },
  }
  // The item of `ann/shop` takes over the marks under its own key. Nothing is left under the
  // number, so the item of `acme/shop`, also number 3, starts without a mark.
  await ask('ann/shop')
  expect(listed()).toEqual([])
  await ask('acme/shop')
  expect(listed()).toEqual(['acme/shop'])
})

test('the pane beside the list shows its own changes', async () => {
  await tell('a', 'q')
  store.setInboxOpen(true)
  await nextTick()
  const node = () => inbox.inboxDetailPane.value?.node
  store.setPullRequestPaneTab(node()!.id, 'comments')
  expect(node()?.pullRequestTab).toBe('comments')
})

test('actions and ticks do not apply to a question that was replaced meanwhile', async () => {
  await tell('a', 'q1')
  await tell('b', 'q')
  store.setInboxOpen(true)
  await nextTick()
  inbox.setSelectedInboxKey('ai:a')
  inbox.toggleInboxChecked('ai:a')
  // Keeps the item with the occurrence of `q1`. The actions below still find the key `ai:a` in the
  // inbox, but they store that old occurrence, which doesn't match the item now asking `q2`.
  const before = shown('ai:a')
  await tell('a', 'q2')
  expect(inbox.inboxCheckedKeys.value.size).toBe(0)
  inbox.snoozeInbox(before, { untilChange: true })
  inbox.markInboxDone(before)
  expect(listed()).toEqual(['a', 'b'])
})

test('a snooze ends by the system clock, even after a sleep, and survives a restart', async () => {
  await tell('a', 'q')
  inbox.snoozeInbox(shown('ai:a'), { untilMs: NOON - 1 })
  expect(inbox.inboxSnoozedItems.value).toEqual([])
  inbox.snoozeInbox(shown('ai:a'), { untilMs: NOON + 3_600_000 })
  await nextTick()
  await vi.advanceTimersByTimeAsync(61_000)
  expect(store.inboxCounts.value.needsYou).toBe(0)
  store.flushUiState()

  // Imitates a restart: the newly loaded modules start without state, so the snooze has to come
  // from what was flushed to the backend.
  vi.resetModules()
  const threads = JSON.parse(
    JSON.stringify(Object.values(store.state.aiThreadSummaries)),
  ) as AiThreadSummary[]
  backend.answers.list_ai_thread_summaries = () => threads
  await open()
  await nextTick()
  expect(inbox.inboxSnoozedItems.value.map(({ key }) => key)).toEqual(['ai:a'])
  // Simulates a computer that has slept, so that its timers didn't run.
  vi.setSystemTime(NOON + 3_700_000)
  // Setting the clock fires no timer. By the clock, the snooze ended 100 s ago, yet a timer set
  // for its full length after the restart would still have 3,539 s to run. The limit of 60 s makes
  // `wake` run within this step.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(inbox.inboxVisibleItems.value.map(({ key }) => key)).toEqual(['ai:a'])
})

test('revealing an item resets filters that hide it', async () => {
  await tell('a', 'q')
  await tell('b', 'q')
  store.setInboxOpen(true)
  inbox.snoozeInbox(shown('ai:b'), { untilChange: true })
  inbox.inboxKindFilter.value = ['prMerged']
  await nextTick()
  expect(listed()).toEqual([])
  // Both settings hide `b`: the kind filter admits another kind, and the tab doesn't list snoozed
  // items. Revealing must get past both and select the item.
  inbox.revealInboxKey('ai:b')
  expect([inbox.inboxFilter.value, listed(), inbox.selectedInboxKey.value]).toEqual([
    'snoozed',
    ['b'],
    'ai:b',
  ])
})

test('a usage limit disappears when it ends, and its snooze survives hiding the source', async () => {
  const { useAiUsage } = await import('../ai-usage/ai-usage-area.ts')
  useAiUsage()
  store.state.availableAgents = [
    { id: 'claude-acp', name: 'Claude' },
  ] as unknown as typeof store.state.availableAgents
  const window = { id: 'w', label: 'Week', kind: 'plan', usedPercent: 100, resetsAtMs: NOON + 3_600_000 }
  const provider = {
    providerId: 'claude-acp',
    windows: [window],
    billing: 'plan',
    sourceState: { kind: 'ok' },
  }
  backend.emit('ai-usage:limits', { providers: [provider], refreshing: false } as never)
  await nextTick()
  const subtitles = () => inbox.inboxVisibleItems.value.map(({ subtitle }) => subtitle)
  expect(subtitles()).toEqual(['Week limit reached · resets in 1 h'])
  inbox.snoozeInbox(inbox.inboxVisibleItems.value, { untilMs: NOON + 600_000 })
  // The item is missing while the setting is off. Its snooze has to stay, or the item would come
  // back unsnoozed.
  store.state.settings.aiUsageInbox = false
  await nextTick()
  store.state.settings.aiUsageInbox = true
  await nextTick()
  expect(inbox.inboxSnoozedItems.value).toHaveLength(1)
  // After 11 minutes, the snooze of 10 minutes is over and 49 of the 60 minutes remain. The text
  // follows because `wake` runs at least once a minute while the limit lasts. Another 50 minutes
  // go past the reset.
  await vi.advanceTimersByTimeAsync(660_000)
  expect(subtitles()).toEqual(['Week limit reached · resets in 49 m'])
  await vi.advanceTimersByTimeAsync(3_000_000)
  expect(subtitles()).toEqual([])
})

test('threads opened one after another from the inbox share a pane', async () => {
  backend.setProjects([{ id: 'p', name: 'Shop', path: '/code/shop', scriptGroups: [] } as never])
  backend.answers.ensure_ai_session_view = backend.answers.get_ai_session_view = () => null
  await open()
  for (const id of ['a', 'b', 'c']) {
    await tell(id, 'q')
    store.setInboxOpen(true)
    await nextTick()
    inbox.setSelectedInboxKey(`ai:${id}`)
    await nextTick()
    inbox.openInboxItem()
    await nextTick()
    expect(store.inboxOpen.value).toBe(false)
  }
  const panes = store.state.tabs.flatMap(({ root }) => listLayoutPanes(root))
  // One pane for three threads: it shows the last and keeps the others as tabs.
  expect(panes.map(({ binding }) => binding)).toMatchObject([{ threadId: 'c', threadTabs: ['a', 'b', 'c'] }])
  // A tab behind the inbox may be closed automatically, for example after a merge. The inbox must stay open.
  const { tabId } = store.newWorkspace()
  store.setInboxOpen(true)
  await store.closeTab(tabId)
  expect(store.state.tabs.some(({ id }) => id === tabId)).toBe(false)
  expect(store.inboxOpen.value).toBe(true)
})
