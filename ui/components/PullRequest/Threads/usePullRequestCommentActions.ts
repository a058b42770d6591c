/*
 * Edits, deletes and reacts to the comments of one pull request. Workspace drafts under the pull
 * request's identity hold which comment is being edited and its unsaved text. Saving, deleting and
 * reacting all pass through `act`, which refuses a second run of the same action and has failures
 * reported in a toast. After a save or a deletion, drafts are cleared only if the request
 * succeeded, so a failure loses no text.
 */
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { CommentTarget, ReactionContent, ReactionTarget } from '@shared/pull-requests/reactions.ts'
import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { clearWorkspaceDraftsForResource } from '@/store/workspace/drafts/shared-drafts.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import { commentDraftPath, providePullRequestDraftIdentity } from './draft-identity.ts'

export interface PullRequestCommentActions {
  editing: WritableComputedRef<CommentTarget | null>
  pending: ComputedRef<boolean>
  startEdit: (target: CommentTarget) => void
  cancelEdit: () => void
  isEditing: (target: CommentTarget) => boolean
  /** Saves an edited comment. Like the functions below, returns whether this succeeded, and shows failures in a toast. */
  saveEdit: (target: CommentTarget, body: string) => Promise<boolean>
  remove: (target: CommentTarget) => Promise<boolean>
  toggleReaction: (target: ReactionTarget, content: ReactionContent) => Promise<boolean>
}

/**
 * The kind is compared too, because two comments of different kinds may have the same id. If `a`
 * is null, nothing matches.
 */
const isSameComment = (a: CommentTarget | null, b: CommentTarget) => a?.kind === b.kind && a.id === b.id

export function usePullRequestCommentActions(source: {
  projectId: () => string | null
  pullId: () => PullRequestId | null
}): PullRequestCommentActions {
  const { projectId, pullId } = source
  const store = usePullRequests()
  const { guard, run } = createPullRequestActionFlow(useToastQueue())
  const identity = providePullRequestDraftIdentity(projectId, pullId)
  const edited = useWorkspaceDraft<CommentTarget | null>(
    () => [...identity(), 'editing'],
    () => null,
  )
  const { value: editing } = edited
  // The path is null while no comment is edited. Otherwise it contains the comment, so unsaved
  // text of one comment doesn't show up in another.
  const editedText = useWorkspaceDraft<string | null>(
    () => editing.value && [...commentDraftPath(identity(), editing.value), 'body'],
    () => null,
  )

  // `isWanted` is called inside the guard, so while its question is open, another call with the
  // same key returns false instead of asking again.
  async function act(
    key: string,
    name: string,
    work: (projectId: string, pullId: PullRequestId) => Promise<unknown>,
    isWanted: () => Promise<boolean> = () => Promise.resolve(true),
  ): Promise<boolean> {
    // Read once before any waiting, so the request still goes to this pull request if the pane
    // shows another one by then.
    const [project, pull] = [projectId(), pullId()]
    if (!project || pull === null) return false
    return await guard(key, project, pull, async () =>
      (await isWanted()) ? await run(name, project, pull, () => work(project, pull)) : false,
    )
  }
  const keyOf = (action: string, { kind, id }: ReactionTarget) => `${action}:${kind}:${id}`

  return {
    editing,
    pending: computed(() => {
      const [project, pull] = [projectId(), pullId()]
      // This is asked for the pull request as a whole, not for a single comment.
      return !!project && pull !== null && store.isPullRequestActionPending(project, pull)
    }),
    startEdit: target => (editing.value = { ...target }),
    cancelEdit() {
      // The text goes first, because the path of its draft is derived from `editing`, which the
      // next call resets.
      editedText.clear()
      edited.clear()
    },
    isEditing: target => isSameComment(editing.value, target),
    async saveEdit(target, body) {
      // If another comment is in the editor, `clearText` is null and the editor is left alone
      // after saving.
      const clearText = isSameComment(editing.value, target) ? editedText.captureClear() : null
      const clearEdit = edited.captureClear()
      const isSaved = await act(keyOf('comment-edit', target), 'comment edit', (project, pull) =>
        store.updatePullRequestComment(project, pull, target, body),
      )
      // If text was typed during the request, the editor stays open.
      if (isSaved && clearText?.()) clearEdit()
      return isSaved
    },
    async remove(target) {
      const isRemoved = await act(
        keyOf('comment-delete', target),
        'comment delete',
        (project, pull) => store.deletePullRequestComment(project, pull, target),
        async () =>
          (await askConfirmation({
            title: 'Delete comment',
            description: 'This cannot be undone.',
            confirmLabel: 'Delete',
            confirmColor: 'error',
          })) === true,
      )
      if (!isRemoved) return false
      clearWorkspaceDraftsForResource(commentDraftPath(identity(), target))
      // By now the person may be editing another comment, whose editor must stay open.
      if (isSameComment(editing.value, target)) edited.clear()
      return true
    },
    // The content is part of the key, so different reactions to a comment can be sent at once,
    // while a repeated click on the same one is ignored until the first request ends.
    toggleReaction: (target, content) =>
      act(`${keyOf('reaction', target)}:${content}`, 'reaction', (project, pull) =>
        store.togglePullRequestReaction(project, pull, target, content),
      ),
  }
}
