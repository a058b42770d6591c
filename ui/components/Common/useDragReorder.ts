import { type Ref, ref, shallowRef } from 'vue'
import { type DropPosition, horizontalDropPosition, verticalDropPosition } from '@/model/app/lists.ts'

export interface DragReorder {
  draggedKey: Readonly<Ref<string | null>>
  /** Beside which item the dragged one would land. */
  indicator: Readonly<Ref<{ key: string; placement: DropPosition } | null>>
  /** With what is seen beside the pointer, where that isn't what the drag began on. */
  onDragStart: (key: string, event: DragEvent, image?: Element | null) => void
  /** For what enters and what moves. */
  onDragOver: (key: string, event: DragEvent) => void
  /** Of the whole list: within it the mark stays. */
  onDragLeave: (event: DragEvent) => void
  /** Of the whole list, also beside its items. */
  onDrop: (event: DragEvent) => void
  clear: () => void
}

/** Lets the items of a list be dragged into another order. It takes only its own. */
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
