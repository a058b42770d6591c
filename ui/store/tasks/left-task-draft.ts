import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { isTaskDraftWritten } from '@/model/tasks/task-drafts.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { draftsBeingCreated } from './drafts-being-created.ts'

/**
 * Returns the id of the project's latest task draft that has text, but is no longer open. A draft with nothing but a quotation
 * doesn't count.
 */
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
