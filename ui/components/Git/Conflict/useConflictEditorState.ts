import type { GitConflictFile } from '@shared/contract/git.ts'
import { computed, type ComputedRef, readonly, type Ref, ref, shallowRef, watch } from 'vue'
import {
  type ConflictChoice,
  type ConflictHunk,
  conflictMergedLineHighlights,
  conflictSideKey,
  type ConflictSide,
  findLoadedHunks,
  hasConflictMarkers,
  type LineHighlight,
  parseConflictHunks,
  replaceConflictSide,
  resolveAllConflictHunks,
  resolveConflictHunk,
} from '@/model/git/conflict-hunks.ts'

export interface ConflictEditorState {
  editorText: Ref<string>
  activeHunkIndex: Readonly<Ref<number | null>>
  loadedText: ComputedRef<string>
  /** Changes whenever a file is loaded. */
  session: Readonly<Ref<number>>
  dirty: ComputedRef<boolean>
  hunks: ComputedRef<ConflictHunk[]>
  /** For each conflict in `hunks`, the same conflict in the loaded text. */
  loadedHunks: ComputedRef<(ConflictHunk | undefined)[]>
  activeHunk: ComputedRef<ConflictHunk | null>
  mergedLineHighlights: ComputedRef<LineHighlight[]>
  hasMarkers: ComputedRef<boolean>
  /** Number of conflicts in which neither side was removed. */
  countUndecided: () => number
  /** Moves to another conflict. After the last one comes the first, and the other way round. */
  moveConflict: (delta: number) => void
  selectHunk: (index: number) => void
  applyHunkChoice: (index: number, choice: ConflictChoice) => void
  /** Removes one side of a conflict, or keeps it as it is. Once both sides are decided, the conflict is resolved. */
  editHunkSide: (index: number, side: ConflictSide, action: 'apply' | 'remove') => void
  applyAllHunks: (choice: ConflictChoice) => void
  /** Keys of the sides that the person has chosen to keep, while the other side is still undecided. */
  keptSides: ComputedRef<ReadonlySet<string>>
}

export function useConflictEditorState(
  file: () => GitConflictFile | null,
  /** Returns the edited text from before the window was closed, if there is one. */
  findDraft: (loaded: string) => string | null = () => null,
): ConflictEditorState {
  const editorText = ref('')
  const activeHunkIndex = ref<number | null>(null)
  const session = ref(0)
  const loadedText = computed(() => {
    const { worktreeText, oursText, theirsText } = file() ?? {}
    return worktreeText ?? oursText ?? theirsText ?? ''
  })
  const hunks = computed(() => parseConflictHunks(editorText.value))
  const loadedHunks = computed(() => findLoadedHunks(loadedText.value, editorText.value))

  // Sides that the person has chosen to keep. Their keys contain the conflict's index in the loaded text, which never changes.
  const kept = shallowRef<ReadonlySet<string>>(new Set())
  const takenOut = new Map<string, readonly string[]>()
  watch(
    file,
    () => {
      kept.value = new Set()
      takenOut.clear()
      editorText.value = findDraft(loadedText.value) ?? loadedText.value
      activeHunkIndex.value = hunks.value.length ? 0 : null
      session.value++
    },
    { immediate: true },
  )
  watch(hunks, ({ length }) => {
    const active = activeHunkIndex.value
    if (!length) activeHunkIndex.value = null
    else if (active === null || active >= length) activeHunkIndex.value = length - 1
  })
  function change(text: string, active: number): void {
    editorText.value = text
    activeHunkIndex.value = hunks.value.length ? Math.min(active, hunks.value.length - 1) : null
  }

  // Whether a line was removed. Deleting its words by hand may leave an empty line, which also counts.
  const isTakenOut = (before = '', now: string) => before.trim() !== '' && now.trim() === ''
  /** The lines of a removed side, including edits made before it was removed. */
  const linesBefore = (loaded: ConflictHunk, side: ConflictSide) =>
    takenOut.get(conflictSideKey(loaded.index, side)) ?? loaded[side].split('\n')
  /** Restores the lines of a removed side if the person chooses this side again. */
  function bringBack(text: string, index: number, choice: ConflictChoice): string {
    const loaded = loadedHunks.value[index]
    return (['ours', 'theirs'] as const).reduce((now, side) => {
      const isWanted = choice === 'both' || choice === side
      return loaded && isWanted && isTakenOut(loaded[side], hunks.value[index]![side])
        ? replaceConflictSide(now, index, side, linesBefore(loaded, side))
        : now
    }, text)
  }

  return {
    keptSides: computed(() => {
      const found = hunks.value.flatMap(({ index }) => {
        const loaded = kept.value.size ? loadedHunks.value[index] : null
        return (['ours', 'theirs'] as const)
          .filter(side => loaded && kept.value.has(conflictSideKey(loaded.index, side)))
          .map(side => conflictSideKey(index, side))
      })
      return new Set(found)
    }),
    editorText,
    activeHunkIndex: readonly(activeHunkIndex),
    loadedText,
    session: readonly(session),
    dirty: computed(() => editorText.value !== loadedText.value),
    hunks,
    loadedHunks,
    activeHunk: computed(() => hunks.value[activeHunkIndex.value ?? -1] ?? null),
    mergedLineHighlights: computed(() => conflictMergedLineHighlights(hunks.value, activeHunkIndex.value)),
    hasMarkers: computed(() => hasConflictMarkers(editorText.value)),
    countUndecided: () =>
      hunks.value.filter(({ index, ours, theirs }) => {
        const loaded = loadedHunks.value[index]
        return !isTakenOut(loaded?.ours, ours) && !isTakenOut(loaded?.theirs, theirs)
      }).length,
    moveConflict(delta) {
      const { length } = hunks.value
      activeHunkIndex.value = length ? ((activeHunkIndex.value ?? 0) + delta + length) % length : null
    },
    selectHunk: index => void (activeHunkIndex.value = index),
    applyHunkChoice: (index, choice) =>
      change(resolveConflictHunk(bringBack(editorText.value, index, choice), index, choice), index),
    editHunkSide(index, side, action) {
      const hunk = hunks.value[index]
      const loaded = loadedHunks.value[index]
      if (!hunk || !loaded) return
      const other = side === 'ours' ? 'theirs' : 'ours'
      const [key, otherKey] = [conflictSideKey(loaded.index, side), conflictSideKey(loaded.index, other)]
      const isOut = isTakenOut(loaded[side], hunk[side])
      const isOtherOut = isTakenOut(loaded[other], hunk[other])
      const sides = new Set(kept.value)
      const isKept = action === 'apply' && (isOut || !sides.has(key))
      if (isKept) sides.add(key)
      else sides.delete(key)

      let text = editorText.value
      if (isKept && isOut) text = replaceConflictSide(text, index, side, linesBefore(loaded, side))
      if (action === 'remove') {
        if (!isOut) takenOut.set(key, hunk[`${side}LineCount`] ? hunk[side].split('\n') : [])
        text = replaceConflictSide(text, index, side, [])
      }
      if ((isKept || action === 'remove') && (isOtherOut || sides.has(otherKey))) {
        const choice = isOtherOut ? side : action === 'remove' ? other : 'both'
        text = resolveConflictHunk(text, index, choice)
        sides.delete(key)
        sides.delete(otherKey)
      }
      kept.value = sides
      if (text !== editorText.value) change(text, index)
    },
    applyAllHunks(choice) {
      const whole = hunks.value.reduce((text, { index }) => bringBack(text, index, choice), editorText.value)
      change(resolveAllConflictHunks(whole, choice), 0)
    },
  }
}
