import { type Ref, ref } from 'vue'
import { useDiffPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import { provideDiffCommands } from './Diff/diff-commands.ts'
import type { GitFileContext } from './git-repository.ts'
import { useGitFileActions } from './useGitFileActions.ts'

interface Viewer {
  focus: () => void
  nextHunk: () => boolean
  previousHunk: () => boolean
  toggleFileCollapsed: (key: string) => void
  setFilesCollapsed: (keys: readonly string[], collapsed: boolean) => boolean
}

/** The next or previous entry. If `key` isn't found, the first or the last one. */
export function adjacentDiffEntry<T extends { key: string }>(
  entries: readonly T[],
  key: string | null,
  step: 1 | -1,
): T | null {
  const at = entries.findIndex(entry => entry.key === key)
  if (at < 0) return (step > 0 ? entries[0] : entries.at(-1)) ?? null
  return entries[at + step] ?? null
}

/** Registers the diff of a pane for the diff shortcuts. Returns what the file picker needs. */
export function useGitDiffPaneHandle(source: {
  entries: () => readonly DiffFileEntry[]
  activeKey: () => string | null
  select: (entry: DiffFileEntry) => unknown
  viewer: () => Viewer | null | undefined
  repository: () => GitFileContext | null
}): { isPickerOpen: Ref<boolean>; jumpTo: (file: DiffFile) => Promise<void> } {
  const { entries, activeKey, select, viewer, repository } = source
  const isPickerOpen = ref(false)
  provideDiffCommands('gitDiff')
  const { openHistory, openBlame } = useGitFileActions(repository)

  const go = (step: 1 | -1) => () => {
    const entry = adjacentDiffEntry(entries(), activeKey(), step)
    if (entry) void select(entry)
    return entry !== null
  }
  const onActiveFile = (open: (path: string) => void) => () => {
    const entry = entries().find(({ key }) => key === activeKey())
    if (!entry || !repository()) return false
    open(entry.file.path)
    return true
  }
  const paneId = usePaneScope()?.paneId
  if (paneId)
    useDiffPaneHandles().register(paneId, {
      kind: 'git',
      nextFile: go(1),
      previousFile: go(-1),
      openFilePicker: () => (isPickerOpen.value = entries().length > 0),
      nextHunk: () => viewer()?.nextHunk() ?? false,
      previousHunk: () => viewer()?.previousHunk() ?? false,
      toggleActiveFileCollapsed() {
        const key = activeKey() ?? entries()[0]?.key
        if (key === undefined || !viewer()) return false
        viewer()!.toggleFileCollapsed(key)
        return true
      },
      setAllFilesCollapsed: collapsed =>
        viewer()?.setFilesCollapsed(
          entries().map(({ key }) => key),
          collapsed,
        ) ?? false,
      openActiveFileHistory: onActiveFile(openHistory),
      blameActiveFile: onActiveFile(openBlame),
    })
  return {
    isPickerOpen,
    async jumpTo(file) {
      const entry = entries().find(known => known.file === file)
      if (!entry) return
      await select(entry)
      viewer()?.focus()
    },
  }
}
