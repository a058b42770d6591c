interface RovingOptions {
  orientation?: 'vertical' | 'horizontal'
  /** Goes on at the other end. */
  wrap?: boolean
  /** How far the page keys lead; without it they mean nothing. */
  pageSize?: number
}

/** Where a key leads in a list of `count` items; null when it means nothing there. */
export function rovingIndexForKey(
  event: Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>,
  index: number,
  count: number,
  { orientation = 'vertical', wrap = false, pageSize }: RovingOptions = {},
): number | null {
  if (!count || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return null
  const clamp = (to: number) => Math.min(count - 1, Math.max(0, to))
  const step = (by: number) => (wrap ? (index + by + count) % count : clamp(index + by))
  const [back, forth] = orientation === 'vertical' ? ['ArrowUp', 'ArrowDown'] : ['ArrowLeft', 'ArrowRight']
  if (event.key === back) return step(-1)
  if (event.key === forth) return step(1)
  if (event.key === 'Home') return 0
  if (event.key === 'End') return count - 1
  if (!pageSize) return null
  if (event.key === 'PageUp') return clamp(index - pageSize)
  return event.key === 'PageDown' ? clamp(index + pageSize) : null
}
