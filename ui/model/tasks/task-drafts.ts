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

/** Appends text to the body, and leaves an empty line below it for a comment. */
export function joinTaskDraftBody(body: string, addition: string): string {
  const added = addition.trim()
  if (!added) return body
  return `${body.trim() ? `${body.trimEnd()}\n\n` : ''}${added}\n\n`
}
/** Adds a seed's values to a draft. What the person has chosen stays, and the seed's text is appended to theirs. */
export function mergeTaskDraft(draft: TaskDraft, seed: TaskSeed): void {
  draft.status ||= seed.status ?? null
  draft.size ||= seed.size ?? null
  draft.parentId ||= seed.parentId ?? null
  draft.body = joinTaskDraftBody(draft.body, seed.body ?? '')
}
export function ensureTaskDraft(tasks: TasksState, key: string, seed: TaskSeed = {}): TaskDraft {
  tasks.drafts[key] ??= emptyTaskDraft()
  // Read the draft from the store again: only that object is reactive.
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

/** Whether the draft contains anything besides `quote`, the text that it was created with. */
export const isTaskDraftWritten = ({ title, body, attachments }: TaskDraft, quote = ''): boolean =>
  !!(title.trim() || attachments.length || (body.trim() && body.trim() !== quote.trim()))

type TaskDrafts = Pick<TasksState, 'drafts' | 'draftProjects' | 'draftQuotes'>
/** The drafts to store, which are only those with content. */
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
/** Deletes drafts that contain only their quote and that no pane shows. */
export function forgetMereQuotes(tasks: TasksState, tabs: readonly WorkspaceTab[]): void {
  const { drafts, draftQuotes } = tasks
  const shown = tabs
    .flatMap(({ root }) => listLayoutPanes(root))
    .map(({ binding }) => binding?.kind === 'task' && binding.draftId)
  for (const [id, quote] of Object.entries(draftQuotes))
    if (!drafts[id] || (!isTaskDraftWritten(drafts[id], quote) && !shown.includes(id)))
      deleteTaskDraft(tasks, id)
}
