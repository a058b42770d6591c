import { nextTick, type Ref } from 'vue'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import {
  isContextMenuKey,
  openContextMenuFromKeyboard,
} from '@/components/Common/Keyboard/context-menu-key.ts'
import { nextBoardFocus } from '@/model/tasks/board-layout.ts'
import type { TaskColumn } from '@/model/tasks/task-display.ts'

const CARD = '[data-task-card]'
const COLUMN = '[data-task-column]'

/** Walks over the cards with the arrow keys, opens their menus and makes new tasks. */
export function useTaskBoardKeyboard({
  root,
  columns,
  keptCardId,
  newTask,
}: {
  root: () => HTMLElement | null
  columns: () => readonly TaskColumn[]
  keptCardId: Ref<string | null>
  newTask: (status?: string) => void
}): {
  handleKeydown: (event: KeyboardEvent) => void
  focusFirstCard: () => Promise<boolean>
  keepFocusedCard: (event: FocusEvent) => void
} {
  const handleShortcut = useLocalShortcuts('taskBoard', {
    newTask() {
      const column = document.activeElement?.closest<HTMLElement>(COLUMN)
      newTask(column && root()?.contains(column) ? column.dataset.taskColumn : undefined)
      return true
    },
  })
  /** Cards that are out of sight are only made for this. */
  async function focusCard(taskId: string | undefined): Promise<boolean> {
    if (!taskId) return false
    keptCardId.value = taskId
    await nextTick()
    const card = root()?.querySelector<HTMLElement>(`[data-task-card="${CSS.escape(taskId)}"]`)
    card?.focus()
    return !!card
  }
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
      const lists = columns().map(({ tasks }) => tasks)
      const isOwn = ({ id }: { id: string }) => id === card.dataset.taskCard
      const column = lists.findIndex(tasks => tasks.some(isOwn))
      if (column < 0) return
      const place = nextBoardFocus(
        event,
        { column, row: lists[column]!.findIndex(isOwn) },
        lists.map(({ length }) => length),
      )
      if (!place) return
      event.preventDefault()
      void focusCard(lists[place.column]![place.row]!.id)
    },
    focusFirstCard: () => focusCard(columns().find(({ tasks }) => tasks.length)?.tasks[0]!.id),
    keepFocusedCard({ target }) {
      const card = (target as Element).closest<HTMLElement>(CARD)
      if (card) keptCardId.value = card.dataset.taskCard!
    },
  }
}
