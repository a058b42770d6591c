import type { Command } from './define.ts'
import type { GitDiffFile } from './git-records.ts'

/** A commit of a plan that splits uncommitted changes into several ones. */
export interface GitCommitSplitCommit {
  id: string
  message: string
  chunkIds: string[]
}
export interface GitCommitSplitPlan {
  status: 'drafting' | 'ready' | 'applying' | 'applied' | 'failed'
  snapshotId: string
  /** A commit with all changes, which belongs to no branch. */
  worktreeSnapshotSha: string
  threadId: string
  /** The thread in which the person discusses the plan. */
  chatThreadId?: string | null
  commits: GitCommitSplitCommit[]
  /** Increases with every change of the commits. */
  revision?: number
  /** Set after an attempt to create the commits. `transcript` is what a hook printed when it refused one. */
  applied?: { createdShas: string[]; error: string | null; transcript?: string }
  /** Why the agent ended without a plan. */
  failure?: { message: string; deniedToolCalls?: number }
  /** The agent's present activity. */
  progress?: { turns: number; activity: string | null }
}
interface LineRange {
  start: number
  count: number
}
/** The smallest part that can be assigned to a commit: adjacent lines, or a whole file. */
export interface GitCommitSplitChunk {
  id: string
  path: string
  previousPath: string | null
  kind: 'file' | 'hunk'
  additions: number
  deletions: number
  oldRange: LineRange
  newRange: LineRange
}
export interface GitCommitSplitSnapshot {
  snapshotId: string
  files: GitDiffFile[]
  chunks: GitCommitSplitChunk[]
}

type InFolder<More = unknown> = { cwd: string } & More

/** Commands for plans that split the changes in a folder into several commits. Every folder has at most one plan. */
export interface CommitSplitCommands {
  start_git_commit_split: Command<InFolder<{ projectId: string }>, { threadId: string }>
  cancel_git_commit_split: Command<InFolder, null>
  get_git_commit_split_plan: Command<InFolder, GitCommitSplitPlan | null>
  get_git_commit_split_snapshot: Command<InFolder<{ snapshotId: string }>, GitCommitSplitSnapshot | null>
  get_git_commit_split_staleness: Command<InFolder, { headMoved: boolean; worktreeChanged: boolean }>
  set_git_commit_split_commit_message: Command<InFolder<{ commitId: string; message: string }>, null>
  /** The first thread becomes the chat about the current plan, and is returned for later ones. */
  link_ai_thread_to_git_commit_split_chat: Command<
    InFolder<{ threadId: string }>,
    { snapshotId: string; chatThreadId: string | null }
  >
  discard_git_commit_split_plan: Command<InFolder, null>
  /** Creates the commits if the plan is still the one that the person saw. Returns the plan after the attempt. */
  apply_git_commit_split: Command<
    InFolder<{ snapshotId: string; revision: number; noVerify: boolean }>,
    GitCommitSplitPlan
  >
  undo_git_commit_split: Command<InFolder, GitCommitSplitPlan>
}
export interface CommitSplitEvents {
  'git:commit-split-changed': { cwd: string }
}
