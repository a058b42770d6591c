import type { GitCommitSplitPlan, GitCommitSplitSnapshot } from '@shared/contract/commit-split.ts'
import type { CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { type Failure, toErrorMessage, toFailure } from '@shared/errors.ts'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { commitSplitViewState } from '@/model/git/commit-split.ts'
import { classifyTurnFailure } from '@/model/ai/transcript/turn-failure.ts'
import {
  getActivePlatformAdapter,
  hasBackend,
  invokeBackend,
  subscribeBackendEvent,
} from '@/platform/backend-bridge.ts'
import { createSupersedingReader } from '@/store/app/superseding-reader.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const FAILURE_TEXTS = {
  deniedToolsDetail: 'It kept calling tools a split run denies. Try another provider or model.',
  outOfTurnsDetail:
    "It stopped before finishing the plan. Retry, or raise this script's effort in AI settings.",
  genericTitle: 'The plan was not finished',
}
type Read = 'get_git_commit_split_plan' | 'get_git_commit_split_snapshot' | 'get_git_commit_split_staleness'

/** Reads data of the commit split. Returns undefined after a failure, so that the view keeps its earlier data. */
async function readCommitSplit<N extends Read>(
  command: N,
  payload: CommandPayload<N>,
): Promise<CommandResult<N> | undefined> {
  if (!hasBackend()) return undefined
  try {
    return await invokeBackend(command, payload)
  } catch (error) {
    console.error(`[commit-split] ${command} failed:`, error)
    return undefined
  }
}

export function useGitCommitSplit(options: {
  cwd: string
  projectId: () => string
  /** Returns another value after each change of the files, so that the plan is checked again. */
  worktreeVersion: () => unknown
}) {
  const { cwd, projectId, worktreeVersion } = options
  const store = useVelmora()
  const plan = shallowRef<GitCommitSplitPlan | null>()
  const snapshot = shallowRef<GitCommitSplitSnapshot | null>(null)
  const staleness = shallowRef<{ headMoved: boolean; worktreeChanged: boolean } | null>(null)
  const startFailure = ref<string | null>(null)
  const applyError = shallowRef<Failure | null>(null)
  const isStarting = ref(false)
  /** Whether the person has cancelled while the agent was being started. It is then stopped as soon as it runs. */
  const isCancelled = ref(false)
  const isApplying = ref(false)

  let reads = 0
  async function load(): Promise<void> {
    const read = ++reads
    const found = await readCommitSplit('get_git_commit_split_plan', { cwd })
    if (read === reads && found !== undefined) plan.value = found
  }
  function setPlan(next: GitCommitSplitPlan | null): void {
    reads++
    plan.value = next
  }
  // Load the plan now and after each restart of the backend, which may have ended while it was creating the commits.
  const unfollow = getActivePlatformAdapter().connectivity.onReady(() => {
    applyError.value = null
    void load()
  })
  onScopeDispose(unfollow)
  const subscribed = subscribeBackendEvent('git:commit-split-changed', event => {
    if (event.cwd === cwd) void load()
  })
  onScopeDispose(() => void subscribed.then(unsubscribe => unsubscribe()))

  watch(
    () => plan.value?.snapshotId,
    async snapshotId => {
      applyError.value = snapshot.value = null
      if (!snapshotId) return
      const found = await readCommitSplit('get_git_commit_split_snapshot', { cwd, snapshotId })
      if (found && plan.value?.snapshotId === snapshotId) snapshot.value = found
    },
  )
  /** Checks whether the files still match the plan. This reads all files, so only one check runs at a time. */
  const looks = createSupersedingReader()
  watch([() => plan.value?.status, () => plan.value?.snapshotId, worktreeVersion], ([status]) => {
    looks.invalidate('staleness')
    if (status !== 'ready') return void (staleness.value = null)
    void looks.run('staleness', {
      read: () => readCommitSplit('get_git_commit_split_staleness', { cwd }),
      publish: found => found && (staleness.value = found),
    })
  })
  onScopeDispose(looks.clear)

  const state = computed(() => {
    if (isStarting.value) return isCancelled.value ? 'loading' : 'drafting'
    return commitSplitViewState(plan.value, isApplying.value)
  })
  const hasCommits = computed(() => !!plan.value?.applied?.createdShas.length)
  const failure = computed(() => {
    const message = startFailure.value
    const found = message === null ? plan.value?.failure : { message }
    return found && !isStarting.value ? classifyTurnFailure(found, FAILURE_TEXTS) : null
  })
  const refreshGit = () => store.refreshGitStatusAfterMutation(projectId(), { withWorktree: true })

  async function start(): Promise<void> {
    if (isStarting.value) return
    isStarting.value = true
    startFailure.value = null
    try {
      await invokeBackend('start_git_commit_split', { cwd, projectId: projectId() })
      if (isCancelled.value) await invokeBackend('cancel_git_commit_split', { cwd })
    } catch (error) {
      if (!isCancelled.value) startFailure.value = toErrorMessage(error)
    }
    await load()
    isStarting.value = isCancelled.value = false
  }
  async function apply(noVerify: boolean): Promise<boolean> {
    if (!plan.value || isApplying.value) return false
    isApplying.value = true
    applyError.value = null
    try {
      const { revision = 0, snapshotId } = plan.value
      setPlan(await invokeBackend('apply_git_commit_split', { cwd, snapshotId, revision, noVerify }))
      return plan.value.status === 'applied'
    } catch (error) {
      applyError.value = toFailure(error)
      await load()
      return false
    } finally {
      isApplying.value = false
      void refreshGit()
    }
  }

  return {
    plan,
    snapshot,
    state,
    staleness,
    failure,
    applyError: computed((): Failure | null => {
      const { error, transcript } = plan.value?.applied ?? {}
      return applyError.value ?? (error ? { message: error, transcript } : null)
    }),
    /** Whether messages can be edited. After a failure, those of the commits that don't exist yet. */
    editable: computed(() => state.value === 'ready' || state.value === 'failed'),
    replaceable: computed(
      () => ['ready', 'failed', 'interrupted'].includes(state.value) && !hasCommits.value,
    ),
    start,
    apply,
    async cancel(): Promise<void> {
      if (isStarting.value) return void (isCancelled.value = true)
      await invokeBackend('cancel_git_commit_split', { cwd })
      await load()
    },
    async undo(): Promise<void> {
      setPlan(await invokeBackend('undo_git_commit_split', { cwd }))
      applyError.value = null
      void refreshGit()
    },
    async discard(): Promise<void> {
      await invokeBackend('discard_git_commit_split_plan', { cwd })
      setPlan(null)
      startFailure.value = applyError.value = null
    },
    async setMessage(commitId: string, message: string): Promise<void> {
      await invokeBackend('set_git_commit_split_commit_message', { cwd, commitId, message })
      await load()
    },
  }
}
