import { type Ref, shallowRef } from 'vue'

type Keys = ReadonlySet<string>

export interface DiffSections {
  collapsedKeys: Readonly<Ref<Keys>>
  /** IDs of the expanded folds. Each begins with the key of its file. */
  expandedFoldIds: Readonly<Ref<Keys>>
  forcedLargeKeys: Readonly<Ref<Keys>>
  shownDeletedKeys: Readonly<Ref<Keys>>
  setCollapsed: (keys: readonly string[], collapsed: boolean) => boolean
  toggleFold: (id: string) => void
  expandFold: (id: string) => void
  forceLarge: (key: string) => void
  showDeleted: (key: string) => void
  keepFiles: (keys: Keys) => void
}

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
/** Key of the file to which a fold belongs. It may contain `::` itself, so cut at the last one. */
export const foldFileKey = (foldId: string): string => foldId.slice(0, foldId.lastIndexOf('::'))

export function useDiffSections(): DiffSections {
  const empty = () => shallowRef<Keys>(new Set())
  const [collapsedKeys, expandedFoldIds, forcedLargeKeys, shownDeletedKeys] = [
    empty(),
    empty(),
    empty(),
    empty(),
  ]
  return {
    collapsedKeys,
    expandedFoldIds,
    forcedLargeKeys,
    shownDeletedKeys,
    setCollapsed: (keys, collapsed) => setMembers(collapsedKeys, keys, collapsed),
    toggleFold: id => void setMembers(expandedFoldIds, [id], !expandedFoldIds.value.has(id)),
    expandFold: id => void setMembers(expandedFoldIds, [id], true),
    forceLarge: key => void setMembers(forcedLargeKeys, [key], true),
    showDeleted: key => void setMembers(shownDeletedKeys, [key], true),
    keepFiles(keys) {
      for (const set of [collapsedKeys, forcedLargeKeys, shownDeletedKeys])
        setMembers(
          set,
          [...set.value].filter(key => !keys.has(key)),
          false,
        )
      setMembers(
        expandedFoldIds,
        [...expandedFoldIds.value].filter(id => !keys.has(foldFileKey(id))),
        false,
      )
    },
  }
}
