import type { GitLogCommit } from '@shared/contract/git.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { shallowReactive, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'

type Work = Pick<GitLogCommit, 'sha' | 'parents'>
type Tasks = Pick<AppState, 'tasks'>
interface Wanted {
  into: string | null
  /** The task's column and approval when the merge was started. If they change, the task isn't completed. */
  place: string | null
  /** The last commit of the work that must be merged, once it is known. */
  sha?: string
}
const KEY = 'velmora:wantedCompletions'
const wanted = shallowReactive(new Map<string, Wanted>())

function placeOf({ tasks }: Tasks, taskId: string): string | null {
  const task = findTaskById(tasks, taskId)
  return task ? `${task.status} ${task.workflow.completion?.state}` : null
}
// Stored in the browser, because the window may be closed before the conflicts are resolved.
function store(): void {
  const known = [...wanted].filter(([, { sha }]) => sha)
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(known)))
  } catch {}
}
function forget(taskId: string): void {
  if (wanted.delete(taskId)) store()
}
/** Restores the stored entries. An entry is removed when its task is moved. */
export function followWantedCompletions(state: Tasks): void {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '{}')
    for (const [id, one] of Object.entries(isPlainRecord(stored) ? stored : {}))
      if (isPlainRecord(one) && typeof one.sha === 'string') wanted.set(id, one as unknown as Wanted)
  } catch {}
  const findMoved = () =>
    [...wanted.keys()].filter(id => ![null, wanted.get(id)!.place].includes(placeOf(state, id)))
  watch(findMoved, moved => moved.forEach(forget), { flush: 'sync' })
}

/**
 * Completes the task as soon as its work is merged, unless the task is moved or its approval withdrawn before. Call the returned
 * function when it is known which commit must be merged.
 */
export function completeOnceMerged(
  state: Tasks,
  taskId: string,
  into: string | null,
): (work: Work | null) => void {
  const own: Wanted = { into, place: placeOf(state, taskId) }
  wanted.set(taskId, own)
  return work => {
    own.sha = work?.sha
    store()
  }
}
/**
 * Whether this merge contains the task's work. It must go to the expected branch, with at most one additional commit for resolved
 * conflicts. Returns true only once.
 */
export function takeWantedCompletion(taskId: string, into: string, work: Work | null): boolean {
  const own = wanted.get(taskId)
  forget(taskId)
  if (!own || (own.into !== null && own.into !== into)) return false
  return !own.sha || !work || [work.sha, work.parents[0]].includes(own.sha)
}
