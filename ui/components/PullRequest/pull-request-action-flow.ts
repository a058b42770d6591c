import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { forgeRequestErrorText, isForgeAnswerLost } from '@/model/pull-requests/formatters.ts'
import { shortPullRequestReference } from '@/model/pull-requests/references.ts'
import type { useToastQueue } from '@/platform/backend-bridge.ts'
import { formatRefusalMessage } from '@/store/app/confirmation.ts'

const ICON = 'i-lucide-git-pull-request'
const FAILED: Record<string, string> = {
  merge: 'Could not merge',
  autoMerge: 'Could not enable auto-merge',
  disableAutoMerge: 'Could not disable auto-merge',
  ready: 'Could not mark as ready for review',
  convertToDraft: 'Could not convert to a draft',
  close: 'Could not close',
  reopen: 'Could not reopen',
  edit: 'Could not save the changes',
  labels: 'Could not change the labels',
  assignees: 'Could not change the assignees',
  reviewers: 'Could not change the reviewers',
  comment: 'Could not post the comment',
  'comment edit': 'Could not save the comment',
  'comment delete': 'Could not delete the comment',
  reaction: 'Could not send the reaction',
  review: 'Could not send the review',
  'line comment': 'Could not post the comment',
  reply: 'Could not post the reply',
  conversation: 'Could not change the conversation',
  deleteEnvironment: 'Could not delete the worktree',
}
const running = new Set<string>()
const keyOf = (action: string, projectId: string, pullId: PullRequestId) => `${action}:${projectId}#${pullId}`

export interface PullRequestActionFlow {
  /** Runs an action of a pull request. If it is already running, returns false instead. */
  guard: (
    action: string,
    projectId: string,
    pullId: PullRequestId,
    task: () => Promise<boolean>,
  ) => Promise<boolean>
  refuse: (title: string) => false
  /**
   * Runs a request. A toast reports a failure and stays until it is closed, because the person may do something else by then.
   * `tellThere` may show the error in its own place instead, and returns whether it did.
   */
  run: (
    action: string,
    projectId: string,
    pullId: PullRequestId,
    task: () => Promise<unknown>,
    tellThere?: (error: unknown) => boolean,
  ) => Promise<boolean>
}

export function createPullRequestActionFlow(toasts: ReturnType<typeof useToastQueue>): PullRequestActionFlow {
  return {
    async guard(action, projectId, pullId, task) {
      const key = keyOf(action, projectId, pullId)
      if (running.has(key)) return false
      running.add(key)
      try {
        return await task()
      } finally {
        running.delete(key)
      }
    },
    refuse(title) {
      toasts.add({ title, icon: ICON, color: 'warning' })
      return false
    },
    async run(action, projectId, pullId, task, tellThere) {
      const id = keyOf(action, projectId, pullId)
      toasts.remove(id)
      try {
        await task()
        return true
      } catch (error) {
        if (tellThere?.(error)) return false
        const isLost = isForgeAnswerLost(error)
        const reason = isLost ? forgeRequestErrorText(error, '') : formatRefusalMessage(error, action)
        const title = isLost ? 'No answer came' : FAILED[action]
        // Name the pull request in the toast, because another one may be visible by then.
        const reference = shortPullRequestReference(pullId)
        toasts.add({
          id,
          duration: 0,
          ...(title ? { title, description: `${reference}: ${reason}` } : { title: reason }),
          icon: ICON,
          color: 'error',
        })
        return false
      }
    },
  }
}
