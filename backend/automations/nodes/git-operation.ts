import type { systemNodes } from '@shared/automations/nodes/system.ts'
import { KnownError, reasonOf, toFailure } from '@shared/errors.ts'
import { STOPPED_AT_REMOTE } from '@shared/remote-places.ts'
import { KEPT_MESSAGE } from '../../git/commit-message-drafts.ts'
import { remoteStop } from '../../git/remote-stops.ts'
import { filledProse, folderOf, type NodeResult, StepStopped, type StepsOf } from '../run-context.ts'

/** Longest output of a hook that is stored with a run, in characters. */
const MAX_TRANSCRIPT = 20_000

type GitOperation = StepsOf<typeof systemNodes>['gitOperationAction']
type Context = Parameters<GitOperation>[0]

/**
 * Commits all changes, or only those that are staged. Without any, the step succeeds as well, because the following step may push
 * earlier commits.
 */
async function commit(context: Context, cwd: string): Promise<NodeResult | void> {
  const { invoke, node, requireBranch, signal, unawaited, work } = context
  const message = filledProse(context, 'message')
  if (!message.trim()) throw new Error('There is no commit message.')
  const worker = work.findWorkerIn(cwd, unawaited)
  if (worker)
    throw new Error(
      `Nothing was committed, because the agent of “${worker}” still works here. Switch on “Wait for completion” in its step.`,
    )
  const stagesAll = node.data.autoStageAll !== false
  const before = await invoke('get_git_worktree', { cwd })
  signal.throwIfAborted()
  const branch = requireBranch(cwd)
  // The person may be in the middle of a rebase, which would take the commit with it. Otherwise, the next checkout would lose it.
  if (before?.summary.detached && before.staged.length + before.unstaged.length)
    throw new Error('Nothing was committed, because no branch is checked out.')
  const after = stagesAll ? await invoke('stage_all_git_changes', { cwd }) : before
  // "Stage all" leaves out nested repositories and files in conflict. Only a conflict has to fail the step, because somebody has to
  // resolve it.
  const isLeft = after?.unstaged.some(({ conflictStatus }) => !stagesAll || conflictStatus)
  if (after && !after.staged.length && !isLeft) return { output: 'There was nothing to commit.' }
  try {
    signal.throwIfAborted()
    await invoke('commit_git_changes', { cwd, message, branch, noVerify: false, autoStageAll: false })
  } catch (error) {
    if (stagesAll && !before?.staged.length) await invoke('unstage_all_git_changes', { cwd }).catch(() => {})
    const { message: said, reason, transcript } = toFailure(error)
    if (reason !== 'commitRefused') throw error
    const whole = transcript ? `\n\nAll that was printed:\n${transcript.slice(-MAX_TRANSCRIPT)}` : ''
    throw new Error(`${said}\n${KEPT_MESSAGE}${whole}`, { cause: error })
  }
}

/**
 * Option by which a pull fails before a merge with conflicts: nobody is there to resolve them, and the next step would work in the
 * half-merged folder.
 */
const unattended = { news: 'merged' } as const
async function run(context: Context, cwd: string): Promise<NodeResult | void> {
  const { invoke, node, requireBranch } = context
  const request = () => ({ cwd, branch: requireBranch(cwd), limit: 1 })
  switch (node.data.operation) {
    case 'push':
      await invoke('push_git_repository', request())
      break
    case 'pull':
      await invoke('pull_git_repository', { ...request(), ...unattended })
      break
    case 'sync':
      await invoke('sync_git_repository', { ...request(), ...unattended })
      break
    case 'fetch':
      await invoke('fetch_git_repository', { cwd, limit: 1 })
      break
    case 'stageAll':
      requireBranch(cwd)
      await invoke('stage_all_git_changes', { cwd })
      break
    default:
      return await commit(context, cwd)
  }
}

export const gitOperation: GitOperation = async context => {
  const ending = new AbortController()
  const { signal } = ending
  context.onKill(() => ending.abort(new KnownError('It was stopped.', 'stopped')))
  try {
    const cwd = await folderOf(context)
    signal.throwIfAborted()
    return await remoteStop.run(signal, () => run({ ...context, signal }, cwd))
  } catch (error) {
    if (reasonOf(error) !== 'stopped') throw error
    const isPush = ['push', 'sync'].includes(String(context.node.data.operation))
    throw new StepStopped(`It was stopped.${isPush ? ` ${STOPPED_AT_REMOTE}` : ''}`, { cause: error })
  }
}
