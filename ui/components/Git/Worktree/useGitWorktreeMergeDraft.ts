import { type KeyedPendingGate, useKeyedPendingGate } from '@/components/Git/useKeyedPendingGate.ts'
import { useWorkspaceDraft, type WorkspaceDraftHandle } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

export interface WorktreeMergePlace {
  projectId: string
  worktreePath: string
  defaultTargetBranch: string | null
}

/** What a person chose for the merge of a worktree. It outlasts the form, as does the merge itself. */
export function useGitWorktreeMergeDraft(place: () => WorktreeMergePlace): {
  message: WorkspaceDraftHandle<string>
  /** What stood there before they wrote anything. */
  proposal: WorkspaceDraftHandle<string>
  target: WorkspaceDraftHandle<string | null>
  keep: WorkspaceDraftHandle<boolean>
  generation: KeyedPendingGate
  merge: KeyedPendingGate
  /** Once it is merged, a message written in another pane would be for something else. */
  clearMessages: () => void
} {
  const drafts = useSharedDrafts()
  const { state } = useVelmora()
  const field = (name: string) => () => {
    const { projectId, worktreePath, defaultTargetBranch } = place()
    return ['git-worktree-merge', projectId, worktreePath, defaultTargetBranch, name]
  }
  /** The same one from wherever the merge is opened. */
  const text = (name: string) => () => {
    const { projectId, worktreePath } = place()
    return ['git-worktree-merge', projectId, worktreePath, name]
  }
  const running = (name: string) => () => {
    const { projectId, worktreePath } = place()
    return ['git-worktree-merge', projectId, worktreePath, 'running', name]
  }
  return {
    message: useWorkspaceDraft(text('message'), () => '', { isOfSubject: true }),
    proposal: useWorkspaceDraft(text('proposal'), () => '', { isOfSubject: true }),
    target: useWorkspaceDraft<string | null>(field('target'), () => null),
    // From a device that may delete no folders it goes only where the person says so.
    keep: useWorkspaceDraft(
      text('keep'),
      () => !hasRemoteControlPermission(state.settings, 'allowDiskCleanup'),
      { isOfSubject: true },
    ),
    generation: useKeyedPendingGate(running('generate')),
    merge: useKeyedPendingGate(running('merge')),
    clearMessages: () => drafts.clear(text('message')()),
  }
}
