/*
 * Builds the shortcut actions of a review from callbacks and refs that the caller owns. The
 * actions on a single thread choose it through findActive, which also stores the choice in
 * activeThreadId, so the next shortcut still finds it after the focus has moved away. Verdicts,
 * discarding and opening the editor pass straight to the callbacks.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewThread, ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import type { Ref } from 'vue'
import type { PullRequestReviewVerbs } from '@/commands/shortcuts/pull-request-handles.ts'
import { canResolveThread } from '@/model/pull-requests/review/thread-actions.ts'

/** Shortcut actions for review threads. Each returns whether there was anything to do. */
export function createThreadKeyboardActions(source: {
  threads: () => readonly ReviewThread[]
  activeThreadId: Ref<ForgeItemId | null>
  focusedThreadId: () => ForgeItemId | null
  resolvingThreadIds: () => ReadonlySet<ForgeItemId>
  setThreadResolved: (threadId: ForgeItemId, nodeId: string, resolved: boolean) => unknown
  openReply: (thread: ReviewThread) => unknown
  sendThreadToAi: (thread: ReviewThread) => unknown
  showResolved: Ref<boolean>
  commentsOpen: Ref<boolean>
  diffShown: () => boolean
  submitVerdict: (event: ReviewVerdict) => boolean
  discardReview: () => boolean
  openActiveFileInEditor: () => boolean
}): PullRequestReviewVerbs {
  const { activeThreadId, commentsOpen, diffShown, showResolved, threads } = source

  /** Returns the thread that shortcuts act on: the focused one, or else the last one that was used. */
  function findActive(): ReviewThread | null {
    const find = (id: ForgeItemId | null) => threads().find(thread => thread.id === id)
    // An id whose thread is gone finds nothing, and the next one gets its turn: if 5 is focused
    // but no longer listed and 3 was used last, thread 3 is returned.
    const found = find(source.focusedThreadId()) ?? find(activeThreadId.value)
    // If nothing is found, the old id stays and can match again when its thread returns to the
    // list.
    if (found) activeThreadId.value = found.id
    return found ?? null
  }
  // Reports only that a thread was found. The result of act is ignored, so a later failure doesn't
  // change the true.
  const onActive = (act: (thread: ReviewThread) => unknown) => () => {
    const thread = findActive()
    if (thread) act(thread)
    return thread !== null
  }
  const submit = (event: ReviewVerdict) => () => source.submitVerdict(event)

  return {
    toggleActiveThreadResolved() {
      const thread = findActive()
      // setThreadResolved needs the node id, so a thread without one is refused. The same goes for
      // a thread listed as being resolved, so a repeated key press doesn't start a second change.
      if (!thread?.nodeId || !canResolveThread(thread) || source.resolvingThreadIds().has(thread.id))
        return false
      void source.setThreadResolved(thread.id, thread.nodeId, !thread.isResolved)
      return true
    },
    replyToActiveThread: onActive(source.openReply),
    sendActiveThreadToAi: onActive(source.sendThreadToAi),
    toggleResolvedThreads() {
      // Without a resolved thread, the switch would change nothing visible, so the shortcut counts
      // as unused.
      if (!diffShown() || !threads().some(({ isResolved }) => isResolved)) return false
      showResolved.value = !showResolved.value
      return true
    },
    openCommentsList() {
      if (!diffShown() || commentsOpen.value) return false
      // The assignment evaluates to true, which is also the result.
      return (commentsOpen.value = true)
    },
    submitComment: submit('comment'),
    approve: submit('approve'),
    requestChanges: submit('requestChanges'),
    discardReview: source.discardReview,
    openActiveFileInEditor: source.openActiveFileInEditor,
  }
}
