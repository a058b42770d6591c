import { computed, type ComputedRef, watch } from 'vue'
import { openPullRequestOfBranch, pullRequestOfBranch } from '@/model/pull-requests/pull-request-of-branch.ts'
import { attempt } from '@/store/app/attempt.ts'
import { openPullRequestCreate } from '@/store/pull-requests/open-create.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { WorktreeMergeTarget } from './worktree-merge-target.ts'

export interface WorktreePullRequest {
  branch: ComputedRef<string | null>
  number: ComputedRef<number | null>
  canOpen: ComputedRef<boolean>
  open: () => void
}

export function useWorktreePullRequest(
  target: () => WorktreeMergeTarget | null,
  /** Whether the worktree has unmerged work. If so, a merged pull request isn't offered, because the work needs a new one. */
  hasWork: () => boolean = () => true,
): WorktreePullRequest {
  const store = useVelmora()
  const worktree = computed(
    () => store.getGitLinkedWorktreeForPath(target()?.worktreePath ?? '')?.worktree ?? null,
  )
  const branch = computed(() => worktree.value?.branch ?? null)
  const number = computed(() => {
    const projectId = target()?.projectId
    if (!projectId || !worktree.value) return null
    const find = hasWork() ? openPullRequestOfBranch : pullRequestOfBranch
    return worktree.value.pullRequest ?? find(store.state, projectId, branch.value)?.number ?? null
  })
  const repos = computed(() => store.state.pullRequests.forgeRepoByProjectId)
  watch(
    () => store.state.ready && target()?.projectId,
    async projectId => {
      if (!projectId || repos.value[projectId] !== undefined) return
      const { usePullRequests } = await import('@/store/pull-requests/pull-requests-area.ts')
      await usePullRequests().resolveForgeRepo(projectId)
    },
    { immediate: true },
  )

  // Load the branch's pull request when the thread is opened, as it may have been created or merged elsewhere.
  watch(
    () => (repos.value[target()?.projectId ?? ''] ? branch.value : null),
    async shown => {
      const { projectId, worktreePath } = target() ?? {}
      if (!shown || !projectId || !worktreePath) return
      const { usePullRequests } = await import('@/store/pull-requests/pull-requests-area.ts')
      await usePullRequests().refreshBranchPrStatus(projectId, worktreePath, shown)
    },
    { immediate: true },
  )

  async function show({ projectId, worktreePath }: WorktreeMergeTarget): Promise<void> {
    if (number.value === null) return await openPullRequestCreate(projectId, worktreePath)
    const { openPullRequestPaneFromGitSurface } = await import('@/store/pull-requests/link-routing.ts')
    await openPullRequestPaneFromGitSurface(projectId, number.value, null)
  }
  return {
    branch,
    number,
    // An existing pull request can always be opened. Creating one needs an account on the service that hosts the repository.
    canOpen: computed(
      () => number.value !== null || (!!branch.value && !!repos.value[target()?.projectId ?? '']),
    ),
    open() {
      const known = target()
      if (known) void attempt(store.state, show(known))
    },
  }
}
