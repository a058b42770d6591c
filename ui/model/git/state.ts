import type {
  GitBlame,
  GitBranch,
  GitCommitDiff,
  GitCommitGraph,
  GitCommitStats,
  GitConflictFile,
  GitFileHistory,
  GitGraphBranchMode,
  GitLinkedWorktree,
  GitRefDiff,
  GitRepoSnapshot,
  GitStash,
  GitStatus,
  GitTag,
  GitWorktreeMergePreview,
  GitWorktreeSnapshot,
} from '@shared/contract/git.ts'
import type { Failure } from '@shared/errors.ts'

import { type CloneForgesState, defaultCloneForgesState } from '../forges/state.ts'
import type { ConflictDraft } from './conflict-drafts.ts'
import { defaultDialogSlots, type GitDialogSlots } from './dialog-slots.ts'

type ByKey<T> = Record<string, T>

export interface GitStartPoint {
  sha: string
  shortSha: string
}

export interface GitDialogState extends GitDialogSlots {
  branchPicker: {
    open: boolean
    projectId: string | null
    mode: 'checkout' | 'merge' | 'rebase' | 'compare'
    branches: GitBranch[]
    tags: GitTag[]
    startPoint: GitStartPoint | null
    term: string
    /** The worktree from which the picker was opened; null for the project's own checkout. */
    worktreePath: string | null
    loading: boolean
  }
  branchNameDialog: {
    open: boolean
    projectId: string | null
    mode: 'rename' | 'create'
    initialName: string
    startPoint: string | null
    submitting: boolean
  }
  conflictEditor: {
    open: boolean
    projectId: string | null
    cwd: string | null
    path: string | null
    file: GitConflictFile | null
    loading: boolean
    submitting: boolean
  }
  pathPalette: {
    open: boolean
    projectId: string | null
    mode: 'history' | 'blame'
    /** The worktree whose files are listed; null for the project's own folder. */
    cwd: string | null
    query: string
    paths: string[]
    loading: boolean
  }
}

export interface GitAreaState {
  git: GitDialogState & {
    /** Null where the project's folder isn't a repository, absent until it is read. */
    repoSnapshots: ByKey<GitRepoSnapshot | null>
    /** Error of the last attempt to read a project, such as a missing git, by project id, or by the path of a worktree. */
    readFailures: ByKey<Failure>
    worktrees: ByKey<GitWorktreeSnapshot | null>
    /** Linked worktrees by project id; absent until they are read. */
    linkedWorktrees: ByKey<GitLinkedWorktree[]>
    linkedWorktreeSnapshots: ByKey<GitWorktreeSnapshot | null>
    linkedWorktreeMergePreviews: ByKey<GitWorktreeMergePreview | null>
    commitDiffs: ByKey<GitCommitDiff | null>
    commitStats: ByKey<GitCommitStats | null>
    refDiffs: ByKey<GitRefDiff | null>
    fileHistories: ByKey<GitFileHistory>
    blames: ByKey<GitBlame>
    commitGraphs: ByKey<GitCommitGraph>
    stashes: ByKey<GitStash[]>
    tags: ByKey<GitTag[]>
    loadingProjectIds: Set<string>
    loadingWorktreeProjectIds: Set<string>
    loadingLinkedWorktreeKeys: Set<string>
    loadingLinkedWorktreeMergePreviewKeys: Set<string>
    loadingCommitGraphKeys: Set<string>
    loadingRemoteProjectIds: Set<string>
    loadingStashesProjectIds: Set<string>
    loadingTagsProjectIds: Set<string>
    mutatingStashProjectIds: Set<string>
    mutatingTagProjectIds: Set<string>
    mutatingOperationProjectIds: Set<string>
    mutatingBranchProjectIds: Set<string>
    /** Projects in which a commit is being made or amended. Commit hooks may take minutes. */
    committingProjectIds: Set<string>
    /** Linked worktrees in which a commit, pull or merge is running. */
    busyWorktreeKeys: Set<string>
    /** Linked worktrees with a command that calls the remote. A push or fetch may wait minutes, and leaves the files usable. */
    remoteWorktreeKeys: Set<string>
    loadingCommitDiffKeys: Set<string>
    loadingCommitStatKeys: Set<string>
    loadingRefDiffKeys: Set<string>
    loadingFileHistoryKeys: Set<string>
    loadingBlameKeys: Set<string>
    /** A message that the commit pane takes over once, such as that of an undone commit. */
    pendingCommitMessageRestores: ByKey<string>
    commitMessageDrafts: ByKey<string>
    conflictDrafts: ConflictDraft[]
    clonePicker: CloneForgesState & {
      cloning: boolean
      cloneError: string | null
      url: string | null
      /** Ids of the cloned projects by URL. */
      cloned: ByKey<string>
    }
    /** Branch and upstream of the projects' own checkouts; null where there is no repository. */
    checkouts: ByKey<GitStatus | null>
  }
}

export function defaultBranchPicker(): GitDialogState['branchPicker'] {
  const nothing = { branches: [], tags: [], startPoint: null, term: '', worktreePath: null, loading: false }
  return { open: false, projectId: null, mode: 'checkout', ...nothing }
}
export function defaultBranchNameDialog(): GitDialogState['branchNameDialog'] {
  const nothing = { initialName: '', startPoint: null, submitting: false }
  return { open: false, projectId: null, mode: 'rename', ...nothing }
}

export function defaultConflictEditor(): GitDialogState['conflictEditor'] {
  const nothing = { cwd: null, path: null, file: null, loading: false, submitting: false }
  return { open: false, projectId: null, ...nothing }
}

export function defaultGitAreaState(): GitAreaState {
  return {
    git: {
      branchPicker: defaultBranchPicker(),
      branchNameDialog: defaultBranchNameDialog(),
      conflictEditor: defaultConflictEditor(),
      ...defaultDialogSlots(),
      conflictDrafts: [],
      pathPalette: {
        open: false,
        projectId: null,
        mode: 'history',
        cwd: null,
        query: '',
        paths: [],
        loading: false,
      },
      repoSnapshots: {},
      readFailures: {},
      worktrees: {},
      linkedWorktrees: {},
      linkedWorktreeSnapshots: {},
      linkedWorktreeMergePreviews: {},
      commitDiffs: {},
      commitStats: {},
      refDiffs: {},
      fileHistories: {},
      blames: {},
      commitGraphs: {},
      stashes: {},
      tags: {},
      loadingProjectIds: new Set(),
      loadingWorktreeProjectIds: new Set(),
      loadingLinkedWorktreeKeys: new Set(),
      loadingLinkedWorktreeMergePreviewKeys: new Set(),
      loadingCommitGraphKeys: new Set(),
      loadingRemoteProjectIds: new Set(),
      loadingStashesProjectIds: new Set(),
      loadingTagsProjectIds: new Set(),
      mutatingStashProjectIds: new Set(),
      mutatingTagProjectIds: new Set(),
      mutatingOperationProjectIds: new Set(),
      mutatingBranchProjectIds: new Set(),
      committingProjectIds: new Set(),
      busyWorktreeKeys: new Set(),
      remoteWorktreeKeys: new Set(),
      loadingCommitDiffKeys: new Set(),
      loadingCommitStatKeys: new Set(),
      loadingRefDiffKeys: new Set(),
      loadingFileHistoryKeys: new Set(),
      loadingBlameKeys: new Set(),
      pendingCommitMessageRestores: {},
      commitMessageDrafts: {},
      clonePicker: { ...defaultCloneForgesState(), cloning: false, cloneError: null, url: null, cloned: {} },
      checkouts: {},
    },
  }
}

/** The commit message draft of the checkout that a pane shows. */
export const commitMessageOf = (
  { commitMessageDrafts }: Pick<GitAreaState['git'], 'commitMessageDrafts'>,
  { cwd, projectId }: { cwd: string; projectId: string },
  projectPath: string | undefined,
): string | undefined =>
  commitMessageDrafts[cwd === projectPath ? projectId : linkedWorktreeKey(projectId, cwd)]

export function writeCommitMessageDraft(
  { commitMessageDrafts: drafts }: Pick<GitAreaState['git'], 'commitMessageDrafts'>,
  key: string,
  text: string,
): void {
  if (text) drafts[key] = text
  else delete drafts[key]
}
export const linkedWorktreeKey = (projectId: string, path: string): string => `${projectId}:${path}`
export const worktreeMergePreviewKey = (projectId: string, path: string, targetBranch: string): string =>
  `${projectId}:${path}:${targetBranch}`
export const gitCommitKey = (projectId: string, sha: string): string => `${projectId}:${sha}`
export const gitCommitGraphKey = (
  projectId: string,
  mode: GitGraphBranchMode,
  branchRefs: readonly string[],
): string => `${projectId}:${mode}:${branchRefs.join('\u001f')}`
export const gitRefDiffKey = (projectId: string, base: string, head: string, mergeBase: boolean): string =>
  `${projectId}:${base}..${head}:${mergeBase ? 'mergeBase' : 'twoDot'}`
export const gitFileHistoryKey = (projectId: string, cwd: string, path: string): string =>
  `${projectId}:${cwd}:${path}`
export const gitBlameKey = (projectId: string, cwd: string, path: string, rev?: string | null): string =>
  `${projectId}:${cwd}:${path}:${rev ?? 'worktree'}`

export const isWorktreeAtWork = ({ git }: Pick<GitAreaState, 'git'>, key: string): boolean =>
  git.busyWorktreeKeys.has(key) || git.remoteWorktreeKeys.has(key)

/** Whether an operation runs in the checkout of a git pane, which may be hidden. */
export function isGitPaneBusy(state: Pick<GitAreaState, 'git'>, runtimeKey: string): boolean {
  const { git } = state
  const [kind, projectId = ''] = runtimeKey.split(':', 2)
  if (kind === 'gitWorktree') return isWorktreeAtWork(state, runtimeKey.slice(kind.length + 1))
  if (kind !== 'gitCommit') return false
  const isBusy = [git.committingProjectIds, git.loadingRemoteProjectIds].some(busy => busy.has(projectId))
  // All checkouts of the project count, because the commit pane can switch between them.
  const worktrees = [...git.busyWorktreeKeys, ...git.remoteWorktreeKeys]
  return isBusy || worktrees.some(key => key.startsWith(linkedWorktreeKey(projectId, '')))
}
/** Whether the worktree is being deleted or is gone. Failing to read it is no error then. */
export function isWorktreeLeaving(
  { git }: Pick<GitAreaState, 'git'>,
  projectId: string,
  worktreePath: string,
): boolean {
  return (
    git.busyWorktreeKeys.has(linkedWorktreeKey(projectId, worktreePath)) ||
    !!git.linkedWorktrees[projectId]?.every(({ path, prunable }) => path !== worktreePath || prunable)
  )
}
