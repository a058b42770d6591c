import { type BlockList, type BlockListItem, findItemAt } from './block-list-items.ts'
import type { HeldTerminalBlock } from './held-block.ts'
import type { BlockRows } from './packed-rows.ts'

/** A point in the list of blocks. */
export interface BlockPosition {
  blockId: string
  /** Of the output; null in the header. */
  row: number | null
  /** In letters from the start of the row. */
  offset: number
}

/** Where a point of the page lies in the list; null beside it. */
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

/** The item of the list in which a point lies; -1 where it shows no such place. */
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
 * What is selected between two points, also where the list has drawn nothing by now. Null when it can't be told, such as for rows
 * that haven't been made.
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
    // Before its rows were made, the list could only guess their number.
    const isWhole = items[first + index + 1]?.blockId !== item.blockId
    const to = first + index === last ? end.row! : Math.min(isWhole ? Infinity : item.rowEnd, rows.length) - 1
    for (let row = from; row <= to; row++) {
      const isFirst = index === 0 && row === from
      const isLast = first + index === last && row === to
      const text = rows.textAt(row).slice(isFirst ? start.offset : 0, isLast ? end.offset : undefined)
      // A line that goes on in the next row is one line.
      const goesOn = rows.isWrapped(row) && before === `${block.id}:${row - 1}`
      parts.push(parts.length && !goesOn ? `\n${text}` : text)
      before = `${block.id}:${row}`
    }
  }
  return parts.join('')
}
