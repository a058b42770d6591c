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

/** Walks over the cards with the arrow keys, opens their menus and makes new tasks. */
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
  /** Whether a task can begin in that column without more ado. */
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
      // The last card that was used may stand anywhere.
      newTask(status && takesNew(status) ? status : undefined)
      return true
    },
  }
  // Also from the comment on a task that lies over the board.
  const handleShortcut = useLocalShortcuts('taskBoard', commands, { treatAsNonEditable: true })
  /** Cards that are out of sight are only made for this. */
  async function focusCard(taskId: string | undefined, options?: FocusOptions): Promise<boolean> {
    if (!taskId) return false
    keptCardId.value = taskId
    const find = () => root()?.querySelector<HTMLElement>(`[data-task-card="${CSS.escape(taskId)}"]`)
    await nextTick()
    const holder = document.activeElement
    // A board that comes into sight has its columns folded until it was measured.
    for (let frame = 0; frame < 3 && !find(); frame++) await new Promise(requestAnimationFrame)
    const card = find()
    if (document.activeElement === holder) card?.focus(options)
    // Of itself the page moves for none that is half in sight.
    if (!options?.preventScroll) card?.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    return !!card
  }
  /** Alt+Shift and an arrow moves the card up or down, as with projects in the explorer. */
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
  /** The card that has come into its place, or else the nearest. */
  function findNeighbour({ column, row }: { column: number; row: number }): string | undefined {
    const near = columns()
      .map(({ tasks }, index) => ({ tasks, distance: Math.abs(index - column) }))
      .filter(({ tasks }) => tasks.length)
      .toSorted((a, b) => a.distance - b.distance)[0]
    return (near?.tasks[row] ?? near?.tasks.at(-1))?.id
  }
  // Moved by its menu or deleted, the card takes the keyboard with it into nowhere.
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
      // Whoever asks for the last card meanwhile means its neighbour, too.
      keptCardId.value = next ?? null
      // A menu or question that is still open gives the focus back to the board, which passes it on to this card.
      if (isKeyboardFree()) void focusCard(next)
    },
    { flush: 'post' },
  )
  /** The card on which the person was, or the first one. */
  const focusLastCard = (options?: FocusOptions) => {
    const isThere = keptCardId.value && placeOf(keptCardId.value)
    return focusCard(
      isThere ? keptCardId.value! : columns().find(({ tasks }) => tasks.length)?.tasks[0]!.id,
      options,
    )
  }
  return {
    handleKeydown(event) {
      handleShortcut(event)
      const card = event.target as HTMLElement
      if (event.defaultPrevented) return
      // A task may lie over the board.
      const isOnBoard = !card.closest('[data-shortcut-scope="taskPane"]')
      if (isOnBoard && keyEventMatchesBinding(event, 'Mod+F')) {
        event.preventDefault()
        focusFilter()
        return
      }
      const { altKey, ctrlKey, key, metaKey, shiftKey } = event
      const isPlainArrow = key.startsWith('Arrow') && !(altKey || ctrlKey || metaKey || shiftKey)
      // The pane itself has the keyboard until the cards are there, and after a new task.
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
