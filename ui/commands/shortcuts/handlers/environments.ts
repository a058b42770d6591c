import { envsShowInSidePane } from '@shared/project-envs.ts'
import { isGlanceTabId } from '@/model/workspace/tabs/tab-lookup.ts'
import { forwardTo } from '../command-offer.ts'
import { usePaneEnvPickerHandles } from '../pane-env-pickers.ts'
import { handledAction, type ShortcutHandlerGroup } from './types.ts'

export const createEnvironmentShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const { state } = store
  return {
    toggleEnvSidePane() {
      if (!envsShowInSidePane(state.settings.environmentsUi)) return false
      state.envSidePane = { ...state.envSidePane, collapsed: !state.envSidePane.collapsed }
      return true
    },
    openPaneEnvPicker: forwardTo(() => usePaneEnvPickerHandles().get(target.getVisiblePane()?.paneId)?.open),
    /** Creates a worktree of the active pane's project and switches the tab to it. */
    createWorktreeEnv() {
      const tab = target.getShortcutTargetTab()
      const projectId = target.getActivePaneProjectId()
      if (!tab || !projectId || isGlanceTabId(tab.id)) return false
      return handledAction(store, () =>
        store.enterNewEnv(tab.id, projectId, () => store.createEnvWorktree(projectId, '')),
      )()
    },
  }
}
