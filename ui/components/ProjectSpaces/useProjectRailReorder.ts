import { type Ref, shallowRef, watch } from 'vue'
import type { DropPosition } from '@/model/app/lists.ts'
import { insertionIndexAt, insertionTarget, isSamePlace } from '@/model/workspace/tabs/tab-strip-geometry.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { workspaceDrag } from '@/store/workspace/panes/pane-drag.ts'

interface Destination {
  projectId: string
  placement: DropPosition
}
export interface ProjectRailReorder {
  destination: Readonly<Ref<Destination | null>>
  dragover: (event: DragEvent) => void
  dragleave: (event: DragEvent) => void
  drop: (event: DragEvent) => void
  scroll: () => void
}

export function useProjectRailReorder(section: Readonly<Ref<HTMLElement | null>>): ProjectRailReorder {
  const { spaceProjects, reorderProjects } = useVelmora()
  const destination = shallowRef<Destination | null>(null)
  let pointerY = 0

  function draggedId(): string | null {
    const drag = workspaceDrag.value
    const id = drag?.kind === 'explorer' && drag.row === 'project' ? drag.id : null
    return spaceProjects.value.some(project => project.id === id) ? id : null
  }
  function resolve(): void {
    const dragged = draggedId()
    const tiles = [...(section.value?.querySelectorAll<HTMLElement>('[data-rail-project]') ?? [])]
    const spans = tiles.map(tile => {
      const { top: start, bottom: end } = tile.getBoundingClientRect()
      return { id: tile.dataset.railProject!, start, end }
    })
    const ids = spans.map(({ id }) => id)
    const index = insertionIndexAt(pointerY, spans)
    const target = dragged && !isSamePlace(index, dragged, ids) ? insertionTarget(index, ids) : null
    destination.value = target && { projectId: target.targetTabId, placement: target.placement }
  }
  watch([workspaceDrag, spaceProjects], () => (destination.value = null))

  return {
    destination,
    dragover(event) {
      if (!draggedId()) return
      event.preventDefault()
      event.dataTransfer!.dropEffect = 'move'
      pointerY = event.clientY
      resolve()
    },
    dragleave(event) {
      if (!section.value?.contains(event.relatedTarget as Node | null)) destination.value = null
    },
    drop(event) {
      const dragged = draggedId()
      if (!dragged) return
      event.preventDefault()
      const target = destination.value
      destination.value = null
      if (target) reorderProjects(dragged, target.projectId, target.placement)
    },
    scroll() {
      if (destination.value) resolve()
    },
  }
}
