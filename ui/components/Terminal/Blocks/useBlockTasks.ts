/*
 * Finds task references in terminal text and opens the task when one is clicked. `find` returns
 * links only for tasks that the store has after the project's tasks were requested. `openAt` looks
 * the task up again from the `data-task-ref` attribute at the time of the click.
 */
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { findTaskReferences } from '@/model/ai/transcript/task-references.ts'
import { findTaskByRef } from '@/model/tasks/task-display.ts'
import type { FoundLink } from '@/model/terminals/blocks/row-segments.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { getGlanceIntentForEvent, withGlanceIntent } from '@/store/workspace/panes/glance-intent.ts'
import { useOpenTaskRouting } from '@/store/workspace/routing/open-task-routing.ts'

export function useBlockTasks(projectId: () => string | null): {
  find: (text: string) => Promise<FoundLink[]>
  openAt: (event: MouseEvent) => boolean
} {
  const store = useVelmora()
  const { canRead } = useTaskAccess(store)
  const routing = useOpenTaskRouting()
  const scope = usePaneScope()
  return {
    async find(text) {
      // Without read access the project counts as missing, so no tasks are requested.
      const id = canRead.value ? projectId() : null
      const references = id ? findTaskReferences(text) : []
      if (!id || !references.length) return []
      // A failed request is ignored, because tasks that are already in the store can still be
      // linked.
      await store.ensureProjectTasks(id).catch(() => {})
      return references.flatMap(({ end, number, start }) => {
        const reference = `${id}:${number}`
        // A number without a known task gets no link.
        if (!findTaskByRef(store.state.tasks, reference)) return []
        const link = { kind: 'task' as const, text: text.slice(start, end), reference }
        return [{ startOffset: start, endOffset: end, link }]
      })
    },
    openAt(event) {
      const named = (event.target as Element).closest<HTMLElement>('[data-task-ref]')
      const task = findTaskByRef(store.state.tasks, named?.dataset.taskRef)
      // False tells the caller that the click wasn't used. This includes a click that ends a text
      // selection, so selecting across a reference doesn't open it.
      if (!task || event.button !== 0 || getSelection()?.isCollapsed === false) return false
      const open = () => routing.openTask({ projectId: task.projectId, taskId: task.id }, scope)
      void withGlanceIntent(getGlanceIntentForEvent(event), open)
      return true
    },
  }
}
