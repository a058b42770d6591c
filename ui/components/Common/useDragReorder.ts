import { type Ref, ref, shallowRef } from 'vue'
import { type DropPosition, horizontalDropPosition, verticalDropPosition } from '@/model/app/lists.ts'

export interface DragReorder {
  draggedKey: Readonly<Ref<string | null>>
  indicator: Readonly<Ref<{ key: string; placement: DropPosition } | null>>
  /** `image` is the element to show next to the pointer. By default the dragged element itself. */
  onDragStart: (key: string, event: DragEvent, image?: Element | null) => void
  /** Handler for both `dragenter` and `dragover` of an item. */
  onDragOver: (key: string, event: DragEvent) => void
  /** Handler for the whole list. The mark for the new place stays visible as long as the pointer is inside the list. */
  onDragLeave: (event: DragEvent) => void
  /** Handler for the whole list, as something may be dropped into the space between two items. */
  onDrop: (event: DragEvent) => void
  clear: () => void
}

/** Lets the items of a list be reordered by dragging. Items of other lists are ignored. */
export function useDragReorder(options: {
  mimeType: string
  axis: 'x' | 'y'
  onReorder: (dragged: string, target: string, placement: DropPosition) => void
}): DragReorder {
  const draggedKey = ref<string | null>(null)
  const indicator = shallowRef<{ key: string; placement: DropPosition } | null>(null)
  const positionOf = options.axis === 'x' ? horizontalDropPosition : verticalDropPosition

  function clear(): void {
    draggedKey.value = null
    indicator.value = null
  }
  return {
    draggedKey,
    indicator,
    clear,
    onDragStart(key, { dataTransfer }, image) {
      draggedKey.value = key
      if (!dataTransfer) return
      dataTransfer.effectAllowed = 'move'
      dataTransfer.setData(options.mimeType, key)
      if (image) dataTransfer.setDragImage(image, 16, 16)
    },
    onDragOver(key, event) {
      if (draggedKey.value === null) return
      event.preventDefault()
      indicator.value =
        key === draggedKey.value ? null : { key, placement: positionOf(event, event.currentTarget) }
    },
    onDragLeave({ currentTarget, relatedTarget }) {
      if (!(currentTarget as Element).contains(relatedTarget as Node | null)) indicator.value = null
    },
    onDrop(event) {
      const [dragged, target] = [draggedKey.value, indicator.value]
      if (dragged === null) return
      event.preventDefault()
      clear()
      if (target) options.onReorder(dragged, target.key, target.placement)
    },
  }
}
