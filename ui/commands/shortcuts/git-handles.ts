import type { CommitVerb } from '@/model/git/commit-actions.ts'
import type { ShortcutHandler } from './command-offer.ts'
import { createKeyedRegistry } from './registries.ts'

/** Shortcut handlers of a diff. They return false if there is nothing to do. */
export interface GitDiffPaneHandle {
  nextFile: () => boolean
  previousFile: () => boolean
  openFilePicker: () => boolean
  nextHunk: () => boolean
  previousHunk: () => boolean
  toggleActiveFileCollapsed: () => boolean
  expandAllFiles: () => boolean
  collapseAllFiles: () => boolean
  openActiveFileHistory: () => boolean
  blameActiveFile: () => boolean
}
export const useDiffPaneHandles = createKeyedRegistry<GitDiffPaneHandle>()

/** Shortcut handlers of a list of changed files. Most act on the focused row. */
export interface GitChangeListHandle {
  toggleStaged: ShortcutHandler
  discard: ShortcutHandler
  openInEditor: ShortcutHandler
  stageAll: ShortcutHandler
  unstageAll: ShortcutHandler
  discardAll: ShortcutHandler
}
export const useGitChangeListHandles = createKeyedRegistry<GitChangeListHandle>()

/** Shortcut handlers of a pane with commits, which may show the graph, a single commit or a file's history. */
export interface GitHistoryPaneHandle {
  refresh: () => boolean
  runCommitVerb?: (verb: CommitVerb) => boolean
  filterBranches?: () => boolean
  toggleBlameIgnoreWhitespace?: () => boolean
}
export const useGitHistoryPaneHandles = createKeyedRegistry<GitHistoryPaneHandle>()
