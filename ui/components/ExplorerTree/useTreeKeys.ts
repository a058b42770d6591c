import { nextTick, ref, type Ref } from 'vue'

export interface TreeRow {
  id: string
  /** A project's own row is 0. */
  depth: number
  /** Absent where a row holds no others. */
  expanded?: boolean
  /** The project to which the row belongs, in either form; other projects can be dropped beside it. */
  projectId?: string | null
  project?: { id: string }
}
interface TreeOptions<T> {
  rows: () => readonly T[]
  labelOf: (row: T) => string
  reveal: (index: number) => void
  elementOf: (id: string) => HTMLElement | null
  activate: (row: T) => void
  setExpanded: (row: T, expanded: boolean) => void
  /** How many rows are seen at once. */
  pageSize: () => number
}

const TYPING_MS = 700

/** Walking through a tree by keyboard: arrows, Home, End, and the first letters of a name. */
export function useTreeKeys<T extends TreeRow>(
  options: TreeOptions<T>,
): {
  focusedId: Ref<string | null>
  handleKey: (event: KeyboardEvent) => void
  focusRow: (index: number) => Promise<void>
} {
  const focusedId = ref<string | null>(null) as Ref<string | null>
  let typed = ''
  let typedAt = 0

  async function focusRow(index: number): Promise<void> {
    const row = options.rows()[index]
    if (!row) return
    focusedId.value = row.id
    options.reveal(index)
    // The row may only be built once the list has scrolled.
    await nextTick()
    await new Promise(requestAnimationFrame)
    options.elementOf(row.id)?.focus({ preventScroll: true })
  }
  /** The keyboard goes on from where a row was that has made room for others, such as "Show more". */
  async function activateAt(row: T, at: number): Promise<void> {
    options.activate(row)
    await nextTick()
    const now = options.rows().findIndex(({ id }) => id === row.id)
    if (now >= 0 && now !== at) await focusRow(Math.min(now, at))
  }
  function findTyped(from: number, key: string, now: number): number {
    typed = now - typedAt < TYPING_MS ? typed + key : key
    typedAt = now
    const rows = options.rows()
    const start = typed.length > 1 ? from : from + 1
    const order = rows.map((_, i) => (start + i) % rows.length)
    return order.find(i => options.labelOf(rows[i]!).toLowerCase().startsWith(typed.toLowerCase())) ?? -1
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return
    if (event.shiftKey && event.key.length > 1) return
    const rows = options.rows()
    const at = rows.findIndex(({ id }) => id === focusedId.value)
    const row = rows[at]
    const parent = () => {
      for (let i = at - 1; i >= 0; i--) if (rows[i]!.depth < row!.depth) return i
      return at
    }
    const activate = () => {
      if (row) void activateAt(row, at)
    }
    const moves: Record<string, () => number | void> = {
      ArrowDown: () => Math.min(rows.length - 1, at + 1),
      ArrowUp: () => Math.max(0, at - 1),
      PageDown: () => Math.min(rows.length - 1, at + options.pageSize()),
      PageUp: () => Math.max(0, at - options.pageSize()),
      Home: () => 0,
      End: () => rows.length - 1,
      ArrowRight: () => {
        if (row?.expanded === false) options.setExpanded(row, true)
        else if (row?.expanded && (rows[at + 1]?.depth ?? 0) > row.depth) return at + 1
      },
      ArrowLeft: () => {
        if (row?.expanded) options.setExpanded(row, false)
        else if (row) return parent()
      },
      Enter: activate,
      ' ': activate,
    }
    const move = moves[event.key]
    const next = move
      ? move()
      : event.key.length === 1
        ? findTyped(at, event.key, event.timeStamp)
        : undefined
    if (!move && next === undefined) return
    event.preventDefault()
    event.stopPropagation()
    if (typeof next === 'number' && next >= 0) void focusRow(next)
  }
  return { focusedId, handleKey, focusRow }
}
