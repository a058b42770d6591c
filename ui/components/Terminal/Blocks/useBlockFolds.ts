/*
 * Tracks which blocks of a terminal are folded, using a stored set that is written through `folds`
 * and a temporary set of blocks shown in spite of their fold. `foldedIds` is the stored set minus
 * the revealed one, so a block can be opened for a moment without changing what is written. Both
 * sets are replaced instead of mutated, because `stored` is shallow and would not notice a change
 * inside its set.
 */
import { computed, type ComputedRef, ref, shallowRef, watch } from 'vue'
import type { TerminalBlockSource } from './useTerminalBlockStream.ts'

export interface FoldPersistence {
  read: () => string[]
  write: (blockIds: readonly string[]) => void
}
export interface BlockFolds {
  foldedIds: ComputedRef<ReadonlySet<string>>
  toggleFold: (blockId: string) => void
  foldOthers: (blockId: string) => void
  unfoldAll: () => void
  /** Unfolds a block until `concealRevealed` is called. Returns whether it was folded. */
  reveal: (blockId: string) => boolean
  concealRevealed: () => void
}

export function useBlockFolds(stream: TerminalBlockSource, folds: FoldPersistence): BlockFolds {
  const stored = shallowRef<ReadonlySet<string>>(new Set(folds.read()))
  const revealed = ref<ReadonlySet<string>>(new Set())
  const foldedIds = computed(() => new Set([...stored.value].filter(id => !revealed.value.has(id))))

  function store(ids: Iterable<string>): void {
    stored.value = new Set(ids)
    folds.write([...stored.value])
  }
  // When the output is loaded again, forget the folds of blocks that no longer exist.
  watch(stream.seeds, () => {
    const there = new Set(stream.blocks.value.map(({ id }) => id))
    const left = [...stored.value].filter(id => there.has(id))
    // An empty block list leaves the folds alone. With a and b stored and only b present, `left`
    // is [b], and its shorter length causes one write.
    if (there.size && left.length !== stored.value.size) store(left)
  })
  return {
    foldedIds,
    toggleFold(blockId) {
      // A revealed block is still in `stored`, so toggling it only ends the reveal. It is folded
      // again without a write.
      if (revealed.value.has(blockId)) {
        revealed.value = new Set([...revealed.value].filter(id => id !== blockId))
        return
      }
      const next = new Set(stored.value)
      if (!next.delete(blockId)) next.add(blockId)
      store(next)
    },
    foldOthers(blockId) {
      revealed.value = new Set()
      store(stream.blocks.value.map(({ id }) => id).filter(id => id !== blockId))
    },
    unfoldAll() {
      revealed.value = new Set()
      store([])
    },
    reveal(blockId) {
      if (!foldedIds.value.has(blockId)) return false
      revealed.value = new Set([...revealed.value, blockId])
      return true
    },
    concealRevealed() {
      revealed.value = new Set()
    },
  }
}
