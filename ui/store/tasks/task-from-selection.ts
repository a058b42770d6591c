import type { ContextOrigin, PaneContext } from '@shared/ai/prompt-records.ts'
import { isTaskActionAllowed } from '@shared/tasks/task-permissions.ts'
import { quoteContextAsMarkdown } from '@/model/workspace/panes/quote-context.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { TaskPaneOpeners } from '../workspace/panes/task-pane-openers.ts'
import { resolveTaskAccess } from './task-access.ts'

type Store = { state: AppState } & Pick<ProjectResolvers, 'getProjectIdForCwd'> &
  Pick<TaskPaneOpeners, 'openNewTaskPane'>

/**
 * Returns the project for a new task about selected text. Null if the text belongs to no project, or if this page can't create
 * tasks.
 */
export function resolveTaskProjectForContext(
  { getProjectIdForCwd, state }: Omit<Store, 'openNewTaskPane'>,
  { cwd, projectId }: ContextOrigin,
): string | null {
  const access = resolveTaskAccess(state.settings)
  if (!isTaskActionAllowed('create', access, { statuses: state.tasks.statuses })) return null
  const named = state.data.projects.find(({ id }) => id === projectId)
  if (named) return named.id
  return typeof cwd === 'string' && cwd ? getProjectIdForCwd(cwd) : null
}

/** Opens a new task that quotes the selected text. Returns false if the text belongs to no project. */
export function openTaskDraftFromContext(store: Store, context: PaneContext): boolean {
  const projectId = resolveTaskProjectForContext(store, context.origin)
  if (!projectId) return false
  const { paneId, tabId } = context.origin
  void store.openNewTaskPane(
    projectId,
    { body: quoteContextAsMarkdown(context) },
    { source: { tabId, paneId } },
  )
  return true
}
