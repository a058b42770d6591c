/** Number of output rows that a list item draws. */
const CHUNK = 64
/** Space above a block's header and below its last row, in pixels. */
export const BLOCK_GAP = 6
const TAIL_ROWS = 12
/** Maximum height of the list in pixels. Browsers clip taller elements. */
const MAX_HEIGHT = 33_000_000

export interface BlockListItem {
  /** Identifies the item's place in the list, so that the item can be found again after a change. */
  id: string
  kind: 'header' | 'tail-more' | 'rows'
  blockId: string
  size: number
  /** Range of rows of a `rows` item. In a `tail-more` item, `rowEnd` is the number of hidden rows. */
  rowStart: number
  rowEnd: number
  last: boolean
}
export interface BlockLayout {
  headerHeight: number
  tailMoreHeight: number
  cellHeight: number
}
export interface ListedBlock {
  id: string
  status: string
  rowCount: number
  folded: boolean
  /** Shows all rows of a failed command instead of only the last ones. */
  expanded: boolean
  /** The running command. The terminal widget below the list shows the rest of its output. */
  live: boolean
}

type Item = Omit<BlockListItem, 'blockId'>

function buildItems(block: ListedBlock, layout: BlockLayout): BlockListItem[] {
  const { id, rowCount, folded, live } = block
  const rows = folded ? 0 : rowCount
  const isOpen = live && !folded
  const hidden = block.status === 'failed' && !block.expanded && rows > TAIL_ROWS ? rows - TAIL_ROWS : 0
  const none = { rowStart: 0, rowEnd: 0, last: false }
  const items: Item[] = [
    {
      ...none,
      id: `${id}:h`,
      kind: 'header',
      size: BLOCK_GAP + layout.headerHeight,
      last: !rows && !isOpen,
    },
  ]
  if (hidden)
    items.push({ ...none, id: `${id}:m`, kind: 'tail-more', size: layout.tailMoreHeight, rowEnd: hidden })
  for (let rowStart = hidden, chunk = 0; rowStart < rows; rowStart += CHUNK, chunk++) {
    const rowEnd = Math.min(rows, rowStart + CHUNK)
    const last = rowEnd === rows && !isOpen
    const size = (rowEnd - rowStart) * layout.cellHeight + (last ? BLOCK_GAP : 0)
    items.push({
      id: `${id}:${hidden ? 't' : 'r'}${chunk}`,
      kind: 'rows',
      size,
      rowStart,
      rowEnd,
      last,
    })
  }
  return items.map(item => ({ ...item, blockId: id }))
}

export interface BlockList {
  items: readonly BlockListItem[]
  /** Top of each item in pixels, and one more entry for the total height. */
  offsets: readonly number[]
}

const isAlike = (one: ListedBlock, other: ListedBlock) =>
  one.status === other.status &&
  one.rowCount === other.rowCount &&
  one.folded === other.folded &&
  one.expanded === other.expanded &&
  one.live === other.live

/** Returns a function that lays out the commands of a terminal as a list. Unchanged commands keep their items. */
export function createBlockListBuilder(): (blocks: readonly ListedBlock[], layout: BlockLayout) => BlockList {
  let known = new Map<string, { block: ListedBlock; items: BlockListItem[] }>()
  let knownLayout = ''
  let last: BlockList = { items: [], offsets: [0] }
  return (blocks, layout) => {
    const now = [layout.headerHeight, layout.tailMoreHeight, layout.cellHeight].join()
    let isSame = now === knownLayout
    if (!isSame) known = new Map()
    knownLayout = now
    const items: BlockListItem[] = []
    for (const block of blocks) {
      const before = known.get(block.id)
      const entry =
        before && isAlike(before.block, block) ? before : { block, items: buildItems(block, layout) }
      isSame &&= entry === before
      if (entry !== before) known.set(block.id, entry)
      for (const item of entry.items) items.push(item)
    }
    if (known.size > blocks.length) {
      isSame = false
      known = new Map(blocks.map(({ id }) => [id, known.get(id)!]))
    }
    if (isSame) return last
    const offsets = [0]
    let height = 0
    for (const { size } of items) offsets.push((height += size))
    // Leave out the oldest items if the list would be taller than a browser can draw.
    const first = height > MAX_HEIGHT ? offsets.findIndex(offset => height - offset <= MAX_HEIGHT) : 0
    const cut = offsets[first]!
    last = first
      ? { items: items.slice(first), offsets: offsets.slice(first).map(offset => offset - cut) }
      : { items, offsets }
    return last
  }
}

/** Index of the item at a distance from the top. */
export function findItemAt({ items, offsets }: BlockList, top: number): number {
  let low = 0
  let high = items.length - 1
  while (low < high) {
    const middle = (low + high + 1) >> 1
    if (offsets[middle]! <= top) low = middle
    else high = middle - 1
  }
  return low
}

export interface StickyHeader {
  blockId: string
  /** First visible row below the header, counted from 1, and the number of rows. */
  line: number
  total: number
  /** Negative offset by which the end of the block pushes its header up. */
  shift: number
}

/** The header that sticks to the top while its block's rows scroll past; null if there is none. */
export function stickyHeaderPosition(
  list: BlockList,
  {
    scrollTop,
    cellHeight,
    headerHeight,
    live,
  }: {
    scrollTop: number
    cellHeight: number
    headerHeight: number
    /** The part of the running command that is shown below the list. */
    live: { height: number; rows: number }
  },
): StickyHeader | null {
  const { items, offsets } = list
  if (scrollTop <= 0 || !items.length) return null
  const end = offsets.at(-1)!
  const at = findItemAt(list, scrollTop)
  const item = items[at]!
  const isInLive = scrollTop >= end && live.height > 0
  if (item.kind !== 'rows' && !isInLive) return null
  let last = at
  while (items[last + 1]?.blockId === item.blockId) last++
  const isLast = last === items.length - 1
  const total = (items[last]!.kind === 'rows' ? items[last]!.rowEnd : 0) + (isLast ? live.rows : 0)
  const blockEnd = offsets[last + 1]! + (isLast ? live.height : 0)
  const point = scrollTop + headerHeight
  const below = items[findItemAt(list, point)]!
  const isInRows = below.kind === 'rows' && below.blockId === item.blockId && point < end
  const line = isInRows
    ? below.rowStart + Math.ceil((point - offsets[findItemAt(list, point)]!) / cellHeight) + 1
    : total
  return {
    blockId: item.blockId,
    line: Math.min(line, total),
    total,
    shift: Math.min(0, blockEnd - scrollTop - headerHeight),
  }
}
