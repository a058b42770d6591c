import { pluralizeCount } from '@shared/count-text.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { noteUndoOffer } from '@/store/app/undo-toasts.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Marks several items done at once, which can be taken back for a while. */
export function useInboxDone(): { done: (items?: readonly InboxItem[], noun?: string) => void } {
  const inbox = useInbox()
  const toasts = useToastQueue()
  const { state } = useVelmora()
  return {
    done(items = inbox.inboxCheckedItems.value, noun = 'item') {
      const keys = items.map(({ key }) => key)
      if (!keys.length) return
      inbox.markInboxDone(items)
      inbox.clearInboxChecked()
      const id = crypto.randomUUID()
      async function takeBack(): Promise<void> {
        toasts.remove(id)
        inbox.undoInboxDone(keys)
      }
      toasts.add({
        id,
        title: `${pluralizeCount(keys.length, noun)} marked done`,
        icon: 'i-lucide-check',
        actions: [{ label: 'Undo', color: 'neutral', variant: 'outline', onClick: () => void takeBack() }],
      })
      noteUndoOffer(state, { isOpen: () => toasts.toasts.value.some(shown => shown.id === id), takeBack })
    },
  }
}
