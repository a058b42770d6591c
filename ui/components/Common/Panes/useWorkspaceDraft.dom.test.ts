/*
 * Checks that text written through `useWorkspaceDraft` outlives the component and pane in which it
 * was typed. The tests mount a small view inside a pane scope, write through its handle, and then
 * close, move or replace panes by changing `state`. A second view, or the old handle, shows what
 * was kept. After such a change they wait for `nextTick`, so that Vue's queued reactions have run.
 */
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick } from 'vue'
import { beforeEach, expect, test } from 'vitest'
import { type PaneScope, providePaneScope } from './pane-scope.ts'
import { paneOverlayTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { followSent } from '@/store/app/sent-text.ts'
import { createWorkspaceTab, state } from '@/store/app/state.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { clearWorkspaceDraftsForResource, useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import { useWorkspaceDraft, type WorkspaceDraftHandle } from './useWorkspaceDraft.ts'

/**
 * One pane serves all tests, so its id, and the drafts stored under it, would carry over without
 * the reset below.
 */
const pane = createBoundLeaf()
beforeEach(async () => {
  // Without tabs for one tick, drafts bound to the earlier ones are dropped, as the end of the
  // first test shows.
  state.tabs = []
  await nextTick()
  state.tabs = [
    { ...createWorkspaceTab(), root: pane },
    { ...createWorkspaceTab(), root: createBoundLeaf() },
  ]
})

function open(
  paneId = pane.id,
  path: DraftPath = ['browser', 7],
): { draft: WorkspaceDraftHandle<string>; close: () => void } {
  let draft: WorkspaceDraftHandle<string>
  const View = defineComponent(() => {
    draft = useWorkspaceDraft(
      () => path,
      () => '',
    )
    return () => null
  })
  // The scope comes from a parent component, as what a Vue component provides reaches only its
  // descendants.
  const Pane = defineComponent(() => {
    providePaneScope({ paneId } as PaneScope)
    return () => h(View)
  })
  const view = mount(Pane)
  // `mount` runs both setups synchronously, so `draft` is assigned by now.
  return { draft: draft!, close: () => view.unmount() }
}

test('a draft is restored in a new view and after moving the pane, and deleted with its tab', async () => {
  const first = open()
  first.draft.value.value = 'Looks good'
  first.close()
  // Unmounting has disposed the scope, so the setter ignores this write and 'Looks good' has to
  // survive.
  first.draft.value.value = 'too late'
  const [from, to] = state.tabs as [(typeof state.tabs)[0], (typeof state.tabs)[0]]
  // Both roots change within the same tick, so queued reactions see a moved pane, not a closed
  // one. The old tab is removed only afterwards.
  from.root = null
  to.root = pane
  await nextTick()
  state.tabs = [to]
  await nextTick()
  const second = open()
  expect([second.draft.isRestored(), second.draft.value.value]).toEqual([true, 'Looks good'])

  // The draft of a closed pane is kept as long as its tab exists, as the pane can be restored.
  to.root = null
  await nextTick()
  expect(second.draft.value.value).toBe('Looks good')
  state.tabs = []
  await nextTick()
  expect([second.draft.isRestored(), second.draft.value.value]).toEqual([false, ''])
})

test('the draft of a task is restored in another pane with the same task', async () => {
  const [first, other] = [open(pane.id, ['task', 't', 'body']), open(pane.id, ['task', 'u', 'body'])]
  first.draft.value.value = 'Half a sentence'
  other.draft.value.value = 'Of another'
  await nextTick()
  // The captured reader stays bound to this pane and path, so it still works when `settle` is
  // called after the pane has closed.
  const settle = followSent(first.draft.captureRead())
  state.tabs[0]!.root = null
  await nextTick()
  // Nothing was written after sending, so no text is left.
  expect(settle(true)).toBe('')
  // `settle` only works out the remaining text and clears nothing, so the draft is still there.
  // This pane has another id: the match comes from 't' in the path, and 'Of another' under 'u'
  // must not appear.
  const next = open(state.tabs[1]!.root!.id, ['task', 't', 'body'])
  expect(next.draft.value.value).toBe('Half a sentence')
  next.draft.clear()
  expect(next.draft.isRestored()).toBe(false)
})

test('what closed panes showed of artifacts doesn’t push out an unsent text', async () => {
  open(pane.id, ['task', 'v', 'body']).draft.value.value = 'Half a sentence'
  await nextTick()
  state.tabs[0]!.root = null
  await nextTick()
  // Each round leaves one entry under a new pane id. The text is older than all 60, so it would be
  // the first to go if age alone decided.
  for (let count = 0; count < 60; count++) {
    const leaf = createBoundLeaf()
    state.tabs[0]!.root = leaf
    await nextTick()
    useSharedDrafts().set({
      paneId: leaf.id,
      path: ['artifact-inspector', 'a', leaf.id, 'open'],
      value: true,
      lifetime: {},
    })
    state.tabs[0]!.root = null
    await nextTick()
  }
  expect(open(state.tabs[1]!.root!.id, ['task', 'v', 'body']).draft.value.value).toBe('Half a sentence')
})

test('a half-written command is restored with its terminal', async () => {
  // The path ends with the pane id, so the paths of two panes differ even for the same terminal.
  const promptOf = (paneId: string): DraftPath => ['terminal-prompt', 'shop', 'shell', paneId]
  open(pane.id, promptOf(pane.id)).draft.value.value = 'git log | c'
  const { tabs } = state
  state.tabs = [tabs[1]!]
  await nextTick()
  const next = tabs[1]!.root!.id
  expect(open(next, promptOf(next)).draft.value.value).toBe('git log | c')
  // Only the third part differs here, 'other' instead of 'shell', and that is enough to find
  // nothing.
  expect(open(next, ['terminal-prompt', 'shop', 'other', next]).draft.isRestored()).toBe(false)
  // The first pane returns with its tab and must find the command too, although the other pane has
  // shown it meanwhile.
  state.tabs = tabs
  await nextTick()
  expect(open(pane.id, promptOf(pane.id)).draft.value.value).toBe('git log | c')
})

test('captured functions don’t overwrite text that was written meanwhile', () => {
  const { draft } = open()
  draft.value.value = 'sent'
  const clear = draft.captureClear()
  const set = draft.captureSet()
  // `captureClear` and `captureSet` compare the stored entry itself, which each write replaces.
  // `captureUpdate` compares only its `lifetime`, which a write carries over, so it still acts
  // after 'sent, and more'.
  const attach = draft.captureUpdate()
  draft.value.value = 'sent, and more'
  expect([clear(), set('other'), draft.value.value]).toEqual([false, false, 'sent, and more'])
  expect([attach(text => `${text} [file]`), draft.value.value]).toEqual([true, 'sent, and more [file]'])
  expect([draft.captureClear()(), draft.value.value]).toEqual([true, ''])
  // Clearing removed the entry, so this write starts a new `lifetime` and the older `attach`
  // refuses.
  draft.value.value = 'new'
  expect([attach(text => `${text} [file]`), draft.value.value]).toEqual([false, 'new'])
  // The start of the path is enough: this clears the draft at ['browser', 7].
  clearWorkspaceDraftsForResource(['browser'])
  expect(draft.value.value).toBe('')
})

test('an overlay continues the draft of its pane, and keeps it when it becomes a tab', async () => {
  // Each call makes a leaf with a new id, so a second overlay can find the text only through the
  // host pane.
  function cover() {
    const leaf = createBoundLeaf()
    const tab = { ...createWorkspaceTab(), id: paneOverlayTabId(leaf.id), root: leaf }
    const returnTo = { tabId: state.tabs[0]!.id, paneId: pane.id }
    state.paneOverlays = [{ tab, type: 'cover', hostPaneId: pane.id, returnTo, returnElement: null }]
    return { leaf, ...open(leaf.id) }
  }
  const first = cover()
  first.draft.value.value = 'Half a sen'
  const sent = first.draft.captureClear()
  first.close()
  state.paneOverlays = []
  await nextTick()

  const second = cover()
  expect(second.draft.value.value).toBe('Half a sen')
  // `beforeEach` resets only the tabs, so the overlays have to be emptied here. The leaf of the
  // second overlay then becomes the root of an ordinary tab.
  state.paneOverlays = []
  state.tabs = [{ ...createWorkspaceTab(), root: second.leaf }]
  await nextTick()
  expect(second.draft.value.value).toBe('Half a sen')
  // `sent` was captured in the first overlay, yet it still finds the entry unchanged and clears it
  // for the tab.
  expect([sent(), second.draft.isRestored()]).toEqual([true, false])
})

test('a discarded text can be restored, unless another one was written since', () => {
  const { draft } = open()
  draft.value.value = 'Looks good'
  const bringBack = useSharedDrafts().clearBy(() => draft.clear())
  expect(draft.value.value).toBe('')
  draft.value.value = 'No'
  // A refused call doesn't use up `bringBack`: once 'No' is cleared, the same function succeeds.
  expect([bringBack?.(), draft.value.value]).toEqual([false, 'No'])
  draft.clear()
  expect([bringBack?.(), draft.value.value]).toEqual([true, 'Looks good'])
})
