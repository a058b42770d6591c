/*
 * Runs a task move and registers an undo offer for it at once, before the move has finished. Undo
 * and the Stop button of the agent toast share one path: wait for the move, find the old place,
 * move back, then replace outdated toasts. The caller gets the promise of the original move, so
 * neither the offer nor the toast delays it or hides its failure.
 */
import type { Task } from '@shared/contract/task-records.ts'
import { isTaskUnderWay } from '@shared/tasks/workflow-rules.ts'
import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveTaskDropPlacement } from '@/model/tasks/board-layout.ts'
import { findTaskById, type TaskPlace } from '@/model/tasks/task-changes.ts'
import { groupTasksByStatus } from '@/model/tasks/task-display.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { attempt } from '../app/attempt.ts'
import { noteUndoOffer } from '../app/undo-toasts.ts'
import { shownPane } from '../workspace/base/shown-pane.ts'
import { bringBack } from './released-tasks.ts'
import { finishedTaskToast } from './tell-finished-task.ts'

const START_MS = 12_000

/** Moves a task and offers Undo. That is possible as long as the task stays there and the same pane has the focus. */
export function moveWithWayBack(
  state: AppState,
  { id, number, projectId, status: from, title }: Task,
  /** `status` is the new column. `agentStart` says which agent starts there. */
  { status: to, agentStart = '' }: { status: string; agentStart?: string },
  move: () => Promise<Task>,
  moveBack: (place: TaskPlace & { cancelRunningStep?: boolean }) => Promise<Task | null>,
): Promise<Task> {
  const { tasks } = state
  const column = tasks.statuses.find(status => status.id === from)
  // Read anew at each call, since the column may change between the move and the undo.
  const listColumn = () =>
    column
      ? groupTasksByStatus(Object.values(tasks.byProject[projectId]?.byId ?? {}), [column])[0]!.tasks
      : []
  const before = listColumn()
  // Must be read before `move()` runs. In a column A, B, C, moving B remembers C, so undo puts B
  // before C. For the last task there is no next one, and null is passed later.
  const next = before[before.findIndex(task => task.id === id) + 1]
  const pane = shownPane.value?.paneId
  let isTaken = false
  let isMoving = true
  const moving = move().finally(() => (isMoving = false))
  const startToast = `agent-start:${id}`
  async function takeBack(cancelRunningStep: boolean): Promise<void> {
    // Set before the wait, so that the offer closes immediately and can't be taken twice.
    isTaken = true
    // Waits until the backend has moved the task. Otherwise, both requests might arrive in the wrong order.
    await moving.catch(() => {})
    const task = findTaskById(tasks, id)
    const place = task && resolveTaskDropPlacement(task, from, listColumn(), next?.id ?? null, 'before')
    if (!place) return
    let isBack = false
    const bring = async () => (isBack = !!(await moveBack({ ...place, cancelRunningStep })))
    const description = await bringBack(state, task, bring)
    // When `moveBack` returns null, the task hasn't returned, so the existing toasts stay.
    if (!isBack) return
    for (const toast of [finishedTaskToast(id), startToast]) useToastQueue().remove(toast)
    useToastQueue().add({
      title: `#${number} is back in ${column?.label ?? from}`,
      description,
      icon: 'i-lucide-undo-2',
    })
  }
  noteUndoOffer(state, {
    // While the request runs, the task may still have its old status, so `isMoving` keeps the
    // offer open until then.
    isOpen: () =>
      !isTaken &&
      !state.inbox?.open &&
      shownPane.value?.paneId === pane &&
      (isMoving || findTaskById(tasks, id)?.status === to),
    takeBack: () => takeBack(false),
  })
  /** Tells the user that the move has started an agent, which costs money. */
  async function tellStart(): Promise<void> {
    // A failed move throws here, so no toast claims that an agent started.
    await moving
    const stop = () => void attempt(state, takeBack(true))
    useToastQueue().add({
      id: startToast,
      title: agentStart,
      description: title,
      icon: 'i-lucide-bot',
      duration: START_MS,
      actions: [{ label: 'Stop', color: 'neutral', variant: 'outline', onClick: stop }],
    })
    const findStep = () => {
      const task = findTaskById(tasks, id)
      return task && isTaskUnderWay(task) ? task.workflow.step : null
    }
    // Both waits end quietly on timeout. If a step begins after 3 seconds and changes or ends
    // after 8, the toast goes at 8 seconds.
    const begun = await until(findStep).toBeTruthy({ timeout: START_MS })
    await until(findStep).not.toBe(begun, { timeout: START_MS })
    useToastQueue().remove(startToast)
  }
  // Not awaited. A failed move still reaches the caller through `moving`.
  if (agentStart) tellStart().catch(() => {})
  return moving
}
