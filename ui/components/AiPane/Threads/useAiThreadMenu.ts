/*
 * Builds the menu of a thread and carries out what is chosen in it. Read state, renaming, pinning
 * and archiving are handled here through the store or a dialog, and any other action goes to the
 * caller's `act`. The returned function takes the state of one thread, so a single use can serve a
 * whole list.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import { useOverlay } from '@nuxt/ui/composables'
import { useMenuItems } from '@/components/Common/useMenuItems.ts'
import {
  type AiThreadMenuAction,
  type AiThreadMenuState,
  buildAiThreadMenuItems,
} from '@/model/ai/thread-menu.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import AiThreadRenameModal from './AiThreadRenameModal.vue'

/** What can be done with a thread. Tabs and lists do what concerns them by `act`; the rest is done here. */
export function useAiThreadMenu(
  act: (action: AiThreadMenuAction) => unknown,
): (state: AiThreadMenuState) => DropdownMenuItem[][] {
  const store = useVelmora()
  const toItems = useMenuItems()
  const dialog = useOverlay().create(AiThreadRenameModal, { destroyOnClose: true })

  // Undefined means that the thread is neither unread nor can be marked as unread, which differs
  // from false.
  function unreadOf(threadId: string): boolean | undefined {
    if (store.isAiThreadUnread(threadId)) return true
    return store.canMarkAiThreadUnread(threadId) ? false : undefined
  }
  // `state` is spread last, so an `unread` key of its own replaces the value from the store.
  return state =>
    toItems(buildAiThreadMenuItems({ unread: unreadOf(state.threadId), ...state }), action => {
      const { threadId } = action
      switch (action.type) {
        case 'setRead':
          return action.read ? store.markAiThreadsRead([threadId]) : store.markAiThreadUnread(threadId)
        case 'rename':
          return void dialog.open({ threadId, initialTitle: state.title })
        case 'setPinned':
          return store.setAiSessionPinned(threadId, action.pinned)
        case 'archive':
          return store.setAiSessionArchived(threadId, true)
        default:
          return act(action)
      }
    })
}
