import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { type PaneScope, providePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { createWorkspaceTab, state } from '@/store/app/state.ts'
import { useGitWorktreeMergeDraft } from './useGitWorktreeMergeDraft.ts'

vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => ({ state }) }))
let mayDelete = true
vi.mock('@/store/mobile/remote-permissions.ts', () => ({ hasRemoteControlPermission: () => mayDelete }))

function open(paneId: string, defaultTargetBranch: string | null) {
  let draft: ReturnType<typeof useGitWorktreeMergeDraft>
  const place = { projectId: 'shop', worktreePath: '/shop-discounts', defaultTargetBranch }
  const Form = defineComponent(() => {
    draft = useGitWorktreeMergeDraft(() => place)
    return () => null
  })
  const Pane = defineComponent(() => {
    providePaneScope({ paneId } as PaneScope)
    return () => h(Form)
  })
  mount(Pane)
  return draft!.keep.value
}

test('“keep” applies to a worktree in every pane, until it is unchecked', async () => {
  const [first, second] = [createBoundLeaf(), createBoundLeaf()]
  state.tabs = [first, second].map(root => ({ ...createWorkspaceTab(), root }))
  open(first.id, 'main').value = true
  // The other pane belongs to the worktree's thread. It stays open when the worktree's own pane is closed.
  const keep = open(second.id, null)
  expect(keep.value).toBe(true)
  state.tabs = state.tabs.slice(1)
  await nextTick()
  expect(keep.value).toBe(true)
  mayDelete = false
  keep.value = false
  state.tabs = []
  await nextTick()
  expect(open(first.id, 'main').value).toBe(false)
})
