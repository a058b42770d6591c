/*
 * Provides the menu of a thread together with its rename function, so a view can also open the
 * rename dialog without the menu. Both ways share the same function. Chosen actions change the
 * store directly or, if they aren't known here, reach the view through `act`.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { useOverlay } from '@nuxt/ui/composables'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import {
  type AiThreadMenuAction,
  type AiThreadMenuState,
  buildAiThreadMenuItems,
} from '@/model/ai/threads/thread-menu.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import AiThreadRenameModal from './AiThreadRenameModal.vue'

export interface AiThreadMenu {
  items: (state: AiThreadMenuState) => DropdownMenuItem[][]
  rename: (threadId: string, title: string) => void
}

/** The context menu of a thread. Actions that only the surrounding view can do, such as closing a tab, are passed to `act`. */
export function useAiThreadMenuItems(act: (action: AiThreadMenuAction) => unknown): AiThreadMenu {
  const store = useVelmora()
  const toItems = useMenuItems()
  const overlay = useOverlay()

  // Has three results: true for an unread thread, false for one that could be marked as unread,
  // and undefined if neither applies.
  function unreadOf(threadId: string): boolean | undefined {
    if (store.isAiThreadUnread(threadId)) return true
    return store.canMarkAiThreadUnread(threadId) ? false : undefined
  }
  // Creates the overlay for each opening, because `destroyOnClose` removes it as soon as it
  // closes.
  const rename = (threadId: string, initialTitle: string) =>
    void overlay.create(AiThreadRenameModal, { destroyOnClose: true }).open({ threadId, initialTitle })
  const items: AiThreadMenu['items'] = state =>
    toItems(buildAiThreadMenuItems({ unread: unreadOf(state.threadId), ...state }), action => {
      const { threadId } = action
      switch (action.type) {
        case 'setRead':
          return action.read ? store.markAiThreadsRead([threadId]) : store.markAiThreadUnread(threadId)
        case 'rename':
          return rename(threadId, state.title)
        case 'setPinned':
          return store.setAiSessionPinned(threadId, action.pinned)
        case 'archive':
          return store.setAiSessionArchived(threadId, true)
        // New action types end up here without an error, so each caller's `act` has to deal with
        // them.
        default:
          return act(action)
      }
    })
  return { items, rename }
}
