import { type Ref, shallowRef } from 'vue'
import type { DropPosition } from '@/model/app/lists.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { workspaceDrag } from '@/store/workspace/panes/pane-drag.ts'

interface Point {
  index: number
  /** Position of the pointer within the row, as a share of the row's height. Negative if it is above the row. */
  share: number
}
interface Place {
  projectId: string
  position: DropPosition
}

type Row = Pick<ExplorerFlatRow, 'depth'> & { item: Pick<ExplorerFlatRow['item'], 'projectId'> }

export function findProjectPlace(
  rows: readonly Row[],
  { index, share }: Point,
  draggedId: string | null,
): Place | null {
  // Rows without a project of their own belong to the project above them. So does the space below the last row.
  const projectId = rows.findLast(({ item }, i) => i <= index && item.projectId)?.item.projectId
  if (!projectId || projectId === draggedId) return null
  const row = rows[index]
  const isAbove = row?.depth === 0 && row.item.projectId === projectId && share <= 0.5
  return { projectId, position: isAbove ? 'before' : 'after' }
}

/** Lets a project be dropped anywhere in a tree: on another project, on a row inside it, between two projects or below all. */
export function useProjectRowReorder(options: {
  rows: () => readonly Row[]
  rowAt: (event: DragEvent) => Point
}): {
  place: Ref<Place | null>
  handlers: Record<'dragenter' | 'dragover' | 'dragleave' | 'drop', (event: DragEvent) => void>
} {
  const { reorderProjects } = useVelmora()
  const place = shallowRef<Place | null>(null)
  const draggedId = () => {
    const drag = workspaceDrag.value
    return drag?.kind === 'explorer' && drag.row === 'project' ? drag.id : null
  }

  function mark(event: DragEvent): void {
    if (!draggedId()) return
    place.value = findProjectPlace(options.rows(), options.rowAt(event), draggedId())
    if (place.value) event.preventDefault()
  }
  return {
    place,
    handlers: {
      // Handle `dragenter` as well: when the pointer comes from another element, there is no `dragover` at first.
      dragenter: mark,
      dragover: mark,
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
