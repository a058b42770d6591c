/*
 * Turns a card drag into a workspace drag once the pointer leaves the board, and back when it
 * returns or the drag ends. `leave` starts two drags from the same task, one with a pane binding
 * and one with context for a prompt, and `enter` and `end` stop both. The flag `isOut` keeps
 * starts and stops paired, however often the events fire.
 */
import { createTaskBinding } from '@shared/workspace/pane-binding-factories.ts'
import { createTaskAiContext } from '@/model/tasks/task-ai-context.ts'
import { findTaskById } from '@/model/tasks/task-changes.ts'
import { formatTaskLabel } from '@/model/tasks/task-display.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { announcePaneContextDrag, endPaneContextDrag } from '@/store/workspace/routing/pane-context-drag.ts'
import { endWorkspaceDrag, startWorkspaceDrag } from '@/store/workspace/panes/pane-drag.ts'
import { useTaskSizes } from '../Common/useTaskSizes.ts'
import { currentTaskDrag } from './task-drag.ts'

/** Lets a card be dropped outside of its board: as a pane that shows the task, or as a reference in a prompt. */
export function useTaskBoardDragOut(
  root: () => HTMLElement | null,
  source: () => PaneAddress,
): { leave: (event: DragEvent) => void; enter: () => void; end: () => void } {
  const { tasks } = useVelmora().state
  const { sizes } = useTaskSizes()
  let isOut = false
  function clearTaskDragOut(): void {
    if (!isOut) return
    isOut = false
    endWorkspaceDrag()
    endPaneContextDrag()
  }
  return {
    enter: clearTaskDragOut,
    end: clearTaskDragOut,
    leave({ relatedTarget }) {
      const task = findTaskById(tasks, currentTaskDrag()?.taskId ?? '')
      // Moving between elements inside the board also fires leave events, so these are ignored. A
      // null `relatedTarget`, as when the pointer leaves the window, isn't contained in the board
      // and counts as out.
      if (!task || isOut || root()?.contains(relatedTarget as Node | null)) return
      isOut = true
      const binding = createTaskBinding(task.projectId, task.id, formatTaskLabel(task))
      startWorkspaceDrag(null, { kind: 'binding', binding }, root())
      announcePaneContextDrag(createTaskAiContext(tasks, task, source(), sizes.value))
    },
  }
}
