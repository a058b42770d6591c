import { isOwnWorktree } from '@shared/project-envs.ts'
import { type KeyedPendingGate, useKeyedPendingGate } from '@/components/Git/useKeyedPendingGate.ts'
import { useWorkspaceDraft, type WorkspaceDraftHandle } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'

export interface WorktreeMergePlace {
  projectId: string
  worktreePath: string
  defaultTargetBranch: string | null
}

/** Input of the form for merging a worktree, and whether the merge is running. Both are kept when the form is closed. */
export function useGitWorktreeMergeDraft(place: () => WorktreeMergePlace): {
  message: WorkspaceDraftHandle<string>
  /** The last proposed message. A different text in the field was written by the person. */
  proposal: WorkspaceDraftHandle<string>
  target: WorkspaceDraftHandle<string | null>
  keep: WorkspaceDraftHandle<boolean>
  generation: KeyedPendingGate
  merge: KeyedPendingGate
  /** Clears the message in all panes after the merge. Otherwise a later merge of this worktree would propose it. */
  clearMessages: () => void
} {
  const drafts = useSharedDrafts()
  const { getGitLinkedWorktreeForPath, state } = useVelmora()
  const field = (name: string) => (): DraftPath => {
    const { projectId, worktreePath, defaultTargetBranch } = place()
    return ['git-worktree-merge', projectId, worktreePath, defaultTargetBranch, name]
  }
  /** Key of a draft that all forms for this worktree share. */
  const text = (name: string) => (): DraftPath => {
    const { projectId, worktreePath } = place()
    return ['git-worktree-merge', projectId, worktreePath, name]
  }
  const running = (name: string) => (): DraftPath => {
    const { projectId, worktreePath } = place()
    return ['git-worktree-merge', projectId, worktreePath, 'running', name]
  }
  return {
    message: useWorkspaceDraft(text('message'), () => '', { isOfSubject: true }),
    proposal: useWorkspaceDraft(text('proposal'), () => '', { isOfSubject: true }),
    target: useWorkspaceDraft<string | null>(field('target'), () => null),
    // By default, keep a worktree that the person has made, and keep any on a device that may not delete folders.
    keep: useWorkspaceDraft(
      text('keep'),
      () => {
        const { worktree } = getGitLinkedWorktreeForPath(place().worktreePath) ?? {}
        const isTheirs = worktree !== undefined && !isOwnWorktree(worktree)
        return isTheirs || !hasRemoteControlPermission(state.settings, 'allowDiskCleanup')
      },
      { isOfSubject: true },
    ),
    generation: useKeyedPendingGate(running('generate')),
    merge: useKeyedPendingGate(running('merge')),
    clearMessages: () => drafts.clear(text('message')()),
  }
}
