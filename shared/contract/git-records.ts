import type { PullRequestPush } from '../pull-requests/checkouts.ts'

/** The change of a path, as git reports it. */
export type GitChangeKind =
  | 'added'
  | 'copied'
  | 'deleted'
  | 'renamed'
  | 'typeChanged'
  | 'unmerged'
  | 'untracked'
  | 'modified'

export type GitConflictStatus =
  | 'bothModified'
  | 'bothAdded'
  | 'bothDeleted'
  | 'addedByUs'
  | 'addedByThem'
  | 'deletedByUs'
  | 'deletedByThem'

/** "am" is `git am`, which makes commits of patches from a mailbox. */
export type GitOperationKind = 'merge' | 'rebase' | 'cherryPick' | 'revert' | 'bisect' | 'am'

/** An unfinished operation, which the person has to continue or abort. */
export interface GitOperation {
  kind: GitOperationKind
  /** The new base of a rebase. */
  onto?: string
  headName?: string
  /** The subject of the commit that is reverted. */
  subject?: string
  step?: number
  total?: number
  /** Relative to the repository's root. */
  conflictedPaths: string[]
}

/** "conflicts" if the person has to resolve conflicts first. */
export interface GitOperationResult {
  status: 'conflicts' | 'done'
  operation?: GitOperation
  repoSnapshot?: GitRepoSnapshot | null
  /** Files that were edited since the operation stopped. Their changes are in the latest stash. */
  stashed?: string[]
}

/** A file with conflicts. A text is null if that side deleted the file or it isn't text. */
export interface GitConflictFile {
  path: string
  status: GitConflictStatus
  binary: boolean
  baseText: string | null
  oursText: string | null
  theirsText: string | null
  worktreeText: string | null
  /** Whether somebody has edited the file on the disk since the conflict. Read only if it is binary or a side lacks it. */
  isEdited?: boolean
}
export type GitConflictResolution =
  | {
      kind: 'manual'
      content: string
      /** The text that the person saw. If the file has changed since, it isn't overwritten. */
      before?: string | null
    }
  | { kind: 'side'; side: 'ours' | 'theirs' }

export interface GitRepoSummary {
  /** Null if no branch is checked out. */
  branch: string | null
  /** Says the same: true if `branch` is null. */
  detached: boolean
  /** Null before the first commit. */
  headSha: string | null
  upstream: string | null
  /** How a push reaches the pull request to which the branch belongs. Set only if that one is no branch of a remote here. */
  pullRequestPush?: PullRequestPush
  ahead: number
  behind: number
  dirty: boolean
  stagedCount: number
  unstagedCount: number
  operation: GitOperation | null
  rootPath: string
}

export interface GitLogCommit {
  sha: string
  shortSha: string
  subject: string
  message?: string
  messagePreview?: string
  messageTooltip?: string
  author: string
  committedAt: string
  /** The commit is checked out. */
  head: boolean
  parents: string[]
  tags?: string[]
}

export interface GitBranch {
  /** The full name, such as `refs/heads/main`. */
  name: string
  shortName: string
  kind: 'local' | 'remote'
  current: boolean
  remote?: string
  upstream: string | null
  /** The upstream was deleted. */
  gone: boolean
  ahead: number
  behind: number
  updatedAt: string
  shortSha: string
  subject: string
  author: string
}

export interface GitTag {
  name: string
  targetSha: string
  annotated: boolean
  subject: string
  createdAt: string
}

export interface GitStash {
  /** The sha of the stash's commit, because positions in the list change. */
  id: string
  message: string
  shortSha: string
  branchName: string | null
  committedAt: string
}

export interface GitRepoSnapshot {
  summary: GitRepoSummary
  recentCommits: GitLogCommit[]
  branches?: GitBranch[]
  /** Number of commits that were just pushed. Only a push and a sync tell it. */
  pushed?: number
}

export interface GitWorktreeChange {
  /** Relative to the repository's root. */
  path: string
  previousPath: string | null
  stagedKind: GitChangeKind | null
  unstagedKind: GitChangeKind | null
  conflictStatus: GitConflictStatus | null
  additions: number
  deletions: number
  binary: boolean
  /** Differs for every content, even with the same number of changed lines. */
  contentKey: string
  /** Changes whenever the file on the disk does, whether its changes are staged or not. */
  fileKey: string
}

export interface GitWorktreeSnapshot {
  staged: GitWorktreeChange[]
  unstaged: GitWorktreeChange[]
  summary: GitRepoSummary
}

/** A file in a diff, without its text. */
export interface GitDiffFile {
  path: string
  previousPath: string | null
  kind: GitChangeKind
  additions: number
  deletions: number
  binary: boolean
}

/** The old and new text of a file; null where it doesn't exist or isn't text. */
export interface GitFileTexts {
  oldText: string | null
  newText: string | null
}

/** A change of adjacent lines in a file. */
export interface GitHunk {
  /** Number of lines before the change. */
  oldStart: number
  newStart: number
  /** The lines without their line breaks. They are compared with the file, because it may have changed since the person saw it. */
  oldLines: string[]
  newLines: string[]
}

export interface GitCommitDiff {
  commit: GitLogCommit
  files: GitDiffFile[]
}

export interface GitRefDiff {
  files: GitDiffFile[]
  baseSha: string
  headSha: string
  /** The common ancestor, if the comparison starts there. */
  mergeBaseSha: string | null
}

/** The changes that merging a worktree would bring, including its uncommitted ones. */
export interface GitWorktreeMergePreview {
  files: GitDiffFile[]
  commits: Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>[]
  /** The commits from which the files' texts are read. What isn't committed yet is read from the worktree. */
  baseSha: string
  headSha: string
}

export interface GitCommitStats {
  filesChanged: number
  insertions: number
  deletions: number
  binaryFiles: number
}

export interface GitFileHistoryEntry extends GitLogCommit {
  changeKind: GitChangeKind
  path: string
  previousPath: string | null
}
export interface GitFileHistory {
  entries: GitFileHistoryEntry[]
  nextCursor: string | null
  hasMore: boolean
}

export interface GitBlameCommit {
  sha: string
  shortSha: string
  summary: string
  author: string
  authorTime: string
  /** When the commit was made as it is now. After a rebase, it is later than `authorTime`. */
  committerTime: string
  previousSha?: string
  previousPath?: string
}
export interface GitBlame {
  path: string
  lines: { lineNumber: number; sha: string; text: string }[]
  hunks: { startLine: number }[]
  commits: Record<string, GitBlameCommit>
  truncated: boolean
  totalLines: number
}

export interface GitRefBadge {
  label: string
  kind: 'local' | 'remote' | 'tag'
  color: string
}
export type GitGraphAnchor = 'top' | 'middle' | 'bottom'
/** Part of a line in one row of the graph. */
export interface GitGraphConnector {
  key: string
  fromLane: number
  toLane: number
  from: GitGraphAnchor
  to: GitGraphAnchor
  color: string
}
export interface GitCommitGraphEntry {
  rowId: string
  commit: GitLogCommit
  laneIndex: number
  laneCount: number
  laneColor: string
  connectors: GitGraphConnector[]
  branchBadges: GitRefBadge[]
}
export type GitGraphBranchMode = 'auto' | 'manual'
export interface GitCommitGraph {
  rows: GitCommitGraphEntry[]
  branches: GitBranch[]
}
