import { pluralizeCount } from '@shared/count-text.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useInboxWayBack } from './useInboxWayBack.ts'

/** Not answered by that: its agent stands still until it is. */
const isAsked = ({ kind }: InboxItem) => ['aiPermission', 'aiQuestion', 'aiPlan'].includes(kind)

export interface InboxDone {
  /** Marks several items done at once, which can be taken back for a while. */
  done: (items?: readonly InboxItem[], noun?: string) => void
  /** The same for one, whatever else is marked. */
  doneWith: (item: InboxItem) => void
}
/** Only the last one is told: who goes through the list would soon have it covered. "Done today" has the others. */
let told = ''
export function useInboxDone(): InboxDone {
  const inbox = useInbox()
  const toasts = useToastQueue()
  const noteStep = useInboxWayBack()
  /** Gives the way back. */
  function mark(items: readonly InboxItem[], toastId: string): () => void {
    const keys = items.map(({ key }) => key)
    inbox.markInboxDone(items)
    return noteStep({
      keys,
      isAway: key => inbox.triage.value.resolved[key]?.reason === 'markedDone',
      bringBack() {
        toasts.remove(toastId)
        inbox.undoInboxDone(keys)
      },
      isTold: () => toasts.toasts.value.some(({ id }) => id === toastId),
    })
  }
  function markAndTell(items: readonly InboxItem[], noun: string): void {
    const id = crypto.randomUUID()
    const takeBack = mark(items, id)
    const asked = items.filter(isAsked).length
    const waits =
      asked > 1 ? `${asked} agents still wait for your answers.` : 'The agent still waits for your answer.'
    const which = items.length === 1 ? items[0]!.title : ''
    toasts.remove(told)
    told = id
    toasts.add({
      id,
      title: `${pluralizeCount(items.length, noun)} marked done`,
      description: [which, asked && waits].filter(Boolean).join(' · '),
      icon: 'i-lucide-check',
      actions: [{ label: 'Undo', color: 'neutral', variant: 'outline', onClick: takeBack }],
    })
  }
  /** Who marks another row goes on with what they are at. */
  function leave(items: readonly InboxItem[]): void {
    if (items.some(({ key }) => key === inbox.selectedInboxKey.value)) inbox.leaveInboxSelection()
  }
  return {
    done(chosen = inbox.inboxCheckedItems.value, noun = 'item') {
      leave(chosen)
      const items = chosen.filter(({ key }) => inbox.inboxItems.value.some(item => item.key === key))
      if (!items.length) return
      markAndTell(items, noun)
      inbox.clearInboxChecked()
    },
    doneWith(item) {
      leave([item])
      markAndTell([item], 'item')
    },
  }
}
