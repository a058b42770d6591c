import type { TaskDraft } from '@shared/contract/task-records.ts'
import { isPlainRecord, textMap } from '@shared/value-coercers.ts'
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

/** What is said to the addition begins below it. */
export function joinTaskDraftBody(body: string, addition: string): string {
  const added = addition.trim()
  if (!added) return body
  return `${body.trim() ? `${body.trimEnd()}\n\n` : ''}${added}\n\n`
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
  delete tasks.draftProjects[key]
}

export const isTaskDraftWritten = ({ title, body, attachments }: TaskDraft): boolean =>
  !!(title.trim() || body.trim() || attachments.length)

type TaskDrafts = Pick<TasksState, 'drafts' | 'draftProjects'>
/** What was written outlives the window. */
export function storeTaskDrafts({ drafts, draftProjects }: TaskDrafts): TaskDrafts {
  const written = Object.entries(drafts).filter(
    ([id, draft]) => draftProjects[id] && isTaskDraftWritten(draft),
  )
  return {
    drafts: Object.fromEntries(written),
    draftProjects: Object.fromEntries(written.map(([id]) => [id, draftProjects[id]!])),
  }
}
export function restoreTaskDrafts(raw: unknown, projectIds: ReadonlySet<string>): TaskDrafts {
  const { drafts, draftProjects } = isPlainRecord(raw) ? raw : {}
  const projects = Object.entries(textMap(draftProjects)).filter(([, projectId]) => projectIds.has(projectId))
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const restored = projects.map(([id]): [string, TaskDraft] => {
    const known = isPlainRecord(drafts) && isPlainRecord(drafts[id]) ? drafts[id] : {}
    const { attachments, body, parentId, size, status, title } = known
    const pictures = Array.isArray(attachments) ? attachments.filter(one => typeof one === 'string') : []
    const choice = {
      status: text(status) || null,
      size: text(size) || null,
      parentId: text(parentId) || null,
    }
    return [id, { title: text(title), body: text(body), ...choice, attachments: pictures }]
  })
  return { drafts: Object.fromEntries(restored), draftProjects: Object.fromEntries(projects) }
}
