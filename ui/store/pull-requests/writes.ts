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

interface OfPullRequest {
  cwd: string
  number: number
}
/** The names of those commands that return the changed pull request. */
type DetailCommand = {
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

  async function change<T>(
    projectId: string,
    number: number,
    send: (of: OfPullRequest) => Promise<T>,
    detailOf: (reply: T) => PullRequestDetail | null,
    ownComments = 0,
  ): Promise<T> {
    const cwd = requirePath(projectId)
    const key = pullRequestKey(projectId, number)
    const before = findNewestPullRequestSummary(state, projectId, number)
    const isSeen =
      before !== null &&
      !!state.explorer.pullRequestLastViewedAt?.[key] &&
      !isPullRequestUpdatedSinceViewed(state, key, before)
    return whileLoading(pendingActionKeys, key, async () => {
      const reply = await send({ cwd, number })
      const detail = detailOf(reply)
      if (detail) {
        keepDetail(key, detail)
        const { commentsCount, updatedAt } = detail.summary
        const comments = (commentsCount ?? 0) - (before?.commentsCount ?? 0)
        // The pull request was up to date for the user, so it stays so after the user's own change, even if its pane was closed
        // meanwhile.
        if (isSeen && comments <= ownComments)
          store.markPullRequestsViewed([{ projectId, number, updatedAt }])
      }
      await store.reloadPullRequestActions(projectId, number)
      return reply
    })
  }
  const write = <N extends DetailCommand>(command: N, projectId: string, number: number, extra: Extra<N>) =>
    change<PullRequestDetail>(
      projectId,
      number,
      of => invokeBackend(command, { ...of, ...extra } as never) as Promise<PullRequestDetail>,
      detail => detail,
    )
  const plain = (command: Parameters<typeof write>[0]) => (projectId: string, number: number) =>
    write(command, projectId, number, {})

  /** Changes labels, assignees or reviewers. The change is shown immediately, and reverted if the forge refuses it. */
  async function writeMetadata(
    projectId: string,
    number: number,
    update: (detail: PullRequestDetail) => PullRequestDetail,
    send: () => Promise<PullRequestDetail>,
  ): Promise<PullRequestDetail> {
    requirePath(projectId)
    const undo = patchPullRequestDetail(state, projectId, number, update)
    try {
      return await send()
    } catch (error) {
      undo()
      // If two changes are refused, undoing the second one would bring back the first. Loading the pull request again corrects
      // that.
      void store.loadPullRequest(projectId, number)
      throw error
    }
  }

  return {
    mergePullRequest: (projectId, number, request) =>
      change(
        projectId,
        number,
        of => invokeBackend('merge_pull_request', { ...of, request }),
        reply => reply.pullRequest,
      ),
    enablePullRequestAutoMerge: (projectId, number, request) =>
      write('enable_pull_request_auto_merge', projectId, number, { request }),
    disablePullRequestAutoMerge: plain('disable_pull_request_auto_merge'),
    markPullRequestReady: plain('set_pull_request_ready'),
    convertPullRequestToDraft: plain('convert_pull_request_to_draft'),
    closePullRequest: plain('close_pull_request'),
    reopenPullRequest: plain('reopen_pull_request'),
    updatePullRequest: (projectId, number, edit) => write('update_pull_request', projectId, number, { edit }),
    setPullRequestLabels: (projectId, number, labels) =>
      writeMetadata(
        projectId,
        number,
        detail => ({
          ...detail,
          summary: applyPullRequestLabels(detail.summary, labels, metadataOptionsByProjectId[projectId]),
        }),
        () => write('set_pull_request_labels', projectId, number, { labels }),
      ),
    setPullRequestAssignees: (projectId, number, assignees) =>
      writeMetadata(
        projectId,
        number,
        detail => ({ ...detail, assignees: [...assignees] }),
        () => write('set_pull_request_assignees', projectId, number, { assignees }),
      ),
    setPullRequestReviewers: (projectId, number, reviewers) =>
      writeMetadata(
        projectId,
        number,
        detail => ({ ...detail, requestedReviewers: [...reviewers] }),
        () => write('set_pull_request_reviewers', projectId, number, { reviewers }),
      ),
    commentOnPullRequest: (projectId, number, body) =>
      change<PullRequestDetail>(
        projectId,
        number,
        of => invokeBackend('comment_on_pull_request', { ...of, body }),
        detail => detail,
        1,
      ),
    updatePullRequestComment: (projectId, number, target, body) =>
      write('update_pull_request_comment', projectId, number, { target, body }),
    deletePullRequestComment: (projectId, number, target) =>
      write('delete_pull_request_comment', projectId, number, { target }),

    async togglePullRequestReaction(projectId, number, target, content, { added = true } = {}) {
      const cwd = requirePath(projectId)
      const undo = toggleReactionOptimistically(state, projectId, number, target, content, added)
      return whileLoading(pendingActionKeys, pullRequestKey(projectId, number), async () => {
        try {
          const payload = { cwd, number, target, content }
          const reply = await invokeBackend('toggle_pull_request_reaction', payload)
          applyReactionSummary(state, projectId, number, reply)
          return reply
        } catch (error) {
          undo()
          if (target.kind === 'reviewComment') void store.loadPullRequestReviewThreads(projectId, number)
          else void store.loadPullRequestTimeline(projectId, number)
          throw error
        }
      })
    },

    async submitPullRequestReview(projectId, number, submission) {
      await invokeBackend('submit_pull_request_review', { cwd: requirePath(projectId), number, submission })
    },
    async createPullRequestReviewComment(projectId, number, commitId, comment) {
      const cwd = requirePath(projectId)
      await invokeBackend('create_pull_request_review_comment', { cwd, number, commitId, comment })
    },
    async replyToPullRequestReviewThread(projectId, number, inReplyTo, body) {
      const cwd = requirePath(projectId)
      await invokeBackend('reply_to_pull_request_review_thread', { cwd, number, inReplyTo, body })
    },
    async setPullRequestReviewThreadResolved(projectId, number, threadNodeId, resolved) {
      const cwd = requirePath(projectId)
      await invokeBackend('set_pull_request_review_thread_resolved', { cwd, number, threadNodeId, resolved })
    },
  }
}
