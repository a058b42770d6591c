/*
 * Connects a diff to the keyboard shortcuts of its pane. createDiffNavigationActions builds the
 * actions from getters, so each press works with the current entries, active file and viewer.
 * useGitDiffPaneHandle adds history and blame, registers everything under the pane's id and hands
 * the file picker back to the caller. Most actions return whether they found something to act on.
 */
import { type Ref, ref } from 'vue'
import { type GitDiffPaneHandle, useDiffPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import { provideDiffCommands } from './Diff/diff-commands.ts'
import type { GitFileContext } from './git-repository.ts'
import { useGitFileActions } from './useGitFileActions.ts'

interface DiffSource {
  entries: () => readonly DiffFileEntry[]
  activeKey: () => string | null
  select: (entry: DiffFileEntry) => unknown
  /**
   * Null or undefined while no diff is shown, for example when a narrow pane shows only the list.
   */
  viewer: () =>
    | {
        focus: () => void
        nextHunk: () => boolean
        previousHunk: () => boolean
        toggleFileCollapsed: (key: string) => void
        setFilesCollapsed: (keys: readonly string[], collapsed: boolean) => boolean
      }
    | null
    | undefined
}
interface DiffFilePicker {
  isPickerOpen: Ref<boolean>
  jumpTo: (file: DiffFile) => Promise<void>
}

/** Shortcut actions for the files and hunks of a diff, and what its file picker needs. */
export function createDiffNavigationActions({ entries, activeKey, select, viewer }: DiffSource): {
  actions: Omit<GitDiffPaneHandle, 'openActiveFileHistory' | 'blameActiveFile'>
  picker: DiffFilePicker
} {
  const isPickerOpen = ref(false)
  /** Selects the next or previous file. If no file is active, selects the first or the last one. */
  const go = (step: 1 | -1) => () => {
    const at = entries().findIndex(({ key }) => key === activeKey())
    // There is no wrapping around: from the last of three files, the next one would be index 3,
    // which gives undefined and so false.
    const entry = at < 0 ? entries().at(step > 0 ? 0 : -1) : entries()[at + step]
    if (entry) void select(entry)
    return !!entry
  }
  /** Moves to a hunk. In a narrow pane that shows only the list of files, first opens the diff of the selected one. */
  const goToHunk = (verb: 'nextHunk' | 'previousHunk') => () => {
    const shown = viewer()
    if (shown) return shown[verb]()
    const entry = entries().find(({ key }) => key === activeKey()) ?? entries()[0]
    if (entry) void select(entry)
    // This press only opens the diff. Moving to a hunk takes another one, once the viewer is
    // there.
    return !!entry
  }
  const setAllCollapsed = (collapsed: boolean) => () =>
    viewer()?.setFilesCollapsed(
      entries().map(({ key }) => key),
      collapsed,
    ) ?? false
  return {
    actions: {
      nextFile: go(1),
      previousFile: go(-1),
      // The assignment is also the result: true if the picker opens, false if there are no files
      // to pick from.
      openFilePicker: () => (isPickerOpen.value = entries().length > 0),
      nextHunk: goToHunk('nextHunk'),
      previousHunk: goToHunk('previousHunk'),
      toggleActiveFileCollapsed() {
        const entry = entries().find(({ key }) => key === activeKey()) ?? entries()[0]
        if (!entry || !viewer()) return false
        viewer()!.toggleFileCollapsed(entry.key)
        return true
      },
      expandAllFiles: setAllCollapsed(false),
      collapseAllFiles: setAllCollapsed(true),
    },
    picker: {
      isPickerOpen,
      async jumpTo(file) {
        // Matches the file object itself, not its path, so the picker has to pass a file taken
        // from the current entries.
        const entry = entries().find(known => known.file === file)
        if (!entry) return
        await select(entry)
        // Asks for the viewer only after the selection has finished, since selecting may be what
        // brings it up.
        viewer()?.focus()
      },
    },
  }
}

/** Registers the diff of a pane for the diff shortcuts. */
export function useGitDiffPaneHandle(
  source: DiffSource & { repository: () => GitFileContext | null },
): DiffFilePicker {
  const { entries, activeKey, repository } = source
  provideDiffCommands('gitDiff')
  const { openHistory, openBlame } = useGitFileActions(repository)
  const onActiveFile = (open: (path: string) => void) => () => {
    const entry = entries().find(({ key }) => key === activeKey())
    // Unlike collapsing, this doesn't fall back to the first file: without an active file or a
    // repository nothing opens.
    if (!entry || !repository()) return false
    open(entry.file.path)
    return true
  }
  const { actions, picker } = createDiffNavigationActions(source)
  const paneId = usePaneScope()?.paneId
  // Outside a pane nothing is registered, but the picker still works.
  if (paneId)
    useDiffPaneHandles().register(paneId, {
      ...actions,
      openActiveFileHistory: onActiveFile(openHistory),
      blameActiveFile: onActiveFile(openBlame),
    })
  return picker
}
