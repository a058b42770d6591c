import { createThreadId } from '@shared/ids.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import {
  createDraftTaskBinding,
  createTaskBinding,
  createTaskBoardBinding,
} from '@shared/workspace/pane-binding-factories.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import { isTaskDraftWritten, joinTaskDraftBody, type TaskSeed } from '@/model/tasks/task-drafts.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { draftsBeingCreated } from '../../tasks/drafts-being-created.ts'
import { shownPane } from '../base/shown-pane.ts'
import type { OpenedPane, OpenPane, PanePlacement } from './open-pane-request.ts'
import { getCurrentPaneActivation, type PaneActivation } from './pane-activation.ts'

type Opened = Promise<OpenedPane | null>
interface TaskPaneOptions {
  placement?: PanePlacement
  activation?: PaneActivation
  source?: PaneAddress
  /** What the task is called, where it may not be loaded. */
  label?: string
}

export interface TaskPaneOpeners {
  openTaskPane: (projectId: string, taskId: string, options?: TaskPaneOptions) => Opened
  /** Goes on with a task of the project that is being written in a pane, if there is one. */
  openNewTaskPane: (projectId: string, seed?: TaskSeed, options?: TaskPaneOptions) => Opened
  openTaskBoardPane: (projectId: string) => Opened
}

export function createTaskPaneOpeners(openPane: OpenPane, state: AppState): TaskPaneOpeners {
  /** What was begun elsewhere isn't written on by who asks for a new one. */
  function findDraftId(projectId: string): string | undefined {
    const isMeant = (paneId: string, draftId: string) => {
      const draft = state.tasks.drafts[draftId]
      return !draft || !isTaskDraftWritten(draft) || shownPane.value?.paneId === paneId
    }
    for (const { root } of allTabs(state))
      for (const { binding, id } of listLayoutPanes(root))
        if (binding?.kind === 'task' && binding.projectId === projectId && binding.draftId)
          if (!draftsBeingCreated.has(binding.draftId) && isMeant(id, binding.draftId)) return binding.draftId
    return undefined
  }
  /** Who quotes the same again goes on with what they have begun about it, as long as it still stands there. */
  function findDraftAbout(projectId: string, quote: string): string | undefined {
    const { draftProjects, draftQuotes, drafts } = state.tasks
    const begun = joinTaskDraftBody('', quote)
    return Object.keys(draftQuotes).findLast(
      id =>
        draftQuotes[id] === begun &&
        drafts[id]?.body.includes(begun.trim()) &&
        draftProjects[id] === projectId &&
        !draftsBeingCreated.has(id),
    )
  }
  const dedicated = { mode: 'dedicated' } as const
  return {
    openTaskPane(projectId, taskId, { label, placement = dedicated, ...request } = {}) {
      const task = findTaskById(state.tasks, taskId)
      return openPane({
        ...request,
        binding: createTaskBinding(projectId, taskId, label ?? (task ? formatTaskLabel(task) : '')),
        placement,
        reuse: { anyOpenPane: true },
      })
    },
    openNewTaskPane(projectId, taskSeed = {}, { placement = dedicated, activation, source } = {}) {
      const wanted = activation ?? getCurrentPaneActivation() ?? undefined
      const known = taskSeed.body ? findDraftAbout(projectId, taskSeed.body) : undefined
      const draftId = known ?? (wanted ? undefined : findDraftId(projectId)) ?? createThreadId()
      state.tasks.draftProjects[draftId] = projectId
      return openPane({
        binding: createDraftTaskBinding(projectId, draftId),
        placement,
        activation: wanted,
        source,
        taskSeed: known ? { ...taskSeed, body: '' } : taskSeed,
        reuse: { anyOpenPane: true },
      })
    },
    openTaskBoardPane: projectId =>
      openPane({
        binding: createTaskBoardBinding(
          projectId,
          state.data.projects.find(({ id }) => id === projectId)?.name,
        ),
        placement: dedicated,
        reuse: { anyOpenPane: true },
      }),
  }
}
