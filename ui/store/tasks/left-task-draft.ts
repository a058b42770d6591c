import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isTaskDraftWritten } from '@/model/tasks/task-drafts.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { draftsBeingCreated } from './drafts-being-created.ts'

/** The project's latest task draft that has text and no pane. A quotation alone doesn't count. */
export function findLeftTaskDraft(state: AppState, projectId: string): string | undefined {
  const shown = allTabs(state)
    .flatMap(({ root }) => listLayoutPanes(root))
    .map(({ binding }) => binding?.kind === 'task' && binding.draftId)
  const { drafts, draftProjects, draftQuotes } = state.tasks
  return Object.keys(draftProjects).findLast(
    id =>
      draftProjects[id] === projectId &&
      !shown.includes(id) &&
      drafts[id] &&
      isTaskDraftWritten(drafts[id], draftQuotes[id]) &&
      !draftsBeingCreated.has(id),
  )
}
