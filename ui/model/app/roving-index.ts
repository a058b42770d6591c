export interface RovingOptions {
  orientation?: 'vertical' | 'horizontal'
  /** Whether the arrow keys continue at the other end of the list. */
  wrap?: boolean
  /** Without a page size, Page Up and Page Down do nothing. */
  pageSize?: number
}
type Key = Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

export const hasModifier = ({ altKey, ctrlKey, metaKey, shiftKey }: Key): boolean =>
  altKey || ctrlKey || metaKey || shiftKey

/** The index that a key leads to in a list of `count` items; null if the key does nothing. */
export function rovingIndexForKey(
  event: Key,
  index: number,
  count: number,
  { orientation = 'vertical', pageSize, wrap = false }: RovingOptions = {},
): number | null {
  if (!count || hasModifier(event)) return null
  const step = { vertical: ['ArrowUp', 'ArrowDown'], horizontal: ['ArrowLeft', 'ArrowRight'] }[orientation]
  const { key } = event
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  if (key === 'PageUp') return pageSize ? Math.max(0, index - pageSize) : null
  if (key === 'PageDown') return pageSize ? Math.min(count - 1, index + pageSize) : null
  if (!step.includes(key)) return null
  const next = index + (key === step[0] ? -1 : 1)
  return wrap ? (next + count) % count : Math.min(count - 1, Math.max(0, next))
}

export function nextRowCellIndex(
  boxes: readonly Pick<DOMRect, 'top' | 'left'>[],
  index: number,
  direction: -1 | 1,
): number | null {
  const { left, top } = boxes[index]!
  const ahead = boxes.filter(box => (box.top - top) * direction > 0)
  if (!ahead.length) return null
  const row = Math.min(...ahead.map(box => Math.abs(box.top - top)))
  let nearest: number | null = null
  for (const [i, box] of boxes.entries()) {
    if ((box.top - top) * direction !== row) continue
    if (nearest === null || Math.abs(box.left - left) < Math.abs(boxes[nearest]!.left - left)) nearest = i
  }
  return nearest
}
