import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { reasonOf } from '@shared/errors.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef } from 'vue'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { isInProjectFolder } from '@/model/pull-requests/checkouts/find-worktree.ts'
import {
  buildAddressThreadsPrompt,
  buildPullRequestReviewPrompt,
  isOpenThread,
} from '@/model/pull-requests/ai-context-texts.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { recordError } from '@/store/app/app-log.ts'
import { attempt } from '@/store/app/attempt.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import { usePullRequestCheckoutSync } from '@/store/pull-requests/checkout-sync.ts'
import { ensurePullRequestEnv, findPullRequestEnvId } from '@/store/pull-requests/pull-request-envs.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import { createPullRequestActionFlow } from '../pull-request-action-flow.ts'
import { type PullRequestAiSource, usePullRequestAiContexts } from './usePullRequestAiContexts.ts'

type Place = NonNullable<ReturnType<PullRequestAiSource['place']>>

export interface PullRequestAiReview {
  canCapture: ComputedRef<boolean>
  canAddressComments: ComputedRef<boolean>
  checkedOut: ComputedRef<boolean>
  capturePullRequest: () => Promise<void>
  captureFile: (file: DiffFile) => Promise<void>
  captureThread: (thread: ReviewThread) => Promise<void>
  /** Opens a new thread. It first offers to check out the pull request, so that the agent can read the files. */
  reviewWithAi: (options?: { diffOnly?: boolean }) => Promise<void>
  addressReviewComments: () => Promise<void>
  /** The same actions for shortcuts. Each returns whether it was possible. */
  shortcuts: Record<'addToAiPrompt' | 'reviewWithAi' | 'addressReviewComments', () => boolean>
}

export function usePullRequestAiReview(
  source: PullRequestAiSource & {
    threadsLoaded: () => boolean
    ensureData: () => Promise<unknown>
  },
): PullRequestAiReview {
  const { ensureData, place, pullRequest, threads, threadsLoaded } = source
  const store = useVelmora()
  const routing = useContextRouting()
  const contexts = usePullRequestAiContexts(source)
  const flow = createPullRequestActionFlow(useToastQueue())
  const { readCheckouts } = usePullRequestCheckoutSync()

  const canCapture = computed(() => place() !== null && pullRequest() !== null)
  const canAddressComments = computed(
    () => canCapture.value && (!threadsLoaded() || threads().some(isOpenThread)),
  )
  function findFolder(): string | null {
    const at = place()
    return at && worktreePathOfEnvId(findPullRequestEnvId(at.projectId, at.pullId))
  }
  /** Returns the project's folder if it has the pull request's branch. Git allows no second checkout of it. */
  function findProjectCheckout(): string | null {
    const at = place()
    const isCheckedOut = at && isInProjectFolder(store.state, at.projectId, at.pullId)
    return (isCheckedOut && store.getProjectById(at.projectId)?.path) || null
  }
  async function checkOut(): Promise<string | null> {
    const at = place()
    if (!at) return null
    try {
      const envId = await ensurePullRequestEnv(at.projectId, at.pullId, { rethrow: true })
      const tab = store.activeTab.value
      // The new thread opens in this tab, so the tab must show the worktree of the pull request.
      if (tab && envId) store.setActiveEnv(tab.id, at.projectId, envId, { keepPanes: true })
      return worktreePathOfEnvId(envId)
    } catch (error) {
      // Git refuses if the project's folder has the branch already, maybe under another name. Use this folder then.
      const isTaken = reasonOf(error) === 'checkedOut'
      const known = isTaken && (await readCheckouts(at.projectId, at.pullId))
      const there = known && known.checkouts.find(({ kind }) => kind === 'project')
      if (!there) recordError(store.state, 'git', error)
      return there ? there.path : null
    }
  }

  async function route(build: () => PaneContext | null | Promise<PaneContext | null>): Promise<void> {
    await attempt(store.state, async () => {
      const context = await build()
      if (context) await routing.routeContext(context, { clearSourceSelection: false })
    })
  }
  async function openThread(
    cwd: string,
    label: string,
    given: readonly (PaneContext | null)[],
    promptText: string,
  ): Promise<void> {
    await routing.openAiPaneWith({ contexts: given.filter(context => context !== null), promptText }, () =>
      store.addAiPaneToActiveTab(store.getPreferredAiPaneAgent(), cwd, label),
    )
  }

  /** Loading the data may take long. If the person presses the button again meanwhile, nothing is opened twice. */
  async function openOnce(action: string, open: (at: Place) => Promise<void>): Promise<void> {
    const at = place()
    if (at) await flow.guard(action, at.projectId, at.pullId, () => attempt(store.state, () => open(at)))
  }
  async function reviewWithAi({ diffOnly = false } = {}): Promise<void> {
    await openOnce('reviewWithAi', async at => {
      if (!canCapture.value) return
      // Load the data while the person answers and the pull request is checked out.
      const loading = ensureData()
      loading.catch(() => {})
      let folder = findFolder() ?? findProjectCheckout()
      if (!folder && !diffOnly) {
        const answer = await askConfirmation({
          title: `Check out pull request #${at.number} first?`,
          description:
            'Checking out creates a Git worktree for this pull request so the agent can open the actual files. To review without one, use "Review the diff only with AI".',
          confirmLabel: 'Check out and review',
          cancelLabel: 'Cancel',
          confirmColor: 'primary',
        })
        if (answer !== true) return
        folder = await checkOut()
      }
      await loading
      await openThread(
        folder ?? at.cwd,
        `AI · PR #${at.number} review`,
        [contexts.buildSummaryContext(), await contexts.buildDiffContext()],
        buildPullRequestReviewPrompt(at.repoFullName, at.number, folder !== null),
      )
    })
  }
  async function addressReviewComments(): Promise<void> {
    await openOnce('addressReviewComments', async at => {
      await ensureData()
      if (!threads().some(isOpenThread)) {
        routing.setRoutingError(`${at.repoFullName}#${at.number} has no open review threads to address.`)
        return
      }
      const folder = findFolder() ?? findProjectCheckout() ?? (await checkOut())
      if (!folder) return
      const { contexts: given, left } = contexts.buildThreadContexts()
      const prompt = buildAddressThreadsPrompt(at, threads(), left)
      await openThread(folder, `AI · PR #${at.number} feedback`, given, prompt)
    })
  }
  async function capturePullRequest(): Promise<void> {
    await route(async () => {
      await ensureData()
      return contexts.buildSummaryContext()
    })
  }
  const when = (isAllowed: ComputedRef<boolean>, act: () => unknown) => () => {
    if (isAllowed.value) void act()
    return isAllowed.value
  }

  return {
    canCapture,
    canAddressComments,
    checkedOut: computed(() => findFolder() !== null),
    capturePullRequest,
    captureFile: file => route(() => contexts.buildFileContext(file)),
    captureThread: thread => route(() => contexts.buildThreadContext(thread)),
    reviewWithAi,
    addressReviewComments,
    shortcuts: {
      addToAiPrompt: when(canCapture, capturePullRequest),
      reviewWithAi: when(canCapture, reviewWithAi),
      addressReviewComments: when(canAddressComments, addressReviewComments),
    },
  }
}
