import {
  hasModifier,
  nextRowCellIndex,
  rovingIndexForKey,
  type RovingOptions,
} from '@/model/app/roving-index.ts'

function cellsAround(event: KeyboardEvent, container: HTMLElement | null, selector: string) {
  const cell = event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null
  const cells = [...(container?.querySelectorAll<HTMLElement>(selector) ?? [])]
  const index = cell ? cells.indexOf(cell) : -1
  return index < 0 ? null : { cells, index }
}
function focusInstead(event: KeyboardEvent, element: HTMLElement | undefined): void {
  if (!element) return
  event.preventDefault()
  element.focus()
}

function handleRovingKeydown(
  event: KeyboardEvent,
  container: HTMLElement | null,
  selector: string,
  options: RovingOptions,
): void {
  const found = cellsAround(event, container, selector)
  if (!found) return
  const next = rovingIndexForKey(event, found.index, found.cells.length, options)
  if (next !== null) focusInstead(event, found.cells[next])
}

/** Moves the focus between the cells of a grid: left and right through all cells, up and down by rows. */
export function handleGridKeydown(
  event: KeyboardEvent,
  container: HTMLElement | null,
  selector: string,
): void {
  if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')
    return handleRovingKeydown(event, container, selector, { orientation: 'horizontal', wrap: true })
  const found = cellsAround(event, container, selector)
  if (!found || hasModifier(event)) return
  const boxes = found.cells.map(cell => cell.getBoundingClientRect())
  const next = nextRowCellIndex(boxes, found.index, event.key === 'ArrowUp' ? -1 : 1)
  if (next !== null) focusInstead(event, found.cells[next])
}
