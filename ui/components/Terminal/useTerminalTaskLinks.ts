/*
 * Offers the terminal widget links for the task references in a row. When the widget asks about a
 * row, its references are found, the project's tasks are loaded and each reference is matched to a
 * task by number. A link opens its task on click and sets the shared `hovered` value while the
 * pointer is on it.
 */
import type { Task } from '@shared/contract/task-records.ts'
import type { ILink, Terminal } from '@xterm/xterm'
import { type ShallowRef, ref, shallowRef, watch } from 'vue'
import { useTaskData } from '@/components/Tasks/Common/useTaskData.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { findTaskReferences } from '@/model/ai/transcript/task-references.ts'
import { useTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { getGlanceIntentForEvent, withGlanceIntent } from '@/store/workspace/panes/glance-intent.ts'
import { useOpenTaskRouting } from '@/store/workspace/routing/open-task-routing.ts'
import { findReferencesInRow } from './Emulator/terminal-buffer.ts'

/** Makes links of task references in the output, such as those in commit messages. Returns the task under the pointer. */
export function useTerminalTaskLinks({
  terminal,
  projectId,
}: {
  terminal: ShallowRef<Terminal | null>
  projectId: () => string | null
}): ShallowRef<Task | null> {
  const store = useVelmora()
  const { canRead } = useTaskAccess(store)
  const routing = useOpenTaskRouting()
  const scope = usePaneScope()
  const hovered = shallowRef<Task | null>(null)

  // Whether the output has referred to a task. Tasks are loaded from then on.
  const isNeeded = ref(false)
  // Null without read access, which turns off both the loading of tasks and the links.
  const project = () => (canRead.value ? projectId() : null)
  useTaskData({
    binding() {
      const id = isNeeded.value && project()
      return id ? { projectId: id } : null
    },
  })

  async function findLinks(widget: Terminal, row: number): Promise<ILink[]> {
    const id = project()
    const references = id ? findReferencesInRow(widget, row, findTaskReferences) : []
    // Rows without references end here, so output that mentions no task never causes tasks to be
    // loaded.
    if (!id || !references.length) return []
    isNeeded.value = true
    // The tasks must be there before the lookup below, or the first row asked about would get no
    // links.
    await store.ensureProjectTasks(id)
    const tasks = Object.values(store.state.tasks.byProject[id]?.byId ?? {})
    return references.flatMap(({ number, range, text }) => {
      // The text may name a number that no task of the project has. Such a reference stays plain
      // text.
      const task = tasks.find(known => known.number === number)
      if (!task) return []
      return {
        text,
        range,
        activate(event: MouseEvent) {
          // Only the main button opens the task.
          if (event.button !== 0) return
          // Opening is passed on as a function, so that it runs under the intent read from the
          // click.
          const open = () => routing.openTask({ projectId: id, taskId: task.id }, scope)
          void withGlanceIntent(getGlanceIntentForEvent(event), open)
        },
        hover: () => (hovered.value = task),
        leave: () => (hovered.value = null),
      }
    })
  }
  watch(
    terminal,
    (widget, _, onCleanup) => {
      // A widget that is replaced may not report that the pointer has left its link, so the task
      // is cleared here.
      hovered.value = null
      const provider = widget?.registerLinkProvider({
        provideLinks(row, answer) {
          // The widget waits for an answer to each row, so a failed load also answers, with no
          // links.
          findLinks(widget, row).then(
            links => answer(links.length ? links : undefined),
            () => answer(undefined),
          )
        },
      })
      // Runs when the widget changes or the watcher stops, so an old widget doesn't keep a
      // provider that writes to `hovered`.
      onCleanup(() => provider?.dispose())
    },
    { immediate: true },
  )
  return hovered
}
