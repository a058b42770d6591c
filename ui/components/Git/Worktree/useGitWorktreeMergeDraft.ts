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

/** The input of a merge form, and whether its merge is running. Both outlast the form. */
export function useGitWorktreeMergeDraft(place: () => WorktreeMergePlace): {
  message: WorkspaceDraftHandle<string>
  /** The proposed message, to tell it from one that the person wrote. */
  proposal: WorkspaceDraftHandle<string>
  target: WorkspaceDraftHandle<string | null>
  keep: WorkspaceDraftHandle<boolean>
  generation: KeyedPendingGate
  merge: KeyedPendingGate
  /** Clears the message in all panes after the merge. Otherwise a later merge of this worktree would propose it. */
  clearMessages: () => void
} {
  const drafts = useSharedDrafts()
  const { state } = useVelmora()
  const field = (name: string) => () => {
    const { projectId, worktreePath, defaultTargetBranch } = place()
    return ['git-worktree-merge', projectId, worktreePath, defaultTargetBranch, name]
  }
  /** Shared by all forms that merge this worktree. */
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
    // Devices that may not delete folders keep the worktree by default.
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
