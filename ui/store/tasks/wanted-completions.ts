import type { GitLogCommit } from '@shared/contract/git.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { shallowReactive, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'

type Work = Pick<GitLogCommit, 'sha' | 'parents'>
type Tasks = Pick<AppState, 'tasks'>
interface Wanted {
  into: string | null
  /** The task's column and approval by then. */
  place: string | null
  /** What was to be merged, as soon as that is known. */
  sha?: string
}
const KEY = 'velmora:wantedCompletions'
/** Tasks that somebody wanted to complete, and whose work they went to merge first. */
const wanted = shallowReactive(new Map<string, Wanted>())

function placeOf({ tasks }: Tasks, taskId: string): string | null {
  const task = findTaskById(tasks, taskId)
  return task ? `${task.status} ${task.workflow.completion?.state}` : null
}
// Conflicts take their time: the window may be closed over them.
function store(): void {
  const known = [...wanted].filter(([, { sha }]) => sha)
  try {
    localStorage.setItem(KEY, JSON.stringify(Object.fromEntries(known)))
  } catch {}
}
function forget(taskId: string): void {
  if (wanted.delete(taskId)) store()
}
/** Takes up what was wanted before the window was closed. A task that is moved is wanted no more. */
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
 * With that merge such a task is done, unless it was moved meanwhile, for more work, say, or its approval withdrawn. Gives what is to
 * be told of the work once it can be merged.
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
/** Whether it was this merge: into that branch, and with nothing more than what has settled the conflicts. */
export function takeWantedCompletion(taskId: string, into: string, work: Work | null): boolean {
  const own = wanted.get(taskId)
  forget(taskId)
  if (!own || (own.into !== null && own.into !== into)) return false
  return !own.sha || !work || [work.sha, work.parents[0]].includes(own.sha)
}
