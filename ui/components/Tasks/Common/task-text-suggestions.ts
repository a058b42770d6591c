import type { Editor, Range } from '@tiptap/core'
import { createSuggestionExtension } from '@/components/AiPane/Composer/suggestion-menu.ts'
import { useEmojiSuggestion } from '@/components/AiPane/Composer/useEmojiSuggestion.ts'
import { useProjectFileMatches } from '@/components/AiPane/Composer/useProjectFileMatches.ts'
import { rankTaskMentions } from '@/components/AiPane/Composer/useTaskMentions.ts'
import { formatTaskLabel, formatTaskRef } from '@/model/tasks/task-display.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const insert = (text: string) => (editor: Editor, range: Range) =>
  void editor
    .chain()
    .focus()
    .insertContentAt(range, { type: 'text', text: `${text} ` })
    .run()

/** Suggestions in texts about tasks: files after "@", tasks after "#", emoji after ":". */
export function taskPromptFileSuggestions(
  projectId: () => string | null,
): ReturnType<typeof createSuggestionExtension>[] {
  const store = useVelmora()
  const files = createSuggestionExtension({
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
  const { found } = useProjectFileMatches(
    () => files.query.value,
    () => store.getProjectById(projectId() ?? '')?.path ?? '',
  )
  const tasks = createSuggestionExtension({
    name: 'taskPromptTasks',
    char: '#',
    label: 'Tasks',
    rows: query =>
      rankTaskMentions(Object.values(store.state.tasks.byProject[projectId() ?? '']?.byId ?? {}), query).map(
        task => ({
          key: task.id,
          label: formatTaskLabel(task),
          icon: 'i-lucide-circle-dot',
          pick: insert(formatTaskRef(task)),
        }),
      ),
  })
  return [files, tasks, useEmojiSuggestion()]
}
