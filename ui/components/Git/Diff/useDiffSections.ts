/*
 * Holds which files of a diff are collapsed, forced or shown, and which folded lines are expanded.
 * Changes build a new set or map and assign it, because a shallow ref doesn't notice when its
 * content is altered in place. `keepFiles` drops what is stored for files that are gone.
 */
import { type Ref, shallowRef } from 'vue'
import type { FoldRow } from '@/model/git/diff-types.ts'

type Keys = ReadonlySet<string>

export interface DiffSections {
  collapsedKeys: Readonly<Ref<Keys>>
  /** Names of the lines in expanded folds, by the key of their file. */
  unfolded: Readonly<Ref<ReadonlyMap<string, ReadonlySet<number>>>>
  forcedLargeKeys: Readonly<Ref<Keys>>
  shownDeletedKeys: Readonly<Ref<Keys>>
  setCollapsed: (keys: readonly string[], collapsed: boolean) => boolean
  setFoldExpanded: (fold: FoldRow, expanded: boolean) => void
  forceLarge: (key: string) => void
  showDeleted: (key: string) => void
  keepFiles: (keys: Keys) => void
}

/**
 * Returns whether anything changed. Keys already in the wanted state are filtered out first; if
 * none are left, the ref keeps its old set, and nothing that depends on it runs again.
 */
function setMembers(set: Ref<Keys>, keys: readonly string[], isIn: boolean): boolean {
  const changed = keys.filter(key => set.value.has(key) !== isIn)
  if (!changed.length) return false
  const next = new Set(set.value)
  for (const key of changed)
    if (isIn) next.add(key)
    else next.delete(key)
  set.value = next
  return true
}

export function useDiffSections(): DiffSections {
  const empty = () => shallowRef<Keys>(new Set())
  const [collapsedKeys, forcedLargeKeys, shownDeletedKeys] = [empty(), empty(), empty()]
  const unfolded = shallowRef<ReadonlyMap<string, ReadonlySet<number>>>(new Map())
  return {
    collapsedKeys,
    unfolded,
    forcedLargeKeys,
    shownDeletedKeys,
    setCollapsed: (keys, collapsed) => setMembers(collapsedKeys, keys, collapsed),
    setFoldExpanded({ fileKey, lines }, expanded) {
      // Starts from a copy, so other expanded folds of the file stay open. For a file without an
      // entry, the copy is empty.
      const names = new Set(unfolded.value.get(fileKey))
      for (const name of lines)
        if (expanded) names.add(name)
        else names.delete(name)
      unfolded.value = new Map(unfolded.value).set(fileKey, names)
    },
    forceLarge: key => void setMembers(forcedLargeKeys, [key], true),
    showDeleted: key => void setMembers(shownDeletedKeys, [key], true),
    keepFiles(keys) {
      for (const set of [collapsedKeys, forcedLargeKeys, shownDeletedKeys])
        setMembers(
          set,
          [...set.value].filter(key => !keys.has(key)),
          false,
        )
      const kept = [...unfolded.value].filter(([key]) => keys.has(key))
      // A smaller size means that an entry was dropped. Otherwise the old map stays, which avoids
      // a needless update.
      if (kept.length < unfolded.value.size) unfolded.value = new Map(kept)
    },
  }
}
