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
      // The kept card may be in another column than the focused one, so it doesn't decide.
      newTask(status && takesNew(status) ? status : undefined)
      return true
    },
  }
  // Board shortcuts work from a text field of a task that covers the board, too.
  const handleShortcut = useLocalShortcuts('taskBoard', commands, { treatAsNonEditable: true })
  async function focusCard(taskId: string | undefined, options?: FocusOptions): Promise<boolean> {
    if (!taskId) return false
    keptCardId.value = taskId
    const find = () => root()?.querySelector<HTMLElement>(`[data-task-card="${CSS.escape(taskId)}"]`)
    await nextTick()
    const focusedBefore = document.activeElement
    // When the board becomes visible, its columns are collapsed until it is measured.
    for (let frame = 0; frame < 3 && !find(); frame++) await new Promise(requestAnimationFrame)
    const card = find()
    if (document.activeElement === focusedBefore) card?.focus(options)
    // The browser doesn't scroll to elements that are partly visible.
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
  /** The card now at this position, or else the last one of the nearest column. */
  function findNeighbour({ column, row }: { column: number; row: number }): string | undefined {
    const nearestColumn = columns()
      .map(({ tasks }, index) => ({ tasks, distance: Math.abs(index - column) }))
      .filter(({ tasks }) => tasks.length)
      .toSorted((a, b) => a.distance - b.distance)[0]
    return (nearestColumn?.tasks[row] ?? nearestColumn?.tasks.at(-1))?.id
  }
  // If the focused card is moved or deleted, the focus would be lost.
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
      // Set before focusing, so that `focusLastCard` uses it as well.
      keptCardId.value = next ?? null
      // An open menu or dialog returns the focus to the board later, and the board passes it to the kept card.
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
      // An open task may cover the board.
      const isOnBoard = !card.closest('[data-shortcut-scope="taskPane"]')
      if (isOnBoard && keyEventMatchesBinding(event, 'Mod+F')) {
        event.preventDefault()
        focusFilter()
        return
      }
      const { altKey, ctrlKey, key, metaKey, shiftKey } = event
      const isPlainArrow = key.startsWith('Arrow') && !(altKey || ctrlKey || metaKey || shiftKey)
      // The pane itself has the focus until the cards are loaded, and after a task was created.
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
