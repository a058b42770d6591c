/*
 * Runs whole pages against a fake backend to check how the window's arrangement and unfinished
 * texts are saved and restored. A test changes the page's state directly, lets the fake clock run
 * past the save delay, and then looks at what the backend received or stored. To see what
 * survives, it opens a second page on the same backend. Replacing an entry in `backend.answers`
 * makes a command fail or reply differently, and must be done before the save that should meet it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppState } from '@/model/app/app-state.ts'
import { emptyTaskDraft } from '@/model/tasks/task-drafts.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { createWorkspaceDrafts } from '../workspace/drafts/workspace-drafts.ts'
import { FakeBackend } from './fake-adapter.ts'

// The saves are debounced, so the clock is faked before a page is opened and its timers are
// created.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
/**
 * Covers both the save delay of 150 ms and the longest wait of 1000 ms, so a pending save has been
 * sent afterwards.
 */
const settle = () => vi.advanceTimersByTimeAsync(1000)

test('the arrangement of the window is restored in the next page', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const page = await backend.openPage()
  await page.init()
  page.state.explorerPane = { collapsed: true, size: 31 }
  page.state.envSidePane = { collapsed: true, width: 300 }
  // The copy needs its own id, because tabs are told apart by id when they are saved.
  page.state.tabs.push({ ...page.state.tabs[0]!, id: 'second', name: 'Second', spaceProjectId: 'id:/shop' })
  page.state.activeTabId = 'second'
  page.state.projectSpaces.active = 'id:/shop'
  page.state.git.commitMessageDrafts['/shop'] = 'Fix the till'
  page.state.tasks.draftProjects.new = 'id:/shop'
  page.state.tasks.drafts.new = { ...emptyTaskDraft(), title: 'Count the till' }
  const drafts = createWorkspaceDrafts(page.state as AppState)
  const write = (field: string, value: unknown) =>
    drafts.set({ paneId: 'pane', path: ['task', 't', 'id:/shop', field], value, lifetime: {} })
  write('body', 'Half a comm')
  // Written next to the text to show that not every field of a draft is kept: this one must be
  // missing on the next page.
  write('writes-pending', true)
  const lineComment = { anchor: { path: 'till.ts', side: 'RIGHT', line: 3 }, body: 'Half a li' }
  const review = (field: string): DraftPath => ['pull-request', 'id:/shop', 7, 'review-input', field]
  for (const [field, value] of Object.entries({ composer: lineComment, replies: [[5, 'Half a rep']] }))
    drafts.set({ paneId: 'pane', path: review(field), value, lifetime: {} })
  // Only the first command may come back. The one that sets a variable and the one that begins
  // with a space must not be stored.
  for (const [paneId, value] of Object.entries({ one: 'git sta', two: 'TOKEN=x ./run', three: ' ls' }))
    drafts.set({ paneId, path: ['terminal-prompt', 'shop', paneId], value, lifetime: {} })
  page.markHintSeen('firstAgentEdit')
  page.offerRailViews(['ai'])
  page.pinRailView('ai')
  page.hideChecklist()
  await settle()
  // Taken after the last save of the first page, for the comparison at the end of the test.
  const saves = backend.countCalls('save_ui_state')

  // Shares nothing with the first page but the backend, so what it shows must have been stored
  // there.
  const { state } = await backend.openPage().then(async next => (await next.init(), next))
  expect(state).toMatchObject({
    explorerPane: { collapsed: true, size: 31 },
    envSidePane: { collapsed: true, width: 300 },
    activeTabId: 'second',
    projectSpaces: { active: 'id:/shop' },
    git: { commitMessageDrafts: { '/shop': 'Fix the till' } },
    tasks: { drafts: { new: { title: 'Count the till' } }, draftProjects: { new: 'id:/shop' } },
    onboarding: { checklistHidden: true, checklistDone: ['addProject'], hintsSeen: ['firstAgentEdit'] },
    explorer: { pinnedRailViews: ['ai'], pinnedRailActive: 'ai' },
  })
  expect(state.tabs.map(({ name }) => name)).toEqual(['Workspace', 'Second'])
  const restored = createWorkspaceDrafts(state as AppState)
  // The pane that had the draft is gone, so the next pane that opens the same task gets it.
  const read = (field: string) => restored.get('next', ['task', 't', 'id:/shop', field])?.value
  expect([read('body'), read('writes-pending')]).toEqual(['Half a comm', undefined])
  // These are read with the old pane's id, and the values must keep their structure, not just
  // their text.
  expect(restored.get('pane', review('composer'))?.value).toEqual(lineComment)
  expect(restored.get('pane', review('replies'))?.value).toEqual([[5, 'Half a rep']])
  const commands = ['one', 'two', 'three'].map(
    pane => restored.get(pane, ['terminal-prompt', 'shop', pane])?.value,
  )
  expect(commands).toEqual(['git sta', undefined, undefined])
  await settle()
  // Restoring notes the restored arrangement as already stored. Without that, merely opening a
  // page would send a save.
  expect(backend.countCalls('save_ui_state')).toBe(saves)
})

test('a page that failed to load saves nothing', async () => {
  const backend = new FakeBackend()
  backend.stored.workspace = { explorerPane: { size: 40 } }
  // The first load fails, so `init` ends with `ready` still false. Saving now would replace the
  // stored size of 40 with that of a page that never received it.
  backend.answers.get_app_state = () => {
    throw new Error('no')
  }
  const { init, state, flushUiState } = await backend.openPage()
  await init()
  state.explorerPane.size = 12
  // Tries the direct way, without the delay; `settle` then gives the debounced save its chance
  // too.
  flushUiState()
  await settle()
  expect(backend.countCalls('save_ui_state')).toBe(0)
})

test('only drafts that the backend has dropped are removed, unless they were edited since', async () => {
  const backend = new FakeBackend()
  const { init, state } = await backend.openPage()
  await init()
  const drafts = state.git.commitMessageDrafts
  // Builds a reply that names the drafts which the backend still has.
  const answer = (kept: object) => () => ({ workspace: { gitCommitMessageDrafts: kept } })

  backend.answers.save_ui_state = answer({})
  Object.assign(drafts, { a: 'one', b: 'two', c: 'three' })
  await settle()
  // All three were sent and the reply names none of them, yet an empty list must not remove
  // anything.
  expect(Object.keys(drafts)).toEqual(['a', 'b', 'c'])

  backend.answers.save_ui_state = answer({ a: 'one' })
  // The reply is held back, so that a draft can be edited while the save is under way.
  const release = backend.hold('save_ui_state')
  // A change apart from the drafts, just to start a save. After 200 ms the delay of 150 ms is
  // over, and the save has noted `c` as "three".
  state.explorer.scrollTop = 10
  await vi.advanceTimersByTimeAsync(200)
  drafts.c = 'three, and more'
  release()
  // Handles the reply without moving the clock, so the save that the edit of `c` causes isn't due
  // yet.
  await vi.advanceTimersByTimeAsync(0)
  // `b` is missing from the reply and unchanged, so it goes. `c` is missing too, but differs from
  // what was sent, so it stays.
  expect(drafts).toEqual({ a: 'one', c: 'three, and more' })
})

test('a failed save is reported, and repeated without another change', async () => {
  const backend = new FakeBackend()
  const { init, state } = await backend.openPage()
  const { listWordsAtRisk } = await import('./words-at-risk.ts')
  await init()
  // Kept so that the backend can be made to work again further down.
  const { save_ui_state } = backend.answers
  backend.answers.save_ui_state = () => {
    throw new Error('The disk is full.')
  }
  state.explorerPane.size = 33
  state.git.commitMessageDrafts.a = 'Count well'
  await settle()
  expect(state.error).toBe('The disk is full.')
  // The draft counts as at risk only while saving fails and the text isn't blank.
  expect(listWordsAtRisk()).toEqual(['Unsaved words in “Commit message”'])
  backend.answers.save_ui_state = save_ui_state!
  // Nothing is changed here, so only the scheduled retry can send the size of 33.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(backend.stored.workspace).toMatchObject({ explorerPane: { size: 33 } })
  expect(listWordsAtRisk()).toEqual([])
})

test('only changed tabs are sent, unless the backend asks for all', async () => {
  const backend = new FakeBackend()
  // Must be there before the first save: only with this capability do saves carry a stamp that
  // later ones can refer to.
  backend.capabilities.push('ui-state-changes-v1')
  const { init, state } = await backend.openPage()
  await init()
  // Lists the tabs of the latest save: an unchanged tab is sent as its bare id, a changed one as
  // an object, shown here by its name.
  const sentTabs = () => {
    const saves = backend.calls.filter(([command]) => command === 'save_ui_state')
    const { workspace } = saves.at(-1)![1] as { workspace: { tabs: (string | { name: string })[] } }
    return workspace.tabs.map(tab => (typeof tab === 'string' ? tab : tab.name))
  }
  const first = state.tabs[0]!
  state.tabs.push({ ...first, id: 'second', name: 'Second' })
  // This save has no stamped one before it, so it sends both tabs whole and becomes the base for
  // the next.
  await settle()
  state.tabs[1]!.name = 'Other'
  await settle()
  expect(sentTabs()).toEqual([first.id, 'Other'])

  // Refuses a save that builds on an earlier one. The page then repeats it without `since`, which
  // is accepted.
  backend.answers.save_ui_state = ({ since }: { since?: string }) => (since ? { needsAll: true } : null)
  state.tabs[1]!.name = 'Third'
  await settle()
  // The latest call is the repeated one, so the first tab is whole again although only the second
  // was renamed.
  expect(sentTabs()).toEqual(['Workspace', 'Third'])
})
