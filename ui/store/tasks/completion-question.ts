import type { Task, TaskCompletionPreview } from '@shared/contract/task-records.ts'
import { shallowReactive } from 'vue'

/** Tasks that were moved to Done, but whose git changes are still being checked. Until that ends, they stay in their column. */
export const tasksBeingChecked: ReadonlySet<string> = shallowReactive(new Set<string>())

export type TaskCompletionMode = 'approve' | 'move' | 'complete' | 'retry'
/** The user's choice when a task is completed: with its git changes ("run"), without them ("skip"), or not at all (null). */
export type TaskCompletionChoice = 'run' | 'skip' | null
interface CompletionQuestion {
  number: number
  /** The task's title and project. By the time the question appears, another board may be visible. */
  subject: string
  /** The task. `envId` names the worktree with its work, which may be that of its parent. */
  work: Pick<Task, 'id' | 'title' | 'projectId' | 'envId'>
  preview: TaskCompletionPreview
  mode: TaskCompletionMode
}
type AskCompletion = (question: CompletionQuestion) => Promise<TaskCompletionChoice>

let ask: AskCompletion | undefined
/**
 * Sets the function that asks before a task is completed. The application shell passes it, because the store doesn't import
 * components.
 */
export function setTaskCompletionPresenter(present: AskCompletion): void {
  ask = present
}
export const completionPresenter = (): AskCompletion | undefined => ask
