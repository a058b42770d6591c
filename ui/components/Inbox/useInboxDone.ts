import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useInbox } from '@/store/inbox/inbox.ts'

/** Marks several items done at once, which can be taken back for a while. */
export function useInboxDone(): { done: (items?: readonly InboxItem[], noun?: string) => void } {
  const inbox = useInbox()
  const toasts = useToastQueue()
  return {
    done(items = inbox.inboxCheckedItems.value, noun = 'item') {
      const keys = items.map(({ key }) => key)
      if (!keys.length) return
      inbox.markInboxDone(items)
      inbox.clearInboxChecked()
      toasts.add({
        title: `${keys.length} ${noun}${keys.length === 1 ? '' : 's'} marked done`,
        icon: 'i-lucide-check',
        actions: [
          { label: 'Undo', color: 'neutral', variant: 'outline', onClick: () => inbox.undoInboxDone(keys) },
        ],
      })
    },
  }
}
