import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef } from 'vue'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { attempt } from '@/store/app/attempt.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import { type PullRequestAiSource, usePullRequestAiContexts } from './usePullRequestAiContexts.ts'

/** Brings a pull request to an agent. */
export interface PullRequestAiReview {
  canCapture: ComputedRef<boolean>
  capturePullRequest: () => Promise<void>
  captureFile: (file: DiffFile) => Promise<void>
  captureThread: (thread: ReviewThread) => Promise<void>
}

export function usePullRequestAiReview(
  source: PullRequestAiSource & { ensureData: () => Promise<unknown> },
): PullRequestAiReview {
  const { ensureData, place, pullRequest } = source
  const { state } = useVelmora()
  const routing = useContextRouting()
  const contexts = usePullRequestAiContexts(source)
  const canCapture = computed(() => place() !== null && pullRequest() !== null)

  async function route(build: () => PaneContext | null | Promise<PaneContext | null>): Promise<void> {
    await attempt(state, async () => {
      const context = await build()
      if (context) await routing.routeContext(context, { clearSourceSelection: false })
    })
  }
  return {
    canCapture,
    capturePullRequest: () =>
      route(async () => {
        await ensureData()
        return contexts.buildSummaryContext()
      }),
    captureFile: file => route(() => contexts.buildFileContext(file)),
    captureThread: thread => route(() => contexts.buildThreadContext(thread)),
  }
}
