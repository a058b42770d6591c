import type { Editor, Range } from '@tiptap/core'
import type { SuggestionRow } from '@/components/AiPane/Composer/suggestion-menu.ts'
import { formatTaskLabel, formatTaskRef } from '@/model/tasks/task-display.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { Velmora } from '@/store/useVelmora.ts'

const MAX_FILES = 10
const MAX_TASKS = 8
const insert = (text: string) => (editor: Editor, range: Range) =>
  void editor
    .chain()
    .focus()
    .insertContentAt(range, { type: 'text', text: `${text} ` })
    .run()

/** What a text about a task can name: files of the project and its other tasks. */
export function createTaskTextRows(
  store: Velmora,
  projectId: () => string | null,
): Record<'files' | 'tasks', (query: string) => SuggestionRow[] | Promise<SuggestionRow[]>> {
  return {
    async files(query) {
      const cwd = store.getProjectById(projectId() ?? '')?.path
      if (!cwd) return []
      const found = await invokeBackend('search_project_files', { cwd, query, limit: MAX_FILES }).catch(
        () => [],
      )
      return found.map(({ path }) => ({
        key: path,
        label: path,
        icon: 'i-lucide-file',
        isCode: true,
        pick: insert(`@${path}`),
      }))
    },
    tasks(query) {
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
  }
}
