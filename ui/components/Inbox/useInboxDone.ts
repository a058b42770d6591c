import { pluralizeCount } from '@shared/count-text.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { noteUndoOffer } from '@/store/app/undo-toasts.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Not answered by that: its agent stands still until it is. */
const isAsked = ({ kind }: InboxItem) => ['aiPermission', 'aiQuestion', 'aiPlan'].includes(kind)

export interface InboxDone {
  /** Marks several items done at once, which can be taken back for a while. */
  done: (items?: readonly InboxItem[], noun?: string) => void
  /** The same for one, whose going says enough; but not while its agent waits. */
  doneWith: (item: InboxItem) => void
}
/** Only the last one is told: who goes through the list would soon have it covered. "Done today" has the others. */
let told = ''
export function useInboxDone(): InboxDone {
  const inbox = useInbox()
  const toasts = useToastQueue()
  const { state } = useVelmora()
  function tell(items: readonly InboxItem[], noun: string): void {
    const keys = items.map(({ key }) => key)
    const id = crypto.randomUUID()
    async function takeBack(): Promise<void> {
      toasts.remove(id)
      inbox.undoInboxDone(keys)
    }
    const asked = items.filter(isAsked).length
    const waits =
      asked > 1 ? `${asked} agents still wait for your answers.` : 'The agent still waits for your answer.'
    const which = items.length === 1 ? items[0]!.title : ''
    toasts.remove(told)
    told = id
    toasts.add({
      id,
      title: `${pluralizeCount(keys.length, noun)} marked done`,
      description: [which, asked && waits].filter(Boolean).join(' · '),
      icon: 'i-lucide-check',
      actions: [{ label: 'Undo', color: 'neutral', variant: 'outline', onClick: () => void takeBack() }],
    })
    noteUndoOffer(state, { isOpen: () => toasts.toasts.value.some(shown => shown.id === id), takeBack })
  }
  return {
    done(chosen = inbox.inboxCheckedItems.value, noun = 'item') {
      inbox.leaveInboxSelection()
      const items = chosen.filter(({ key }) => inbox.inboxItems.value.some(item => item.key === key))
      if (!items.length) return
      inbox.markInboxDone(items)
      inbox.clearInboxChecked()
      tell(items, noun)
    },
    doneWith(item) {
      inbox.leaveInboxSelection()
      inbox.markInboxDone([item])
      if (isAsked(item)) tell([item], 'item')
    },
  }
}
