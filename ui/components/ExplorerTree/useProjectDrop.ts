import { type Ref, shallowRef } from 'vue'
import type { DropPosition } from '@/model/app/lists.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { workspaceDrag } from '@/store/workspace/pane-drag.ts'
import type { TreeRow } from './useTreeKeys.ts'

interface Place {
  projectId: string
  position: DropPosition
}

export function projectIdOf(row: TreeRow | undefined): string | undefined {
  return row?.projectId ?? row?.project?.id
}

/** Lets a project be dropped anywhere in a tree: on another, on what lies in it, between two or below all. */
export function useProjectDrop<T extends TreeRow>(options: {
  rows: () => readonly T[]
  /** The index of the row under the pointer, and how far into its height the pointer is. */
  rowAt: (event: DragEvent) => { index: number; share: number }
}): {
  place: Ref<Place | null>
  handlers: Record<'dragover' | 'dragleave' | 'drop', (event: DragEvent) => void>
} {
  const { reorderProjects } = useVelmora()
  const place = shallowRef<Place | null>(null)
  const draggedId = () => {
    const drag = workspaceDrag.value
    return drag?.kind === 'explorer' && drag.row === 'project' ? drag.id : null
  }

  function find(event: DragEvent): Place | null {
    const rows = options.rows()
    const { index, share } = options.rowAt(event)
    const row = rows[index]
    // Below everything, the last project is meant.
    const projectId = projectIdOf(row ?? rows.findLast(projectIdOf))
    if (!projectId || projectId === draggedId()) return null
    return { projectId, position: row?.depth === 0 && share <= 0.5 ? 'before' : 'after' }
  }
  return {
    place,
    handlers: {
      dragover(event) {
        if (!draggedId()) return
        place.value = find(event)
        if (place.value) event.preventDefault()
      },
      dragleave(event) {
        const { currentTarget: tree, relatedTarget } = event
        if (!(tree as Element).contains(relatedTarget as Node | null)) place.value = null
      },
      drop(event) {
        const [id, target] = [draggedId(), place.value]
        place.value = null
        if (!id || !target) return
        event.preventDefault()
        reorderProjects(id, target.projectId, target.position)
      },
    },
  }
}
