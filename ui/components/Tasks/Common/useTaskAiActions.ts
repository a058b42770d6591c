import type { DropdownMenuItem } from '@nuxt/ui'
import type { Task } from '@shared/contract/task-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { createThreadId } from '@shared/ids.ts'
import { isTaskActionAllowed } from '@shared/tasks/task-permissions.ts'
import { until } from '@vueuse/core'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { createTaskAiContext } from '@/model/tasks/task-ai-context.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { canReadTasks, resolveTaskAccess } from '@/store/tasks/task-access.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import { useTaskSizes } from './useTaskSizes.ts'
import { attempt } from '@/store/app/attempt.ts'

const START_LIMIT_MS = 15_000

export function useTaskAiActions(): (task: Task) => DropdownMenuItem[] {
  const store = useVelmora()
  const { state } = store
  const scope = usePaneScope()
  const routing = useContextRouting()
  const { sizes } = useTaskSizes()

  async function discuss(task: Task): Promise<void> {
    const threadId = createThreadId()
    const opened = await routing.openAiPaneWith({ contexts: [contextOf(task)] }, async () => {
      const { cwd } = await store.resolveTaskEnv(task.id)
      return store.addAiPaneToActiveTab(store.getPreferredAiPaneAgent(), cwd, formatTaskLabel(task), threadId)
    })
    if (!opened) return
    const isThere = () => isAiSessionView(state.aiSessions[aiThreadSessionKey(threadId)])
    if (!(await until(isThere).toBe(true, { timeout: START_LIMIT_MS })))
      throw new Error('The AI thread did not start in time to be linked to the task.')
    await store.linkAiThreadToTask(threadId, task.id)
  }
  const contextOf = (task: Task) => createTaskAiContext(state.tasks, task, scope!, sizes.value)

  return task => {
    if (!scope || !canReadTasks(state.settings)) return []
    const access = resolveTaskAccess(state.settings)
    const canDiscuss = isTaskActionAllowed('discuss', access, { statuses: state.tasks.statuses, task })
    return [
      {
        label: 'Add to AI context',
        icon: 'i-lucide-text-quote',
        class: 'pane-open-target',
        onSelect: () =>
          attempt(state, routing.routeContext(contextOf(task), { clearSourceSelection: false })),
      },
      ...(canDiscuss
        ? [
            {
              label: 'Discuss in new AI thread',
              icon: 'i-lucide-message-square-plus',
              onSelect: () => discuss(task).catch(error => routing.setRoutingError(toErrorMessage(error))),
            },
          ]
        : []),
    ]
  }
}
