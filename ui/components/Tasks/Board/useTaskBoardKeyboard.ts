import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import { isContextMenuKey, openContextMenuFromKeyboard } from '@/components/Common/context-menu-key.ts'
import { nextBoardFocus } from '@/model/tasks/board-layout.ts'

const CARD = '[data-task-card]'
const COLUMN = '[data-task-column]'

/** Walks over the cards with the arrow keys, opens their menus and makes new tasks. */
export function useTaskBoardKeyboard({
  root,
  newTask,
}: {
  root: () => HTMLElement | null
  newTask: (status?: string) => void
}): { handleKeydown: (event: KeyboardEvent) => void; focusFirstCard: () => boolean } {
  const handleShortcut = useLocalShortcuts('taskBoard', {
    newTask() {
      const column = document.activeElement?.closest<HTMLElement>(COLUMN)
      newTask(column && root()?.contains(column) ? column.dataset.taskColumn : undefined)
      return true
    },
  })
  return {
    handleKeydown(event) {
      handleShortcut(event)
      const card = event.target as HTMLElement
      if (event.defaultPrevented || !card.matches(CARD)) return
      if (isContextMenuKey(event)) {
        event.preventDefault()
        openContextMenuFromKeyboard(card)
        return
      }
      const columns = [...root()!.querySelectorAll<HTMLElement>(COLUMN)]
      const cards = columns.map(column => [...column.querySelectorAll<HTMLElement>(CARD)])
      const column = cards.findIndex(list => list.includes(card))
      const place = nextBoardFocus(
        event,
        { column, row: cards[column]!.indexOf(card) },
        cards.map(({ length }) => length),
      )
      if (!place) return
      event.preventDefault()
      cards[place.column]![place.row]!.focus()
    },
    focusFirstCard() {
      const card = root()?.querySelector<HTMLElement>(CARD)
      card?.focus()
      return !!card
    },
  }
}
