import type { TaskDraft } from '@shared/contract/task-records.ts'
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { isPlainRecord, textMap } from '@shared/value-coercers.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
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
  const isWritten = isTaskDraftWritten(draft, tasks.draftQuotes[key])
  mergeTaskDraft(draft, seed)
  if (!isWritten && draft.body) tasks.draftQuotes[key] = draft.body
  return draft
}
export function deleteTaskDraft(tasks: TasksState, key: string): void {
  delete tasks.drafts[key]
  delete tasks.draftProjects[key]
  delete tasks.draftQuotes[key]
}

/** Whether anything stands there; with the quotation that it began with, whether somebody has added to that. */
export const isTaskDraftWritten = ({ title, body, attachments }: TaskDraft, quote = ''): boolean =>
  !!(title.trim() || attachments.length || (body.trim() && body.trim() !== quote.trim()))

type TaskDrafts = Pick<TasksState, 'drafts' | 'draftProjects' | 'draftQuotes'>
/** What was written outlives the window. */
export function storeTaskDrafts({ drafts, draftProjects, draftQuotes }: TaskDrafts): TaskDrafts {
  const written = Object.entries(drafts).filter(
    ([id, draft]) => draftProjects[id] && isTaskDraftWritten(draft),
  )
  return {
    drafts: Object.fromEntries(written),
    draftProjects: Object.fromEntries(written.map(([id]) => [id, draftProjects[id]!])),
    draftQuotes: Object.fromEntries(
      written.flatMap(([id]) => (draftQuotes[id] ? [[id, draftQuotes[id]]] : [])),
    ),
  }
}
export function restoreTaskDrafts(raw: unknown, projectIds: ReadonlySet<string>): TaskDrafts {
  const { drafts, draftProjects, draftQuotes } = isPlainRecord(raw) ? raw : {}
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
  return {
    drafts: Object.fromEntries(restored),
    draftProjects: Object.fromEntries(projects),
    draftQuotes: textMap(draftQuotes),
  }
}
/** A quotation to which nobody has added anything ends with its pane. */
export function forgetMereQuotes(tasks: TasksState, tabs: readonly WorkspaceTab[]): void {
  const { drafts, draftQuotes } = tasks
  const shown = tabs
    .flatMap(({ root }) => listLayoutPanes(root))
    .map(({ binding }) => binding?.kind === 'task' && binding.draftId)
  for (const [id, quote] of Object.entries(draftQuotes))
    if (!drafts[id] || (!isTaskDraftWritten(drafts[id], quote) && !shown.includes(id)))
      deleteTaskDraft(tasks, id)
}
