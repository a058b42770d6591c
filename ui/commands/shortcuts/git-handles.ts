import type { CommitVerb } from '@/model/git/commit-actions.ts'
import type { ShortcutHandler } from './command-offer.ts'
import { createKeyedRegistry } from './registries.ts'

/** The diff of a pane. Each answers whether there was anything to do. */
export interface GitDiffPaneHandle {
  kind: 'git'
  nextFile: () => boolean
  previousFile: () => boolean
  openFilePicker: () => boolean
  nextHunk: () => boolean
  previousHunk: () => boolean
  toggleActiveFileCollapsed: () => boolean
  setAllFilesCollapsed: (collapsed: boolean) => boolean
  openActiveFileHistory: () => boolean
  blameActiveFile: () => boolean
}
export const useDiffPaneHandles = createKeyedRegistry<GitDiffPaneHandle>()

/** The list of changes of a pane, and the row in it that has the keyboard. */
export interface GitChangeListHandle {
  toggleStaged: ShortcutHandler
  discard: ShortcutHandler
  openInEditor: ShortcutHandler
  stageAll: ShortcutHandler
  unstageAll: ShortcutHandler
  discardAll: ShortcutHandler
}
export const useGitChangeListHandles = createKeyedRegistry<GitChangeListHandle>()

/** A pane that shows commits or one of them. */
export interface GitHistoryPaneHandle {
  refresh: () => boolean
  /** Does it to the commit that has the keyboard. */
  runCommitVerb?: (verb: CommitVerb) => boolean
  filterBranches?: () => boolean
  toggleBlameIgnoreWhitespace?: () => boolean
}
export const useGitHistoryPaneHandles = createKeyedRegistry<GitHistoryPaneHandle>()
