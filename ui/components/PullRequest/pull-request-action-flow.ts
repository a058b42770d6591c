import type { useToastQueue } from '@/platform/backend-bridge.ts'
import { formatRefusalMessage } from '@/store/app/confirmation.ts'

const ICON = 'i-lucide-git-pull-request'
/** What is being done, in the whole page. */
const running = new Set<string>()

export interface PullRequestActionFlow {
  /** Does a thing of one pull request once at a time; false when it is being done already. */
  guard: (action: string, projectId: string, number: number, task: () => Promise<boolean>) => Promise<boolean>
  /** Says why nothing was done. */
  refuse: (title: string) => false
  /** Tells a failure. */
  run: (action: string, task: () => Promise<unknown>) => Promise<boolean>
}

export function createPullRequestActionFlow(toasts: ReturnType<typeof useToastQueue>): PullRequestActionFlow {
  return {
    async guard(action, projectId, number, task) {
      const key = `${action}:${projectId}#${number}`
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
    async run(action, task) {
      try {
        await task()
        return true
      } catch (error) {
        toasts.add({ title: formatRefusalMessage(error, action), icon: ICON, color: 'error' })
        return false
      }
    },
  }
}
