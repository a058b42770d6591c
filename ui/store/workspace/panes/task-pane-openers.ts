/*
 * Turns a request for a task, a new task or the task board into one call of openPane, with a
 * binding, a placement and a rule for reuse. For a new task, the code first decides which draft
 * the pane shows: one about the same quotation, one that can be continued, or a new one. That
 * choice reads the drafts in state.tasks, the layouts of all tabs and the drafts that are being
 * created at the moment. The chosen draft is then assigned to its project in the state before the
 * pane opens.
 */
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
  label?: string
}

export interface TaskPaneOpeners {
  openTaskPane: (projectId: string, taskId: string, options?: TaskPaneOptions) => Opened
  /** Opens a pane for a new task. If the project has an unfinished draft in an open pane, that one is used. */
  openNewTaskPane: (projectId: string, seed?: TaskSeed, options?: TaskPaneOptions) => Opened
  openTaskBoardPane: (projectId: string) => Opened
}

export function createTaskPaneOpeners(openPane: OpenPane, state: AppState): TaskPaneOpeners {
  /** Finds a draft of the project that can be continued: one that is empty, or in the pane that was shown last. */
  function findDraftId(projectId: string): string | undefined {
    // A draft id without an entry in drafts counts as empty, so its pane can be continued. A
    // written draft is only continued when its pane is the shown one, so a new task doesn't land
    // in text that was left elsewhere.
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
  /**
   * Finds a draft that began with the same quotation and still contains it, so that quoting the text again doesn't start a second
   * draft.
   */
  function findDraftAbout(projectId: string, quote: string): string | undefined {
    const { draftProjects, draftQuotes, drafts } = state.tasks
    // The quotation is brought into the form in which draftQuotes keeps it, as the comparison
    // below is exact. The body is only searched for the trimmed form, so blank space around the
    // quotation may have changed. If several drafts match, findLast takes the one that was added
    // last.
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
      // A label from the caller wins, even an empty one. Without it the label comes from the task,
      // and is empty if the task isn't found.
      return openPane({
        ...request,
        binding: createTaskBinding(projectId, taskId, label ?? (task ? formatTaskLabel(task) : '')),
        placement,
        reuse: { anyOpenPane: true },
      })
    },
    openNewTaskPane(projectId, taskSeed = {}, { placement = dedicated, activation, source } = {}) {
      // An activation stands for a deliberate way of opening, and it turns off the search for a
      // draft to continue. Only a draft about the same quotation is still used then.
      const wanted = activation ?? getCurrentPaneActivation() ?? undefined
      const known = taskSeed.body ? findDraftAbout(projectId, taskSeed.body) : undefined
      // For example, a seed without a body and without an activation gives the result of
      // findDraftId, or a new id if there is none. The same seed with an activation gives a new id
      // at once.
      const draftId = known ?? (wanted ? undefined : findDraftId(projectId)) ?? createThreadId()
      state.tasks.draftProjects[draftId] = projectId
      // A known draft already contains the quotation, so the body is emptied to keep it from being
      // added twice. The other fields of the seed are passed on.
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
