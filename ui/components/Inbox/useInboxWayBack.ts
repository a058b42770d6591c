import { noteUndoOffer } from '@/store/app/undo-toasts.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Something that the person sent away from the list. */
interface Step {
  keys: readonly string[]
  isAway: (key: string) => boolean
  bringBack: () => void
  /** Whether a message offers it, which stands outside the inbox, too. */
  isTold?: () => boolean
}
/** The last one at the end. */
const steps: Step[] = []

/**
 * While the inbox is open, its steps are taken back one by one, however long ago they were. Gives the way back from the one
 * that is noted.
 */
export function useInboxWayBack(): (step: Step) => () => void {
  const { inboxOpen, state } = useVelmora()
  const inbox = useInbox()
  const isAway = ({ isAway, keys }: Step) => keys.some(isAway)
  function offer(): void {
    const last = steps.findLast(isAway)
    if (!last) return
    noteUndoOffer(state, {
      isOpen: () => isAway(last) && (inboxOpen.value || last.isTold?.() === true),
      takeBack: async () => takeBack(last),
    })
  }
  function takeBack(step: Step): void {
    if (!steps.includes(step)) return
    steps.splice(steps.indexOf(step), 1)
    step.bringBack()
    const back = inbox.inboxListItems.value.find(({ key }) => step.keys.includes(key))
    // The next key is meant for that one.
    if (inboxOpen.value && back) inbox.setSelectedInboxKey(back.key)
    offer()
  }
  return step => {
    steps.push(step)
    offer()
    return () => takeBack(step)
  }
}
