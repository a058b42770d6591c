/*
 * Takes a parsed link to the settings, a project, an automation, a thread or a task, and opens its
 * target through the store. `openTarget` looks the target up in the state first and reports a
 * missing one as false, which `openAppLink` turns into an error text. Tasks are the one kind that
 * may have to be loaded before the answer is known.
 */
import type { AppLink } from '@shared/app-links.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import type { TaskLoaders } from '../tasks/task-loaders.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'
import type { ThreadOpener } from '../ai/open-thread.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import type { SettingsDialogSlice } from '../settings/settings-dialog-slice.ts'
import type { TaskPaneOpeners } from '../workspace/panes/task-pane-openers.ts'
import type { ProjectSpaces } from '../workspace/tabs/project-spaces.ts'
import type { AppState } from '@/model/app/app-state.ts'

/**
 * Lists only the store members that links need, so a smaller object fits too. A new kind of link
 * adds its opener here and its case in `openTarget`.
 */
type Openers = Pick<TaskLoaders, 'ensureProjectTasks'> &
  Pick<ProjectResolvers, 'getProjectById'> &
  Pick<ThreadOpener, 'openAiThreadFromHistory'> &
  Pick<PaneOpeners, 'openAutomationPaneInDedicatedTab'> &
  Pick<SettingsDialogSlice, 'openSettingsAt'> &
  Pick<TaskPaneOpeners, 'openTaskPane'> &
  Pick<ProjectSpaces, 'setActiveSpace'> & { state: AppState }

/** Opens what a link leads to. Returns false if that doesn't exist. */
async function openTarget(store: Openers, link: AppLink): Promise<boolean> {
  switch (link.kind) {
    case 'settings':
      await store.openSettingsAt(link.field)
      return true
    case 'project':
      if (!store.getProjectById(link.projectId)) return false
      store.setActiveSpace(link.projectId)
      return true
    case 'automation':
      // Checked against the automations in the state only; nothing is loaded for this.
      if (!store.state.data.automations.some(({ id }) => id === link.automationId)) return false
      await store.openAutomationPaneInDedicatedTab(link.automationId)
      return true
    case 'thread': {
      // An unknown thread gives null, which skips the opening and makes the result false.
      const entry = resolveAiThreadEntry(store.state, link.threadId)
      if (entry) await store.openAiThreadFromHistory(entry)
      return entry !== null
    }
    case 'task': {
      const { number, projectId } = link
      // A function, because the search runs again after loading. Links carry the task's number
      // while panes need its id, so the values are searched. A project without loaded tasks counts
      // as empty.
      const find = () =>
        Object.values(store.state.tasks.byProject[projectId]?.byId ?? {}).find(task => task.number === number)
      // Comes before the search, so that no tasks are requested for an unknown project.
      if (!store.getProjectById(projectId)) return false
      // Waits only if the task isn't loaded. Where a pane opens depends on the click, which is forgotten after an `await`.
      if (!find()) await store.ensureProjectTasks(projectId)
      // Still undefined if the loaded tasks don't contain the number either. The link then counts
      // as leading nowhere.
      const task = find()
      if (task) await store.openTaskPane(projectId, task.id, { label: formatTaskLabel(task) })
      return task !== undefined
    }
  }
}
export async function openAppLink(store: Openers, link: AppLink): Promise<void> {
  // The kind becomes part of the sentence, as in "The task that this link leads to…", so each kind
  // must read as a noun. If opening throws, the error goes to the caller and this text is not set.
  if (!(await openTarget(store, link)))
    store.state.error = `The ${link.kind} that this link leads to doesn’t exist here.`
}
