/*
 * Assembles the tasks area of the store from smaller factories that work on the same AppState.
 * Their methods are spread into one operations object, while the same handler and loader instances
 * also serve the area's events and refreshes, so an event and a direct call use the same
 * instances. The move flow is the exception: its code is imported on the first call, behind thin
 * async wrappers. Creation order matters, because later factories receive the results of earlier
 * ones.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import { createUndoToastManager } from '../app/undo-toasts.ts'
import type { RepositoryReads } from '../git/repository-reads.ts'
import { createSharedComments } from './shared-comments.ts'
import { createTaskCommands, type TaskCommands } from './task-commands.ts'
import { createTaskDeletion, type TaskDeletion } from './task-deletion.ts'
import type { TabOperations } from '../workspace/tabs/tab-operations.ts'
import { createTaskEventHandlers, type TaskEventHandlers } from './task-events.ts'
import { createTaskLoaders, type TaskLoaders } from './task-loaders.ts'
import type { TaskMoveFlow } from './task-move-flow.ts'
import { createTaskSummaries, type TaskSummaries } from './task-summaries.ts'
import type { FinishedTaskStore } from './tell-finished-task.ts'
import { createTaskWorkflowCommands, type TaskWorkflowCommands } from './task-workflows.ts'
import { followWantedCompletions } from './wanted-completions.ts'

export interface TasksOperations
  extends
    TaskCommands,
    TaskDeletion,
    TaskEventHandlers,
    TaskLoaders,
    TaskMoveFlow,
    TaskSummaries,
    TaskWorkflowCommands {}

/** Moves and completes tasks. The code is loaded when the first task is moved. */
function createMoveFlow(state: AppState, commands: TaskCommands): TaskMoveFlow {
  let flow: TaskMoveFlow | undefined
  /** On a phone, the code may not be reachable for a moment. So only what was loaded is kept, and no failure. */
  async function load(): Promise<TaskMoveFlow> {
    // A failed import rejects this call and leaves `flow` unset, so the next call tries again.
    const { createTaskMoveFlow } = await import('./task-move-flow.ts')
    // Two first calls may both wait for the import. The check comes after the wait, so the second
    // finds the flow of the first and no second one is created.
    return (flow ??= createTaskMoveFlow(state, commands))
  }
  return {
    confirmTaskCompletion: async (...given) => (await load()).confirmTaskCompletion(...given),
    finishTask: async (...given) => (await load()).finishTask(...given),
    mayLeaveWords: async (...given) => (await load()).mayLeaveWords(...given),
    moveTaskWithConfirmation: async (...given) => (await load()).moveTaskWithConfirmation(...given),
  }
}

export function createTasksArea(
  state: AppState,
  store: Pick<RepositoryReads, 'refreshGitLinkedWorktrees' | 'refreshGitStatusAfterMutation'> &
    Pick<TabOperations, 'closeDeletedGitWorktreeTabs'> &
    FinishedTaskStore,
): StoreArea<TasksOperations> {
  // Commands and deletion share this manager, so it must exist before both.
  const showUndoToast = createUndoToastManager(state, useToastQueue)
  const commands = createTaskCommands(state, store, showUndoToast)
  const deletion = createTaskDeletion(state, showUndoToast)
  const loaders = createTaskLoaders(state, store)
  const summaries = createTaskSummaries(state)
  const comments = createSharedComments(state)
  const handlers = createTaskEventHandlers(state, store, loaders, deletion)
  // Tasks needn't be loaded yet: a stored entry whose task isn't found is kept until the task
  // appears in another place.
  followWantedCompletions(state)
  return {
    operations: {
      ...commands,
      ...deletion,
      ...loaders,
      ...summaries,
      ...handlers,
      ...createMoveFlow(state, commands),
      ...createTaskWorkflowCommands(state),
    },
    events: {
      'tasks:changed': handlers.applyTasksChangedEvent,
      'task:comment-draft': comments.hear,
      'task-timeline:changed': handlers.applyTaskTimelineChangedEvent,
      'task-slice-proposals:changed': handlers.applyTaskSliceProposalsChangedEvent,
    },
    loads: {
      load: [comments.load],
      refresh: [
        async ({ reason }) => {
          // On start, nothing is reloaded here.
          if (reason === 'start') return
          // Runs one after the other: if reloading the tasks fails, the summaries aren't
          // refreshed.
          await loaders.reloadLoadedTasks()
          await summaries.refreshTaskSummaries()
        },
      ],
    },
    followProject: ({ kind, projectId }) => {
      if (kind === 'removed') commands.forgetTaskProject(projectId)
    },
  }
}
