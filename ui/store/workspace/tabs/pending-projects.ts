import { nextWorkspaceName } from '@shared/workspace/tab-answers.ts'
import { projectSpaceKey } from '@/model/workspace/projects/project-spaces.ts'
import { createWorkspaceTab } from '../../app/state.ts'
import type { ProjectSpaces } from './project-spaces.ts'
import type { WorkspaceContext } from '../base/workspace-context.ts'

export interface PendingProjects {
  /**
   * Adds a project that is still being cloned, so that it can already have tabs. If it is opened, it gets an empty tab. Returns a
   * key in place of the project's id.
   */
  createPendingProject: (name: string, url: string, options?: { isOpened?: boolean }) => string
  /** Call when the project is cloned. Its tabs then belong to the real project. */
  resolvePendingProject: (key: string, projectId: string) => void
  /** Call when cloning has failed. Removes the project. If its tabs are listed, those that were listed before are shown again. */
  discardPendingProject: (key: string) => void
}

export function createPendingProjects(
  context: WorkspaceContext,
  { setActiveSpace }: Pick<ProjectSpaces, 'setActiveSpace'>,
): PendingProjects {
  const { state } = context
  const find = (key: string | null) => state.pendingProjects.find(pending => pending.key === key)
  /** Removes a project that was being cloned. If others were added from among its tabs, they will return to `next` instead. */
  function remove(key: string, next: { previousSpace: string | null; previousTabId?: string }): void {
    state.pendingProjects = state.pendingProjects.filter(pending => pending.key !== key)
    for (const pending of state.pendingProjects)
      if (pending.previousSpace === key) Object.assign(pending, next)
  }

  return {
    createPendingProject(name, url, { isOpened = true } = {}) {
      const key = `pending-project-${crypto.randomUUID().slice(0, 8)}`
      const previous = { previousSpace: context.openSpaceKey(), previousTabId: state.activeTabId }
      state.pendingProjects.push({ key, name, source: 'clone', url, ...previous })
      // If the project isn't opened, an empty tab would only be in the way.
      if (!isOpened) return key
      const tab = { ...createWorkspaceTab(), name: nextWorkspaceName(state.tabs, null), spaceProjectId: key }
      state.tabs.push(tab)
      setActiveSpace(key)
      context.lastAutoSwitchFrom.value = previous.previousSpace
      return key
    },
    resolvePendingProject(key, projectId) {
      if (!find(key) || !context.getProjectById(projectId)) return
      const { projectSpaces: spaces } = state
      const tabs = state.tabs.filter(({ spaceProjectId }) => spaceProjectId === key)
      const shown = tabs.find(({ id }) => id === state.activeTabId && spaces.active === key)
      const last = shown?.id ?? spaces.lastTabBySpace[key] ?? tabs[0]?.id
      for (const holder of [...tabs, ...state.recentlyClosedWorkspaces])
        if (holder.spaceProjectId === key) holder.spaceProjectId = projectId
      if (last) spaces.lastTabBySpace[projectId] = last
      delete spaces.lastTabBySpace[key]
      spaces.recent = [...new Set(spaces.recent.map(known => (known === key ? projectId : known)))]
      if (spaces.active === key) spaces.active = projectId
      if (context.lastAutoSwitchFrom.value === key) context.lastAutoSwitchFrom.value = projectId
      remove(key, { previousSpace: projectId })
    },
    discardPendingProject(key) {
      const pending = find(key)
      if (!pending) return
      const { previousSpace, previousTabId } = pending
      const { projectSpaces: spaces, navigationHistory } = state
      const wasOpen = spaces.active === key
      // Tabs with panes stay open, although their project was removed.
      for (const tab of state.tabs) if (tab.spaceProjectId === key && tab.root) tab.spaceProjectId = null
      const gone = new Set(state.tabs.flatMap(tab => (tab.spaceProjectId === key ? tab.id : [])))
      const isKept = (tabId: string) => !gone.has(tabId)
      state.tabs = state.tabs.filter(({ id }) => isKept(id))
      if (!state.tabs.length) state.tabs.push(createWorkspaceTab())
      state.recentTabIds = state.recentTabIds.filter(isKept)
      for (const tabId of gone) delete state.focusedPaneByTab[tabId]
      navigationHistory.back = navigationHistory.back.filter(({ tabId }) => isKept(tabId))
      navigationHistory.forward = navigationHistory.forward.filter(({ tabId }) => isKept(tabId))
      for (const closed of state.recentlyClosedWorkspaces)
        if (closed.spaceProjectId === key) closed.spaceProjectId = null
      if (context.lastAutoSwitchFrom.value === key) context.lastAutoSwitchFrom.value = null
      delete spaces.lastTabBySpace[key]
      spaces.recent = spaces.recent.filter(known => known !== key)
      remove(key, { previousSpace, previousTabId })
      if (!wasOpen) return
      const space = find(previousSpace)?.key ?? context.getProjectById(previousSpace)?.id ?? null
      spaces.active = space
      spaces.lastTabBySpace[projectSpaceKey(space)] = previousTabId
      setActiveSpace(space)
    },
  }
}
