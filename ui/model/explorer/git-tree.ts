/*
 * Builds the git tree and describes a repository's state in short texts and a fitting remote
 * action. buildGitTreeItems turns each project's snapshot into a row with groups for worktrees,
 * branches and commits. Worktrees, local branches and the branches of each remote are shortened
 * separately, each under its own list id. The ids of branch and worktree rows come from exported
 * functions, so that other code can compute the id of a row without building the tree.
 */
import type {
  GitBranch,
  GitLinkedWorktree,
  GitLogCommit,
  GitRepoSnapshot,
  GitRepoSummary,
} from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { branchLabel, worktreeEnvLabel } from '@shared/project-envs.ts'
import { groupRemoteBranches, sortBranchesCurrentFirst } from '../git/branch-rows.ts'
import {
  collapsedListToggle,
  type ExplorerTreeNode,
  INNER_CAPTION,
  type ListToggleNode,
  PROJECT_CAPTION,
  unwrapSingleTreeRoot,
} from './tree-nodes.ts'

export interface GitExplorerProject {
  project: Project
  snapshot: GitRepoSnapshot
  /** Null until read. */
  worktrees: readonly GitLinkedWorktree[] | null
}

interface GitItemBase extends ExplorerTreeNode {
  project: Project
  projectId: string
  children?: readonly GitTreeItem[]
}
export type GitTreeItem =
  | (GitItemBase & { kind: 'project'; summary: GitRepoSummary })
  | (GitItemBase & {
      kind: 'group'
      group: 'worktrees' | 'branches' | 'commits'
      /** Whether the children were read. */
      isRead: boolean
      /**
       * Set for worktrees alone, once they are read.
       */
      count?: number
    })
  | (GitItemBase & { kind: 'remoteGroup'; remote: string; count: number })
  | (GitItemBase & { kind: 'worktree'; worktree: GitLinkedWorktree })
  | (GitItemBase & { kind: 'branch'; branch: GitBranch })
  | (GitItemBase & { kind: 'commit'; commit: GitLogCommit })
  /** Opens the commit graph, which shows all commits. */
  | (GitItemBase & { kind: 'showMore' })
  | ListToggleNode<GitTreeItem>

/** Id of a branch's row in the tree. A remote branch stands in the group of its remote, whose name is part of the id. */
export const branchRowId = (projectId: string, name: string): string => {
  // The remote's name ends at the first slash after refs/remotes/. In project p,
  // refs/remotes/origin/fix/a gives p:branches:remote:origin:refs/remotes/origin/fix/a. A local
  // name doesn't match, so refs/heads/main gives p:branches:refs/heads/main.
  const [, remote] = /^refs\/remotes\/([^/]+)\//.exec(name) ?? []
  return [projectId, 'branches', ...(remote ? ['remote', remote] : []), name].join(':')
}
export const worktreeRowId = (projectId: string, path: string): string => `${projectId}:worktrees:${path}`

interface Options {
  /** Number of worktrees and branches shown before "Show more". */
  limit: number
  /**
   * Number of commits shown, at least one. Their list has no toggle; the others are reached
   * through the commit graph.
   */
  commitDefaultVisibleItems: number
  /**
   * Ids of the lists shown in full, such as p:branches or p:branches:remote:origin.
   */
  expandedListIds: readonly string[]
  /** Adds a row below the commits that opens the commit graph. */
  showCommitGraphListAction: boolean
  inSpace: boolean
}

export function buildGitTreeItems(
  projects: readonly GitExplorerProject[],
  options: Options,
): readonly GitTreeItem[] {
  const { expandedListIds, inSpace, showCommitGraphListAction } = options
  // At least one item stays visible, even if the option is 0 or negative.
  const limit = Math.max(1, options.limit)

  function projectItem({ project, snapshot, worktrees }: GitExplorerProject): GitTreeItem {
    const { id: projectId, name } = project
    const base = { project, projectId }
    const cut = (listId: string, items: readonly GitTreeItem[]): GitTreeItem[] =>
      collapsedListToggle(items, { listId, scope: 'git', limit, expandedListIds, projectId })
    const branchItems = (listId: string, branches: readonly GitBranch[]) =>
      cut(
        listId,
        branches.map(branch => ({
          ...base,
          id: branchRowId(projectId, branch.name),
          kind: 'branch',
          label: branch.shortName,
          branch,
        })),
      )
    const group = { ...base, kind: 'group', ui: INNER_CAPTION, defaultExpanded: true } as const
    // These ids serve as row ids of the groups and, for worktrees and branches, also as list ids
    // for the toggles. The cast is needed because map returns an array of unknown length.
    const [worktreesId, branchesId, commitsId] = ['worktrees', 'branches', 'commits'].map(
      name => `${projectId}:${name}`,
    ) as [string, string, string]

    const branches = snapshot.branches ?? []
    const local = sortBranchesCurrentFirst(branches.filter(({ kind }) => kind === 'local'))
    // Receives the local branches too; the grouping leaves them out.
    const remotes = groupRemoteBranches(branches).map(({ remote, branches: own }): GitTreeItem => {
      // Must match the start of the ids that branchRowId gives to the branches of this remote. The
      // count below is the total, including branches behind the toggle.
      const id = `${branchesId}:remote:${remote}`
      return {
        ...base,
        id,
        kind: 'remoteGroup',
        label: remote,
        remote,
        count: own.length,
        children: branchItems(id, own),
      }
    })
    // Takes the first commits as they come, so the snapshot has to list the newest first.
    const newest = snapshot.recentCommits.slice(0, Math.max(1, options.commitDefaultVisibleItems))
    const commits = newest.map((commit): GitTreeItem => ({
      ...base,
      id: `${commitsId}:${commit.sha}`,
      kind: 'commit',
      label: commit.subject,
      commit,
    }))
    // No commits despite a headSha means that they haven't been read. Without a headSha there are
    // none to read, so the empty list counts as read. This has to be decided before the extra row
    // is added, which would otherwise count as a commit.
    const isRead = commits.length > 0 || !snapshot.summary.headSha
    if (showCommitGraphListAction && isRead)
      commits.push({ ...base, id: `${commitsId}:show-more`, kind: 'showMore', label: 'Show more commits' })

    // A group has no children both when its list is unread and when it is empty; isRead tells the
    // two apart. The worktree count is likewise absent until read, but 0 for an empty list,
    // because an empty array is truthy.
    return {
      ...base,
      id: projectId,
      kind: 'project',
      label: name,
      summary: snapshot.summary,
      ui: PROJECT_CAPTION,
      defaultExpanded: true,
      children: [
        {
          ...group,
          id: worktreesId,
          label: 'Worktrees',
          group: 'worktrees',
          isRead: worktrees !== null,
          ...(worktrees && { count: worktrees.length }),
          children: cut(
            worktreesId,
            (worktrees ?? []).map(worktree => ({
              ...base,
              id: worktreeRowId(projectId, worktree.path),
              kind: 'worktree',
              // A new worktree has neither branch nor commit yet. Its folder's name will also be that of its branch.
              label: worktree.branch
                ? branchLabel(worktree.branch)
                : worktree.headSha
                  ? worktree.path
                  : worktreeEnvLabel(worktree),
              worktree,
            })),
          ),
        },
        {
          ...group,
          id: branchesId,
          label: 'Branches',
          group: 'branches',
          isRead: !!snapshot.branches,
          children: [...branchItems(branchesId, local), ...remotes],
        },
        { ...group, id: commitsId, label: 'Commits', group: 'commits', isRead, children: commits },
      ],
    }
  }
  const items = projects.map(projectItem)
  // In a space, the row of the only project gives way to its groups, which move to the top level.
  return inSpace ? unwrapSingleTreeRoot(items, ({ kind }) => kind === 'project') : items
}

export type GitRemoteAction = 'sync' | 'push' | 'pull' | 'fetch'

const REMOTE_ACTIONS: Readonly<Record<GitRemoteAction, { label: string; icon: string }>> = {
  sync: { label: 'Sync repository', icon: 'i-lucide-arrow-down-up' },
  push: { label: 'Push', icon: 'i-lucide-arrow-up' },
  pull: { label: 'Pull', icon: 'i-lucide-arrow-down' },
  fetch: { label: 'Fetch', icon: 'i-lucide-refresh-cw' },
}

/** The remote action that fits the repository's state. */
export function gitRemoteActionOf(
  summary: (Pick<GitRepoSummary, 'ahead' | 'behind'> & { upstream?: string | null }) | null | undefined,
): {
  type: GitRemoteAction
  label: string
  icon: string
} {
  // Without an upstream, both numbers compare the branch with the local one that it follows, which no remote command changes.
  const { ahead = 0, behind = 0 } = summary?.upstream === null ? {} : (summary ?? {})
  // 1 ahead and 3 behind give sync, 2 ahead alone push, 1 behind alone pull. A missing summary
  // counts as 0 for both and gives fetch.
  const type = ahead ? (behind ? 'sync' : 'push') : behind ? 'pull' : 'fetch'
  return { type, ...REMOTE_ACTIONS[type] }
}

/**
 * The tracking counts are shown whatever the upstream is, whereas gitRemoteActionOf ignores them
 * if it is null.
 */
export function describeGitSummary({
  branch,
  detached,
  headSha,
  ahead,
  behind,
  stagedCount,
  unstagedCount,
}: GitRepoSummary): Record<'head' | 'tracking' | 'changes', { text: string; hint: string }> {
  // A detached HEAD has no branch, so the first seven characters of the commit stand in:
  // c0ffee1234 becomes c0ffee1. With neither, the text is empty.
  const head = branch ?? headSha?.slice(0, 7) ?? ''
  // Zero counts are dropped, so a branch that is level with its counterpart has empty tracking
  // texts.
  const counts = [
    { count: ahead, sign: '↑', word: 'ahead' },
    { count: behind, sign: '↓', word: 'behind' },
  ].filter(({ count }) => count)
  return {
    head: { text: head, hint: detached ? `Detached HEAD at ${head}` : head },
    tracking: {
      text: counts.map(({ sign, count }) => `${sign}${count}`).join('\u00A0'),
      hint: counts.map(({ count, word }) => `${count} ${word}`).join(', '),
    },
    changes: {
      text: `${stagedCount}/${unstagedCount}`,
      hint: `${stagedCount} staged, ${unstagedCount} unstaged`,
    },
  }
}
