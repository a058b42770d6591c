import type { Task } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** The fields of a task's page that take words. */
const FIELDS: readonly (readonly [field: RegExp, words: string])[] = [
  [/^title$/, 'new title'],
  [/^body\.text$/, 'new description'],
  [/^plan\.text$/, 'new plan'],
  [/^(new-comment\.body|comment\..+\.text)$/, 'comment'],
  [/^fix-instructions$/, 'instructions'],
]
export const WORD_LIST = new Intl.ListFormat('en', { type: 'conjunction' })

/** What somebody has written on the task, in any pane, and neither saved nor sent; empty for nothing. */
export function listUnsavedWords({ paneDrafts }: AppState, task: Task): string {
  const saved: Record<string, string> = {
    title: task.title,
    'body.text': task.body,
    'plan.text': task.plan?.markdown ?? '',
  }
  const words = paneDrafts.flatMap(({ path: [kind, id, , ...rest], value }) => {
    const field = rest.join('.')
    if (kind !== 'task' || id !== task.id || value === saved[field]) return []
    return FIELDS.find(([pattern]) => pattern.test(field))?.[1] ?? []
  })
  return WORD_LIST.format(new Set(words))
}
