import type { Command } from './define.ts'
import type { GitDiffFile } from './git-records.ts'

/** One of the commits into which the changes of a checkout are to be split. */
export interface GitCommitSplitCommit {
  id: string
  message: string
  chunkIds: string[]
}
export interface GitCommitSplitPlan {
  status: 'drafting' | 'ready' | 'applying' | 'applied' | 'failed'
  snapshotId: string
  /** A commit of all that had changed, which no branch knows. */
  worktreeSnapshotSha: string
  /** In which an agent drafts it, or did. */
  threadId: string
  /** In which the person talks about it. */
  chatThreadId?: string | null
  commits: GitCommitSplitCommit[]
  /** Grows whenever the commits change. */
  revision?: number
  /** There once it was tried to create the commits. */
  applied?: { createdShas: string[]; error: string | null }
  /** Why the agent ended without a plan. */
  failure?: { message: string; deniedToolCalls?: number }
  /** What the agent is at, while it works. */
  progress?: { turns: number; activity: string | null }
}
interface LineRange {
  start: number
  count: number
}
/** What goes into one commit as a whole: some lines in a row, or a file. */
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

/** Commands and events of this area. A folder has one plan at most. */
export interface CommitSplitCommands {
  start_git_commit_split: Command<InFolder<{ projectId: string }>, { threadId: string }>
  cancel_git_commit_split: Command<InFolder, null>
  get_git_commit_split_plan: Command<InFolder, GitCommitSplitPlan | null>
  get_git_commit_split_snapshot: Command<InFolder<{ snapshotId: string }>, GitCommitSplitSnapshot | null>
  get_git_commit_split_staleness: Command<InFolder, { headMoved: boolean; worktreeChanged: boolean }>
  set_git_commit_split_commit_message: Command<InFolder<{ commitId: string; message: string }>, null>
  /** The first thread becomes the chat about the present plan; answers which one that is. */
  link_ai_thread_to_git_commit_split_chat: Command<
    InFolder<{ threadId: string }>,
    { snapshotId: string; chatThreadId: string | null }
  >
  discard_git_commit_split_plan: Command<InFolder, null>
  /** Creates the commits as the person saw them, and answers with the plan after the attempt. */
  apply_git_commit_split: Command<
    InFolder<{ snapshotId: string; revision: number; noVerify: boolean }>,
    GitCommitSplitPlan
  >
  undo_git_commit_split: Command<InFolder, GitCommitSplitPlan>
}
export interface CommitSplitEvents {
  'git:commit-split-changed': { cwd: string }
}
