/*
 * Registers the shortcuts that stage, unstage, discard and open changes under the id of the
 * surrounding pane. Commands for one file look up their target anew at each call, commands for a
 * whole side look at that side's current changes, and apart from opening a file they are refused
 * while the list is disabled. The list is passed in as functions, so nothing is remembered here
 * between two presses.
 */
import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { actOn } from '@/commands/shortcuts/command-offer.ts'
import { useGitChangeListHandles } from '@/commands/shortcuts/git-handles.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { type GitChangeSectionId, isConflictedChange } from '@/model/git/change-sections.ts'
import { openPathInEditor } from '@/store/app/open-local.ts'

interface GitChangeListTarget {
  section: GitChangeSectionId
  path: string
  isFolder?: boolean
}

/** Shortcuts of the list of changes: they act on the focused row, otherwise on the file whose diff is shown. */
export function useGitChangeListShortcutHandles(list: {
  root: () => HTMLElement | null
  changes: () => { staged: readonly GitWorktreeChange[]; unstaged: readonly GitWorktreeChange[] }
  selected: () => GitChangeListTarget | null
  isDisabled: () => boolean
  isBulkDisabled: () => boolean
  folder: () => string | null
  /** Stages or unstages the focused hunk of the diff. Returns false if there is none. */
  toggleHunk: () => boolean
  isInDiff: () => boolean
  focusNextRow: () => void
  stagePath: (path: string) => void
  unstagePath: (path: string) => void
  revertPath: (path: string) => void
  stageAll: () => void
  unstageAll: () => void
  revertAll: () => void
}): void {
  const paneId = usePaneScope()?.paneId
  if (!paneId) return

  function findTarget(): GitChangeListTarget | null {
    const row = document.activeElement?.closest<HTMLElement>('[data-git-change-path]')
    // A row outside this list's root doesn't count, so focus in another list falls back to the
    // selected file, which may be null.
    if (!row || !list.root()?.contains(row)) return list.selected()
    // A row counts as a folder as soon as it has `aria-expanded`, whether that says true or false.
    const { gitChangeSection: section, gitChangePath: path } = row.dataset
    return {
      section: section as GitChangeSectionId,
      path: path!,
      isFolder: row.hasAttribute('aria-expanded'),
    }
  }
  /** Adds the file's name to a command, so that the command isn't taken for one that acts on all files. */
  const onTarget = (
    isMeant: (target: GitChangeListTarget) => boolean,
    act: (target: GitChangeListTarget) => void,
    name: (file: string, target: GitChangeListTarget) => string | undefined,
    obstacle: string,
  ) =>
    actOn(
      () => {
        const target = findTarget()
        // The chain ends with the target itself instead of true, because `act` and `name` work on
        // it.
        return target && !list.isDisabled() && isMeant(target) && target
      },
      act,
      { name: target => name(target.path.split('/').at(-1)!, target), obstacle },
    )
  const onAll = (side: 'staged' | 'unstaged', act: () => void, isBulk = true) =>
    actOn(
      () => {
        // Conflicted files don't count: a side that holds nothing but two conflicts has nothing to
        // offer.
        const hasAny = list.changes()[side].some(change => !isConflictedChange(change))
        // Discarding everything passes `isBulk` as false, so it stays on offer while
        // `isBulkDisabled` holds back staging and unstaging everything.
        return hasAny && !list.isDisabled() && !(isBulk && list.isBulkDisabled())
      },
      act,
      { obstacle: `There are no ${side} changes` },
    )
  useGitChangeListHandles().register(paneId, {
    toggleStaged: onTarget(
      ({ section }) => section !== 'conflicts',
      ({ section, path }) => {
        // A focused hunk goes before its file. The early return also keeps the focus from moving
        // to the next row, as the file may have more hunks.
        if (list.toggleHunk()) return
        if (section === 'staged') list.unstagePath(path)
        else list.stagePath(path)
        list.focusNextRow()
      },
      (file, { section }) =>
        list.isInDiff() ? undefined : `${section === 'staged' ? 'Unstage' : 'Stage'} ${file}`,
      'No file is marked',
    ),
    discard: onTarget(
      ({ section }) => section === 'unstaged',
      ({ path }) => list.revertPath(path),
      file => `Discard changes of ${file}…`,
      'No unstaged file is marked',
    ),
    openInEditor() {
      const target = findTarget()
      const folder = list.folder()
      // Returning false leaves the shortcut unhandled here: a folder row can't be opened, and
      // without the checkout's folder the relative path leads nowhere. With `/shop` and `src/d.js`
      // the editor gets `/shop/src/d.js`.
      if (!target || target.isFolder || !folder) return false
      void openPathInEditor(`${folder}/${target.path}`)
      return true
    },
    stageAll: onAll('unstaged', list.stageAll),
    unstageAll: onAll('staged', list.unstageAll),
    discardAll: onAll('unstaged', list.revertAll, false),
  })
}
