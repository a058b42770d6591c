import { envsShowInSidePane } from '@shared/project-envs.ts'
import { handled, type ShortcutHandlerGroup } from './types.ts'

export const environmentHandlers: ShortcutHandlerGroup = store => {
  const { state } = store
  return {
    toggleEnvSidePane() {
      if (!envsShowInSidePane(state.settings.environmentsUi)) return false
      state.envSidePane = { ...state.envSidePane, collapsed: !state.envSidePane.collapsed }
      return true
    },
    /** Makes a worktree of the project in the active pane, in which the tab then works. */
    createWorktreeEnv() {
      const tab = store.activeTab.value
      const project = store.getProjectForBinding(store.getPaneBinding(store.activePaneId.value ?? ''))
      if (!tab || !project) return false
      return handled(store, async () => {
        const envId = await store.createEnvWorktree(project.id, '')
        if (envId) store.setActiveEnv(tab.id, project.id, envId)
      })()
    },
  }
}
