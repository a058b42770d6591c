import type { GitLogCommit } from '@shared/contract/git.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'

type Work = Pick<GitLogCommit, 'sha' | 'parents'>
interface Wanted {
  into: string | null
  /** What was to be merged, as soon as that is known. */
  sha?: string
  unwatch: () => void
}
/** Tasks that somebody wanted to complete, and whose work they went to merge first. */
const wanted = new Map<string, Wanted>()

/**
 * With that merge such a task is done, unless it was moved meanwhile, for more work, say, or its approval withdrawn. Gives what is to
 * be told of the work once it can be merged.
 */
export function completeOnceMerged(
  { tasks }: Pick<AppState, 'tasks'>,
  taskId: string,
  into: string | null,
): (work: Work | null) => void {
  forget(taskId)
  const unwatch = watch(
    () => {
      const { status, workflow } = findTaskById(tasks, taskId) ?? {}
      return `${status} ${workflow?.completion?.state}`
    },
    () => forget(taskId),
    { flush: 'sync' },
  )
  const own: Wanted = { into, unwatch }
  wanted.set(taskId, own)
  return work => void (own.sha = work?.sha)
}
function forget(taskId: string): void {
  wanted.get(taskId)?.unwatch()
  wanted.delete(taskId)
}
/** Whether it was this merge: into that branch, and with nothing more than what has settled the conflicts. */
export function takeWantedCompletion(taskId: string, into: string, work: Work | null): boolean {
  const own = wanted.get(taskId)
  forget(taskId)
  if (!own || (own.into !== null && own.into !== into)) return false
  return !own.sha || !work || [work.sha, work.parents[0]].includes(own.sha)
}
