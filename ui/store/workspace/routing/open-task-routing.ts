import { attempt } from '../../app/attempt.ts'
import { createTaskBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { OpenTaskTarget } from '@/model/workspace/panes/open-intents.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { canReadTasks } from '../../tasks/task-access.ts'
import { useVelmora } from '../../useVelmora.ts'
import type { PanePlacement } from '../panes/open-pane-request.ts'
import type { OpenHostCandidate } from '../panes/pane-overlays.ts'

interface TaskReference {
  projectId: string
  taskId: string
}
export interface OpenTaskRouting {
  openTask: (task: TaskReference, source?: PaneAddress | null) => Promise<void>
  /** Lists the panes above which the task can be shown. The pane that asks is left out. */
  resolveOpenTaskTargets: (task: TaskReference, source?: PaneAddress | null) => OpenHostCandidate[]
  openTaskIn: (task: TaskReference, target: OpenTaskTarget, source?: PaneAddress | null) => Promise<void>
}

export function useOpenTaskRouting(): OpenTaskRouting {
  const store = useVelmora()
  const { state } = store

  async function openTask(
    { projectId, taskId }: TaskReference,
    source?: PaneAddress | null,
    placement?: PanePlacement,
  ): Promise<void> {
    if (!canReadTasks(state.settings)) return
    await attempt(state, store.openTaskPane(projectId, taskId, { placement, source: source ?? undefined }))
  }
  return {
    openTask: (task, source) => openTask(task, source),
    resolveOpenTaskTargets: ({ projectId, taskId }, source) =>
      store
        .listOpenHostCandidates({
          binding: createTaskBinding(projectId, taskId, ''),
          placement: { mode: 'dedicated' },
          source: source ?? undefined,
        })
        .filter(({ host }) => host.paneId !== source?.paneId),
    openTaskIn: (task, target, source) =>
      openTask(task, source, target === 'pane' ? { mode: 'newTab' } : { mode: 'paneOverlay', ...target }),
  }
}
