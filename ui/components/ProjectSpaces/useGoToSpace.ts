import { useVelmora } from '@/store/useVelmora.ts'

export interface GoToSpace {
  goToSpace: (projectId: string | null) => void
  goToTab: (tabId: string) => void
}

export function useGoToSpace(): GoToSpace {
  const { activateTab, activePaneId, openSpace, requestPaneFocus } = useVelmora()
  function focusPane(): void {
    if (activePaneId.value) requestPaneFocus(activePaneId.value)
  }
  return {
    goToSpace(projectId) {
      openSpace(projectId)
      focusPane()
    },
    goToTab(tabId) {
      activateTab(tabId)
      focusPane()
    },
  }
}
