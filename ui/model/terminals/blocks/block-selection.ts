import { type BlockList, type BlockListItem, findItemAt } from './block-list-items.ts'
import type { HeldTerminalBlock } from './held-block.ts'
import type { BlockRows } from './packed-rows.ts'

export interface BlockPosition {
  blockId: string
  /** Row of the output; null in the header. */
  row: number | null
  offset: number
}

/** Converts a DOM position; null outside of the blocks. */
export function blockPositionAt(node: Node, offset: number): BlockPosition | null {
  const element = node instanceof Element ? node : node.parentElement
  const block = element?.closest<HTMLElement>('[data-block-id]')
  const blockId = block?.dataset.blockId
  if (!block || !blockId) return null
  if (block.dataset.blockHeader !== undefined) return { blockId, row: null, offset: 0 }
  const line = element!.closest<HTMLElement>('[data-row]')
  if (!line || !/^\d+$/.test(line.dataset.row ?? '')) return null
  const before = document.createRange()
  before.setStart(line, 0)
  before.setEnd(node, offset)
  return { blockId, row: Number(line.dataset.row), offset: before.toString().length }
}

/** Index of the list item that contains a position; -1 if there is none. */
export function findItemOf(items: readonly BlockListItem[], { blockId, row }: BlockPosition): number {
  return items.findIndex(
    item =>
      item.blockId === blockId &&
      (row === null
        ? item.kind === 'header'
        : item.kind === 'rows' && row >= item.rowStart && row < item.rowEnd),
  )
}

/**
 * The text between two positions. It is read from the blocks, because the list draws only visible rows. Null if rows in between
 * aren't rendered yet.
 */
export function blockSelectionText(
  { items, offsets }: BlockList,
  blocks: { byId: (id: string) => HeldTerminalBlock | null; rowsOf: (block: HeldTerminalBlock) => BlockRows },
  start: BlockPosition,
  end: BlockPosition,
): string | null {
  const [first, last] = [findItemOf(items, start), findItemOf(items, end)]
  if (first < 0 || last < first || findItemAt({ items, offsets }, 0) < 0) return null
  const parts: string[] = []
  let before = ''
  for (const [index, item] of items.slice(first, last + 1).entries()) {
    const block = blocks.byId(item.blockId)
    if (!block || item.kind === 'tail-more') continue
    if (item.kind === 'header') {
      if (block.command) parts.push(`${parts.length ? '\n' : ''}$ ${block.command}`)
      continue
    }
    const rows = blocks.rowsOf(block)
    if (!rows.length) return null
    const from = index === 0 ? start.row! : item.rowStart
    // The rows of a block's last item are read to their end, because its number of rows may have been an estimate.
    const isWhole = items[first + index + 1]?.blockId !== item.blockId
    const to = first + index === last ? end.row! : Math.min(isWhole ? Infinity : item.rowEnd, rows.length) - 1
    for (let row = from; row <= to; row++) {
      const isFirst = index === 0 && row === from
      const isLast = first + index === last && row === to
      const text = rows.textAt(row).slice(isFirst ? start.offset : 0, isLast ? end.offset : undefined)
      // The next row of a wrapped line belongs to the same line.
      const goesOn = rows.isWrapped(row) && before === `${block.id}:${row - 1}`
      parts.push(parts.length && !goesOn ? `\n${text}` : text)
      before = `${block.id}:${row}`
    }
  }
  return parts.join('')
}
