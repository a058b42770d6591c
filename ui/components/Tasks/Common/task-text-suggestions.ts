import type { Editor, Range } from '@tiptap/core'
import { createSuggestionMenu } from '@/components/AiPane/Composer/suggestion-menu.ts'
import { useProjectFileMatches } from '@/components/AiPane/Composer/useProjectFileMatches.ts'
import { formatTaskLabel, formatTaskRef } from '@/model/tasks/task-display.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const MAX_TASKS = 8
const insert = (text: string) => (editor: Editor, range: Range) =>
  void editor
    .chain()
    .focus()
    .insertContentAt(range, { type: 'text', text: `${text} ` })
    .run()

/** Offers what a text about a task can name: files of the project after "@", its other tasks after "#". */
export function useTaskTextSuggestions(
  projectId: () => string | null,
): ReturnType<typeof createSuggestionMenu>[] {
  const store = useVelmora()
  const files = createSuggestionMenu({
    name: 'taskPromptFiles',
    char: '@',
    label: 'Files',
    rows: () =>
      found.value.map(({ path }) => ({
        key: path,
        label: path,
        icon: 'i-lucide-file',
        isCode: true,
        pick: insert(`@${path}`),
      })),
  })
  const found = useProjectFileMatches(
    () => files.query.value,
    () => store.getProjectById(projectId() ?? '')?.path ?? '',
  )
  const tasks = createSuggestionMenu({
    name: 'taskPromptTasks',
    char: '#',
    label: 'Tasks',
    rows(query) {
      const wanted = query.toLowerCase()
      return Object.values(store.state.tasks.byProject[projectId() ?? '']?.byId ?? {})
        .filter(task => `${task.number} ${task.title}`.toLowerCase().includes(wanted))
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
        .slice(0, MAX_TASKS)
        .map(task => ({
          key: task.id,
          label: formatTaskLabel(task),
          icon: 'i-lucide-circle-dot',
          pick: insert(formatTaskRef(task)),
        }))
    },
  })
  return [files, tasks]
}
