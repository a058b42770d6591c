/** What git says of one path. */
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

export type GitOperationKind = 'merge' | 'rebase' | 'cherryPick' | 'revert' | 'bisect'

/** Something begun that a person must continue or abort. */
export interface GitOperation {
  kind: GitOperationKind
  /** Where a rebase leads to. */
  onto?: string
  headName?: string
  /** Of the commit that a revert takes back. */
  subject?: string
  step?: number
  total?: number
  /** From the repository's root. */
  conflictedPaths: string[]
}

/** "conflicts" when it stopped for the person to settle them. */
export interface GitOperationResult {
  status: 'conflicts' | 'done'
  operation?: GitOperation
  repoSnapshot?: GitRepoSnapshot | null
  /** What was written there since it stopped is in the latest stash. */
  stashed?: string[]
}

/** A file that two branches changed; a text is null where a side deleted the file or has no text. */
export interface GitConflictFile {
  path: string
  status: GitConflictStatus
  binary: boolean
  baseText: string | null
  oursText: string | null
  theirsText: string | null
  /** With its conflicts marked. */
  worktreeText: string | null
}
export type GitConflictResolution =
  | {
      kind: 'manual'
      content: string
      /** What the person knows to be in the file. When it holds something else by now, it stays as it is. */
      before?: string | null
    }
  | { kind: 'side'; side: 'ours' | 'theirs' }

/** Where a checkout stands. */
export interface GitRepoSummary {
  /** Null when no branch is checked out. */
  branch: string | null
  detached: boolean
  /** The commit that is checked out; null before the first. */
  headSha: string | null
  upstream: string | null
  ahead: number
  behind: number
  dirty: boolean
  stagedCount: number
  unstagedCount: number
  operation: GitOperation | null
  rootPath: string
  /** Stands for settings that name programs, which Git doesn't start until the person trusts them. Changes with them. */
  untrustedPrograms?: string
}

/** A commit as a log tells it. */
export interface GitLogCommit {
  sha: string
  shortSha: string
  subject: string
  message?: string
  messagePreview?: string
  messageTooltip?: string
  author: string
  committedAt: string
  /** It is checked out. */
  head: boolean
  parents: string[]
  tags?: string[]
}

export interface GitBranch {
  /** The whole name, such as `refs/heads/main`. */
  name: string
  shortName: string
  kind: 'local' | 'remote'
  current: boolean
  remote?: string
  upstream: string | null
  /** Its upstream was deleted. */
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
  /** The stash's own commit: its place in the list changes. */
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
}

/** One changed path of a checkout. */
export interface GitWorktreeChange {
  /** From the repository's root. */
  path: string
  previousPath: string | null
  stagedKind: GitChangeKind | null
  unstagedKind: GitChangeKind | null
  conflictStatus: GitConflictStatus | null
  additions: number
  deletions: number
  binary: boolean
  /** Another text has another key, also when as many lines differ. */
  contentKey: string
}

export interface GitWorktreeSnapshot {
  staged: GitWorktreeChange[]
  unstaged: GitWorktreeChange[]
  summary: GitRepoSummary
}

/** One file of a diff, without its texts. */
export interface GitDiffFile {
  path: string
  previousPath: string | null
  kind: GitChangeKind
  additions: number
  deletions: number
  binary: boolean
}

/** Both sides of a file; null on a side where it doesn't exist or isn't text. */
export interface GitFileTexts {
  oldText: string | null
  newText: string | null
}

/** A part of what changed in a file: these old lines became these new ones. */
export interface GitHunk {
  /** Lines before it on each side. */
  oldStart: number
  newStart: number
  /** Without their line feeds. They say what the person saw when they chose it. */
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
  /** Where both lines of history part, when the comparison begins there. */
  mergeBaseSha: string | null
}

/** What the merge of a worktree would bring, with what isn't committed there. */
export interface GitWorktreeMergePreview {
  files: GitDiffFile[]
  commits: Pick<GitLogCommit, 'sha' | 'shortSha' | 'subject'>[]
  /** Between these two lie the files' texts. */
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
/** A piece of a line in one row of the graph. */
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
