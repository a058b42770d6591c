import { noteUndoOffer } from '@/store/app/undo-toasts.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** An action that removed items from the list, and can be undone. */
interface Step {
  keys: readonly string[]
  isAway: (key: string) => boolean
  bringBack: () => void
  /** Whether a toast offers to undo the action. The undo shortcut then also works while the inbox is closed. */
  isTold?: () => boolean
}
const steps: Step[] = []

/**
 * Lets the person undo actions of the open inbox, the last one first. The returned function records an action, and returns a
 * function that undoes it.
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
    // Selects a restored item, so that the next shortcut applies to it.
    if (inboxOpen.value && back) inbox.setSelectedInboxKey(back.key)
    offer()
  }
  return step => {
    steps.push(step)
    offer()
    return () => takeBack(step)
  }
}
