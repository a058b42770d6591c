/*
 * Handles drag and drop for one row of a list that can be reordered. Each row has its own instance
 * and drop position, while the ID of the dragged row is shared between them. Dragging over a row
 * sets the position, and the drop passes source, target and position to `move`. An empty row ID
 * turns all of it off.
 */
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'
import { type DropPosition, verticalDropPosition } from '@/model/app/lists.ts'

export interface RowReorderDrag {
  draggable: ComputedRef<boolean>
  placement: Ref<DropPosition | null>
  onDragStart: (event: DragEvent) => void
  onDragEnd: () => void
  onDragOver: (event: DragEvent) => boolean
  onDragLeave: (event: DragEvent) => void
  onDrop: (event: DragEvent) => void
}

export function useRowReorderDrag(options: {
  id: () => string
  draggedId: Ref<string | null>
  /** Returns the row below the pointer. Its upper and lower half determine the drop position. */
  target: () => Element | null
  accepts: (event: DragEvent) => boolean
  write: (event: DragEvent, id: string) => void
  read: (event: DragEvent) => string
  move: (from: string, to: string, placement: DropPosition) => void
}): RowReorderDrag {
  const { draggedId, id } = options
  const placement = ref<DropPosition | null>(null)
  const end = () => {
    draggedId.value = null
    placement.value = null
  }
  // The drag can end on another row. Watching the shared ID lets each row remove its own drop
  // mark.
  watch(draggedId, dragged => dragged ?? (placement.value = null))
  return {
    draggable: computed(() => !!id()),
    placement,
    onDragStart(event) {
      if (!id() || !event.dataTransfer) return
      draggedId.value = id()
      event.dataTransfer.effectAllowed = 'move'
      options.write(event, id())
      // Browsers send no `pointerleave` event during a drag. Send one, because an open tooltip would stay.
      event.target?.dispatchEvent(new PointerEvent('pointerleave'))
    },
    onDragEnd: end,
    onDragOver(event) {
      // Returning before `preventDefault` makes the browser refuse a drop here, which is also how
      // a row rejects itself.
      if (!id() || !options.accepts(event) || draggedId.value === id()) return false
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
      placement.value = verticalDropPosition(event, options.target())
      return true
    },
    onDragLeave({ currentTarget, relatedTarget }) {
      // The event also fires when the pointer enters a child of the row. The mark goes only once
      // the pointer has really left.
      if (!(currentTarget as Node).contains(relatedTarget as Node | null)) placement.value = null
    },
    onDrop(event) {
      if (!id() || !options.accepts(event)) return
      const source = options.read(event) || draggedId.value
      // Source and position must be read before `end`, which resets both.
      const where = placement.value ?? verticalDropPosition(event, options.target())
      end()
      event.preventDefault()
      // Keeps drop handlers of outer elements from handling the same drop.
      event.stopPropagation()
      if (source && source !== id()) options.move(source, id(), where)
    },
  }
}
