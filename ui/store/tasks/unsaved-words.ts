import type { Task } from '@shared/contract/task-records.ts'
import { planText } from '@shared/tasks/plan-text.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { fixDraftPath } from '@/model/tasks/fix-request.ts'
import { groupReviewRounds } from '@/model/tasks/review-rounds.ts'
import { listWords } from '@/model/app/texts/formats.ts'
import type { DraftPath, StoredPaneDraft } from '@/model/workspace/pane-drafts.ts'
import { useSharedDrafts } from '../workspace/drafts/shared-drafts.ts'
import type { TaskCommands } from './task-commands.ts'

const FIELDS: readonly (readonly [field: RegExp, words: string])[] = [
  [/^title$/, 'new title'],
  [/^body\.text$/, 'new description'],
  [/^plan\.text$/, 'new plan'],
  [/^(new-comment\.body|comment\..+\.text)$/, 'comment'],
  [/^fix-instructions\./, 'instructions'],
]

const textsOf = ({ body, plan, title }: Task): Record<string, string> => ({
  title,
  'body.text': body,
  'plan.text': planText(plan),
})
function findUnsaved({ paneDrafts, tasks }: AppState, task: Task) {
  const saved = textsOf(task)
  const latest = groupReviewRounds(tasks.timelines[task.id]?.reviews ?? []).at(-1)
  const current = latest && fixDraftPath('fix-instructions', task, latest.reports).at(-1)
  return paneDrafts.flatMap(draft => {
    const [kind, id, , ...rest] = draft.path
    const field = rest.join('.')
    if (kind !== 'task' || id !== task.id || draft.value === saved[field]) return []
    // Instructions for an earlier review aren't shown any more.
    if (current && rest[0] === 'fix-instructions' && rest[1] !== current) return []
    const words = FIELDS.find(([pattern]) => pattern.test(field))?.[1]
    return words ? { draft, field, words } : []
  })
}
/** Lists the kinds of unsaved and unsent text about the task, from all panes. Empty if there are none. */
export const listUnsavedWords = (state: AppState, task: Task): string =>
  listWords(new Set(findUnsaved(state, task).map(({ words }) => words)))

/**
 * Returns a function that saves the texts, as their own buttons would. Null if a text must be sent instead, or if two panes have
 * different versions.
 */
export function findWordsSaver(
  state: AppState,
  commands: Pick<TaskCommands, 'updateTask' | 'updateTaskPlan'>,
  task: Task,
): (() => Promise<void>) | null {
  const unsaved = findUnsaved(state, task)
  const saved = textsOf(task)
  const fields = new Set(unsaved.map(({ field }) => field))
  if (fields.size < unsaved.length || [...fields].some(field => !(field in saved))) return null
  const drafts = useSharedDrafts()
  async function save({ paneId, path, value }: StoredPaneDraft, field: string): Promise<void> {
    const [kind, ...about] = path
    const part: DraftPath = [kind, ...about.slice(0, 3)]
    const read = (name: string) => drafts.get(paneId, [...part, name])?.value
    const text = value as string
    const over = (read('known') as string | undefined) ?? saved[field]!
    const attachments = read('attachments') as string[] | undefined
    if (field === 'title') await commands.updateTask(task.id, { title: text.trim() }, { title: over })
    else if (field === 'plan.text') await commands.updateTaskPlan(task.id, text, over)
    else await commands.updateTask(task.id, { body: text, attachments }, { body: over })
    // If the user has written more during the request, that text stays in its editor.
    const now = drafts.get(paneId, path)
    if (now?.value === value) drafts.clear(part)
    else if (now) drafts.set({ paneId, path: [...part, 'known'], value: text, lifetime: {} })
  }
  return async () => {
    for (const { draft, field } of unsaved) await save(draft, field)
  }
}
