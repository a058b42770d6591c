import { onScopeDispose } from 'vue'
import { useOpenHandlerRegistry } from '@/store/workspace/routing/open-handler-registry.ts'

/** Opens the tasks of a board. An existing task covers the board, and a new one appears in a dialog. */
export function useTaskBoardOpenHost(board: {
  tabId: () => string
  paneId: string
  projectId: () => string | null
  label: () => string
  enabled: () => boolean
}): void {
  const remove = useOpenHandlerRegistry().registerOpenHost({
    hostId: 'taskBoard',
    paneId: board.paneId,
    get tabId() {
      return board.tabId()
    },
    get label() {
      return board.label()
    },
    canHost({ binding }) {
      if (!board.enabled() || binding.kind !== 'task' || binding.projectId !== board.projectId()) return null
      return binding.taskId ? 'cover' : 'modal'
    },
  })
  onScopeDispose(remove)
}
