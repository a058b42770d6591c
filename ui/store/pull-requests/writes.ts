/*
 * Sends the user's changes of a pull request to the backend and brings the cache up to date with
 * the replies. Most of them go through `change`, which marks the pull request as busy, keeps the
 * returned detail and reloads the actions. Labels, assignees, reviewers and reactions are also
 * shown before the backend has answered, and undone if it refuses. The review operations near the
 * end only send: they leave the cache alone and pass errors to the caller.
 */
import {
  type PullRequestId,
  type PullRequestName,
  readPullRequestId,
} from '@shared/pull-requests/pull-request-id.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { pullRequestKey } from '@/model/app/keys.ts'
import {
  applyPullRequestLabels,
  applyReactionSummary,
  patchPullRequestDetail,
  toggleReactionOptimistically,
} from '@/model/pull-requests/cache-updates.ts'
import {
  findNewestPullRequestSummary,
  isPullRequestUpdatedSinceViewed,
  pullRequestViewedAt,
} from '@/model/pull-requests/summaries.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { whileLoading } from '../app/while-loading.ts'
import type { PullRequestActionReads } from './actions.ts'
import type {
  PullRequestReadOperations,
  PullRequestReviewReadOperations,
  PullRequestWriteOperations,
} from './pull-request-operations.ts'
import type { PullRequestStoreContext } from './store-context.ts'

interface OfPullRequest extends PullRequestName {
  cwd: string
}
/** The names of those commands that return the changed pull request. */
type DetailCommand = {
  /**
   * Commands that return something else become `never`, and indexing the map with `CommandName`
   * drops these from the union. So `write` accepts only commands whose reply can be kept as a
   * detail.
   */
  [N in CommandName]: CommandResult<N> extends PullRequestDetail
    ? CommandPayload<N> extends OfPullRequest
      ? N
      : never
    : never
}[CommandName]
type Extra<N extends CommandName> = Omit<CommandPayload<N> & object, keyof OfPullRequest>

export function createPullRequestWrites(
  { state, keepDetail, requirePath }: PullRequestStoreContext,
  store: Pick<PullRequestActionReads, 'reloadPullRequestActions'> &
    Pick<
      PullRequestReadOperations,
      'loadPullRequest' | 'loadPullRequestTimeline' | 'markPullRequestsViewed'
    > &
    Pick<PullRequestReviewReadOperations, 'loadPullRequestReviewThreads'>,
): Omit<PullRequestWriteOperations, 'setPullRequestFileViewed'> {
  const { metadataOptionsByProjectId, pendingActionKeys } = state.pullRequests

  const nameOf = (projectId: string, pullId: PullRequestId): OfPullRequest => ({
    cwd: requirePath(projectId),
    ...readPullRequestId(pullId),
  })
  // Runs one change from start to end. `detailOf` takes the detail out of the reply, or gives null
  // if there is none. `ownComments` is the number of comments that the change itself adds. If
  // `send` fails, the error reaches the caller, and neither the cached detail nor the viewed time
  // is touched here.
  async function change<T>(
    projectId: string,
    pullId: PullRequestId,
    send: (of: OfPullRequest) => Promise<T>,
    detailOf: (reply: T) => PullRequestDetail | null,
    ownComments = 0,
  ): Promise<T> {
    const of = nameOf(projectId, pullId)
    const key = pullRequestKey(projectId, pullId)
    // Must be read before the request is sent, because `keepDetail` may replace the summary that
    // the reply is compared with.
    const before = findNewestPullRequestSummary(state, projectId, pullId)
    const isSeen =
      before !== null &&
      !!pullRequestViewedAt(state, key) &&
      !isPullRequestUpdatedSinceViewed(state, key, before)
    return whileLoading(pendingActionKeys, key, async () => {
      const reply = await send(of)
      const detail = detailOf(reply)
      if (detail) {
        keepDetail(key, detail)
        const { commentsCount, updatedAt } = detail.summary
        // Shows whether somebody else commented meanwhile. With 4 comments before and 5 after the
        // user's own comment, the difference of 1 is within `ownComments`, so the pull request is
        // marked as viewed. With 6 it is 2, and the mark is left out so that the other comment is
        // noticed.
        const comments = (commentsCount ?? 0) - (before?.commentsCount ?? 0)
        // The pull request was up to date for the user, so it stays so after the user's own change, even if its pane was closed
        // meanwhile.
        if (isSeen && comments <= ownComments)
          store.markPullRequestsViewed([{ projectId, pullId, updatedAt }])
      }
      // Also runs if the reply had no detail. It is awaited inside `whileLoading`, so the change
      // isn't finished before the actions are reloaded.
      await store.reloadPullRequestActions(projectId, pullId)
      return reply
    })
  }
  const write = <N extends DetailCommand>(
    command: N,
    projectId: string,
    pullId: PullRequestId,
    extra: Extra<N>,
  ) =>
    change<PullRequestDetail>(
      projectId,
      pullId,
      of => invokeBackend(command, { ...of, ...extra } as never) as Promise<PullRequestDetail>,
      detail => detail,
    )
  const plain = (command: Parameters<typeof write>[0]) => (projectId: string, pullId: PullRequestId) =>
    write(command, projectId, pullId, {})

  /** Changes labels, assignees or reviewers. The change is shown immediately, and reverted if the forge refuses it. */
  async function writeMetadata(
    projectId: string,
    pullId: PullRequestId,
    update: (detail: PullRequestDetail) => PullRequestDetail,
    send: () => Promise<PullRequestDetail>,
  ): Promise<PullRequestDetail> {
    // The result is unused: a project without a path fails here, before the change is shown.
    // Otherwise `send` would fail later, and the change would appear and vanish.
    requirePath(projectId)
    const undo = patchPullRequestDetail(state, projectId, pullId, update)
    try {
      // The `await` is needed: without it a refusal would leave the function as a rejected promise
      // and skip the `catch`.
      return await send()
    } catch (error) {
      undo()
      // If two changes are refused, undoing the second one would bring back the first. Loading the pull request again corrects
      // that.
      void store.loadPullRequest(projectId, pullId)
      throw error
    }
  }

  return {
    // The reply of a merge wraps the detail. If `pullRequest` is null, the cached detail stays as
    // it is and just the actions are reloaded.
    mergePullRequest: (projectId, pullId, request) =>
      change(
        projectId,
        pullId,
        of => invokeBackend('merge_pull_request', { ...of, request }),
        reply => reply.pullRequest,
      ),
    enablePullRequestAutoMerge: (projectId, pullId, request) =>
      write('enable_pull_request_auto_merge', projectId, pullId, { request }),
    disablePullRequestAutoMerge: plain('disable_pull_request_auto_merge'),
    markPullRequestReady: plain('set_pull_request_ready'),
    convertPullRequestToDraft: plain('convert_pull_request_to_draft'),
    closePullRequest: plain('close_pull_request'),
    reopenPullRequest: plain('reopen_pull_request'),
    updatePullRequest: (projectId, pullId, edit) => write('update_pull_request', projectId, pullId, { edit }),
    setPullRequestLabels: (projectId, pullId, labels) =>
      writeMetadata(
        projectId,
        pullId,
        detail => ({
          ...detail,
          summary: applyPullRequestLabels(detail.summary, labels, metadataOptionsByProjectId[projectId]),
        }),
        () => write('set_pull_request_labels', projectId, pullId, { labels }),
      ),
    setPullRequestAssignees: (projectId, pullId, assignees) =>
      writeMetadata(
        projectId,
        pullId,
        detail => ({ ...detail, assignees: [...assignees] }),
        () => write('set_pull_request_assignees', projectId, pullId, { assignees }),
      ),
    setPullRequestReviewers: (projectId, pullId, reviewers) =>
      writeMetadata(
        projectId,
        pullId,
        detail => ({ ...detail, requestedReviewers: [...reviewers] }),
        () => write('set_pull_request_reviewers', projectId, pullId, { reviewers }),
      ),
    // Passes 1 as `ownComments`, because the user's comment raises the count by one. Going through
    // `write` would leave it at 0, and the user's own comment would keep the pull request from
    // being marked as viewed.
    commentOnPullRequest: (projectId, pullId, body) =>
      change<PullRequestDetail>(
        projectId,
        pullId,
        of => invokeBackend('comment_on_pull_request', { ...of, body }),
        detail => detail,
        1,
      ),
    updatePullRequestComment: (projectId, pullId, target, body) =>
      write('update_pull_request_comment', projectId, pullId, { target, body }),
    // A deletion lowers the count, say from 5 to 4. The difference of -1 is below the allowed 0,
    // so a pull request that was viewed stays viewed.
    deletePullRequestComment: (projectId, pullId, target) =>
      write('delete_pull_request_comment', projectId, pullId, { target }),

    // Doesn't use `change`, because the reply is a reaction summary and not a detail. `added` only
    // steers what is shown at once; the backend isn't told the direction.
    async togglePullRequestReaction(projectId, pullId, target, content, { added = true } = {}) {
      const of = nameOf(projectId, pullId)
      const undo = toggleReactionOptimistically(state, projectId, pullId, target, content, added)
      return whileLoading(pendingActionKeys, pullRequestKey(projectId, pullId), async () => {
        try {
          const reply = await invokeBackend('toggle_pull_request_reaction', { ...of, target, content })
          applyReactionSummary(state, projectId, pullId, reply)
          return reply
        } catch (error) {
          undo()
          // The part that holds the target is read again after the undo: review comments belong to
          // the review threads, other targets to the timeline.
          if (target.kind === 'reviewComment') void store.loadPullRequestReviewThreads(projectId, pullId)
          else void store.loadPullRequestTimeline(projectId, pullId)
          throw error
        }
      })
    },

    async submitPullRequestReview(projectId, pullId, submission) {
      await invokeBackend('submit_pull_request_review', { ...nameOf(projectId, pullId), submission })
    },
    async createPullRequestReviewComment(projectId, pullId, commitId, comment) {
      const of = nameOf(projectId, pullId)
      await invokeBackend('create_pull_request_review_comment', { ...of, commitId, comment })
    },
    async replyToPullRequestReviewThread(projectId, pullId, inReplyTo, body) {
      const of = nameOf(projectId, pullId)
      await invokeBackend('reply_to_pull_request_review_thread', { ...of, inReplyTo, body })
    },
    async setPullRequestReviewThreadResolved(projectId, pullId, threadNodeId, resolved) {
      const of = nameOf(projectId, pullId)
      await invokeBackend('set_pull_request_review_thread_resolved', { ...of, threadNodeId, resolved })
    },
  }
}
