import { type CommitVerb, gitCommitShortcutActions } from '@/model/git/commit-actions.ts'
import { forwardTo } from '../command-offer.ts'
import { useDiffPaneHandles, useGitChangeListHandles, useGitHistoryPaneHandles } from '../git-handles.ts'
import { usePullRequestPaneHandles } from '../pull-request-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

export const createGitChangeListShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, useGitChangeListHandles(), {
    toggleStaged: 'toggleGitChangeStaged',
    discard: 'discardGitChange',
    openInEditor: 'openGitChangeInEditor',
    stageAll: 'stageAllGitChanges',
    unstageAll: 'unstageAllGitChanges',
    discardAll: 'discardAllGitChanges',
  })

export const createGitHistoryShortcutHandlers: ShortcutHandlerGroup = (_store, target) => {
  const onCommit = (verb: CommitVerb) => () =>
    target.withActivePane(paneId => useGitHistoryPaneHandles().get(paneId)?.runCommitVerb?.(verb) ?? false)
  return {
    ...forwardVerbs(target, useGitHistoryPaneHandles(), {
      refresh: 'refreshGitPane',
      filterBranches: 'gitCommitGraphFilterBranches',
      toggleBlameIgnoreWhitespace: 'toggleGitBlameIgnoreWhitespace',
    }),
    ...Object.fromEntries(
      Object.entries(gitCommitShortcutActions).map(([verb, command]) => [
        command,
        onCommit(verb as CommitVerb),
      ]),
    ),
  }
}

/** Creates the handlers of shortcuts for a diff in the active pane. */
export const createDiffPaneShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  function toggleViewMode(): boolean {
    const { settingsDraft } = store.state
    settingsDraft.gitDiffViewMode = settingsDraft.gitDiffViewMode === 'split' ? 'unified' : 'split'
    return true
  }
  return {
    ...forwardVerbs(target, useDiffPaneHandles(), {
      nextFile: 'gitDiffNextFile',
      previousFile: 'gitDiffPreviousFile',
      openFilePicker: 'gitDiffJumpToFile',
      nextHunk: 'gitDiffNextHunk',
      previousHunk: 'gitDiffPreviousHunk',
      toggleActiveFileCollapsed: 'gitDiffToggleFileCollapsed',
      expandAllFiles: 'gitDiffExpandAllFiles',
      collapseAllFiles: 'gitDiffCollapseAllFiles',
      openActiveFileHistory: 'gitDiffOpenFileHistory',
      blameActiveFile: 'gitDiffBlameFile',
    }),
    toggleGitDiffViewMode: forwardTo(() => {
      const { paneId } = target.getVisiblePane() ?? {}
      const showsDiff =
        useDiffPaneHandles().get(paneId) || usePullRequestPaneHandles().get(paneId)?.showsDiff()
      return showsDiff ? toggleViewMode : null
    }),
  }
}
