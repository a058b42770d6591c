import type { TaskDraft } from '@shared/contract/task-records.ts'
import type { TasksState } from './state.ts'

export type TaskSeed = Partial<Omit<TaskDraft, 'title' | 'attachments'>>

export const emptyTaskDraft = (): TaskDraft => ({
  title: '',
  body: '',
  status: null,
  size: null,
  parentId: null,
  attachments: [],
})

export function joinTaskDraftBody(body: string, addition: string): string {
  const added = addition.trim()
  if (!added) return body
  return body.trim() ? `${body.trimEnd()}\n\n${added}` : added
}
/** What the person chose already stays; a text is added below theirs. */
export function mergeTaskDraft(draft: TaskDraft, seed: TaskSeed): void {
  draft.status ||= seed.status ?? null
  draft.size ||= seed.size ?? null
  draft.parentId ||= seed.parentId ?? null
  draft.body = joinTaskDraftBody(draft.body, seed.body ?? '')
}
export function ensureTaskDraft(tasks: TasksState, key: string, seed: TaskSeed = {}): TaskDraft {
  tasks.drafts[key] ??= emptyTaskDraft()
  // Read back, so that changes are seen by whoever shows it.
  const draft = tasks.drafts[key]!
  mergeTaskDraft(draft, seed)
  return draft
}
export function deleteTaskDraft(tasks: TasksState, key: string): void {
  delete tasks.drafts[key]
}
