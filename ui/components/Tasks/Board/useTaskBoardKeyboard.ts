import { nextTick, type Ref, watch } from 'vue'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { useLocalShortcuts } from '@/commands/shortcuts/local-shortcuts.ts'
import {
  isContextMenuKey,
  openContextMenuFromKeyboard,
} from '@/components/Common/Keyboard/context-menu-key.ts'
import { isKeyboardFree } from '@/components/Common/Keyboard/keyboard-return.ts'
import { nextBoardFocus } from '@/model/tasks/board-layout.ts'
import type { TaskColumn } from '@/model/tasks/task-display.ts'
import { announce } from '@/platform/announcer.ts'
import type { TaskDropTarget } from './useTaskBoardActions.ts'

const CARD = '[data-task-card]'
const COLUMN = '[data-task-column]'

export function useTaskBoardKeyboard({
  root,
  columns,
  keptCardId,
  newTask,
  takesNew,
  dropTask,
  focusFilter,
}: {
  root: () => HTMLElement | null
  columns: () => readonly TaskColumn[]
  keptCardId: Ref<string | null>
  newTask: (status?: string) => void
  takesNew: (status: string) => boolean
  dropTask: (drop: TaskDropTarget) => void
  focusFilter: () => void
}): {
  handleKeydown: (event: KeyboardEvent) => void
  focusLastCard: (options?: FocusOptions) => Promise<boolean>
  keepFocusedCard: (event: FocusEvent) => void
} {
  const commands = {
    newTask() {
      const column = document.activeElement?.closest<HTMLElement>(COLUMN)
      const status = column && root()?.contains(column) ? column.dataset.taskColumn : undefined
      // Use the column that has the focus, which may not be the one with the last used card.
      newTask(status && takesNew(status) ? status : undefined)
      return true
    },
  }
  // A task can cover the board. The board's shortcuts also work in its text fields.
  const handleShortcut = useLocalShortcuts('taskBoard', commands, { treatAsNonEditable: true })
  async function focusCard(taskId: string | undefined, options?: FocusOptions): Promise<boolean> {
    if (!taskId) return false
    keptCardId.value = taskId
    const find = () => root()?.querySelector<HTMLElement>(`[data-task-card="${CSS.escape(taskId)}"]`)
    await nextTick()
    const focusedBefore = document.activeElement
    // When the board has just become visible, its columns have no cards until it is measured. Wait for this.
    for (let frame = 0; frame < 3 && !find(); frame++) await new Promise(requestAnimationFrame)
    const card = find()
    if (document.activeElement === focusedBefore) card?.focus(options)
    // When a card is focused, the browser doesn't scroll if a part of it is already visible.
    if (!options?.preventScroll) card?.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    return !!card
  }
  /** Alt+Shift+ArrowUp and ArrowDown move the card, as with projects in the explorer. */
  function moveCard({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent, taskId: string): boolean {
    const by = { ArrowUp: -1, ArrowDown: 1 }[key]
    if (!by || !altKey || !shiftKey || ctrlKey || metaKey) return false
    const column = columns().find(({ tasks }) => tasks.some(({ id }) => id === taskId))
    const row = column?.tasks.findIndex(({ id }) => id === taskId) ?? -1
    const [task, target] = [column?.tasks[row], column?.tasks[row + by]]
    if (!column || !task || !target) return true
    dropTask({
      dragged: { taskId, projectId: task.projectId },
      status: column.status.id,
      targetId: target.id,
      placement: by < 0 ? 'before' : 'after',
    })
    announce(`${row + by + 1} of ${column.tasks.length}`)
    return true
  }

  const placeOf = (taskId: string | null) => {
    const column = columns().findIndex(({ tasks }) => tasks.some(({ id }) => id === taskId))
    const row = columns()[column]?.tasks.findIndex(({ id }) => id === taskId) ?? -1
    return column < 0 ? null : { column, row }
  }
  /** Returns the card that is now at this position. If there is none, returns the last one of the nearest column. */
  function findNeighbour({ column, row }: { column: number; row: number }): string | undefined {
    const nearestColumn = columns()
      .map(({ tasks }, index) => ({ tasks, distance: Math.abs(index - column) }))
      .filter(({ tasks }) => tasks.length)
      .toSorted((a, b) => a.distance - b.distance)[0]
    return (nearestColumn?.tasks[row] ?? nearestColumn?.tasks.at(-1))?.id
  }
  // If the last used card is moved or deleted, focus it in its new place or focus the next one.
  watch(
    () => [keptCardId.value, placeOf(keptCardId.value)] as const,
    ([taskId, place], [taskBefore, before]) => {
      if (!taskId || taskId !== taskBefore || !before || !root()?.checkVisibility()) return
      if (place?.column === before.column && place.row === before.row) return
      const column = columns()[place?.column ?? before.column]
      const number = place && column?.tasks[place.row]?.number
      if (place && place.column !== before.column && column)
        announce(`#${number} moved to ${column.status.label}.`)
      const next = place ? taskId : findNeighbour(before)
      // Set this first, because `focusLastCard` may be called before the card has the focus.
      keptCardId.value = next ?? null
      // If a menu or dialog is open, leave the focus there. When it closes, the board focuses this card.
      if (isKeyboardFree()) void focusCard(next)
    },
    { flush: 'post' },
  )
  const focusLastCard = (options?: FocusOptions) => {
    const isListed = keptCardId.value && placeOf(keptCardId.value)
    return focusCard(
      isListed ? keptCardId.value! : columns().find(({ tasks }) => tasks.length)?.tasks[0]!.id,
      options,
    )
  }
  return {
    handleKeydown(event) {
      handleShortcut(event)
      const card = event.target as HTMLElement
      if (event.defaultPrevented) return
      // Whether the key was pressed on the board, and not in a task that covers it.
      const isOnBoard = !card.closest('[data-shortcut-scope="taskPane"]')
      if (isOnBoard && keyEventMatchesBinding(event, 'Mod+F')) {
        event.preventDefault()
        focusFilter()
        return
      }
      const { altKey, ctrlKey, key, metaKey, shiftKey } = event
      const isPlainArrow = key.startsWith('Arrow') && !(altKey || ctrlKey || metaKey || shiftKey)
      // Until the cards are loaded, and after a task was created, the pane has the focus. An arrow key leads to a card.
      if (card === event.currentTarget && isPlainArrow) {
        event.preventDefault()
        void focusLastCard()
      }
      if (!card.matches(CARD)) return
      if (isContextMenuKey(event)) {
        event.preventDefault()
        openContextMenuFromKeyboard(card)
        return
      }
      if (moveCard(event, card.dataset.taskCard!)) return event.preventDefault()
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
    focusLastCard,
    keepFocusedCard({ target }) {
      const card = (target as Element).closest<HTMLElement>(CARD)
      if (card) keptCardId.value = card.dataset.taskCard!
    },
  }
}
