import { useToastQueue } from '@/platform/toast-queue.ts'
import { useInbox } from '@/store/inbox/inbox.ts'

/** Marks several items done at once, which can be taken back for a while. */
export function useInboxDone(): { done: (keys?: readonly string[], noun?: string) => void } {
  const inbox = useInbox()
  const toasts = useToastQueue()
  return {
    done(chosen = inbox.inboxCheckedKeys.value, noun = 'item') {
      const keys = [...chosen]
      if (!keys.length) return
      inbox.markInboxDone(keys)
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
