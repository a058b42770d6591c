/*
 * Works out, for display, where a thread runs and which task it is linked to, and compares its
 * title with its prompt. The project is looked up first, then a linked worktree for the thread's
 * folder; branch and status come from that worktree or from the project's own checkout. All state
 * is handed in by the caller, and what isn't known becomes null.
 */
import type { AiSessionHistoryEntry, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { findWorktreeOfPath } from '../../git/worktree-of-path.ts'

export interface ThreadWorkspaceInfo {
  projectId: string
  projectName: string
  branch: string | null
  isWorktree: boolean
  worktreeMissing: boolean
  /**
   * Null means not known, unlike false.
   */
  dirty: boolean | null
  /**
   * Filled only for the project's own checkout; in a worktree, ahead and behind are null.
   */
  ahead: number | null
  behind: number | null
  targetBranch: string | null
}

interface CheckoutPlace {
  branch: string | null
  dirty?: boolean
  ahead?: number
  behind?: number
}

export function threadWorkspaceInfo(
  { cwd, projectRootPath }: Pick<AiSessionHistoryEntry, 'cwd' | 'projectRootPath'>,
  context: {
    getProjectForCwd: (cwd: string) => Project | null | undefined
    linkedWorktrees: Readonly<Record<string, readonly GitLinkedWorktree[] | undefined>>
    /** Branch and status of the project's own checkout; undefined until read. */
    checkoutOf: (projectId: string) => CheckoutPlace | null | undefined
  },
): ThreadWorkspaceInfo | null {
  // The root goes first because a worktree's folder may lie outside the project.
  const project = context.getProjectForCwd(projectRootPath ?? cwd)
  if (!project) return null
  const known = context.linkedWorktrees[project.id]
  // When this finds none, the paths decide: with the root /p, a thread in /p/src is in the
  // project's own checkout, while one in /worktrees/fix still counts as being in a worktree.
  const worktree = findWorktreeOfPath(known, cwd)
  // A subfolder of the project's own checkout isn't a worktree.
  const isWorktree = !!worktree || (!!projectRootPath && !isPathInside(cwd, projectRootPath))
  const base = { projectId: project.id, projectName: project.name, isWorktree }
  if (!isWorktree) {
    // Until the checkout has been read, the substitute object gives a null branch, and the
    // defaults turn the other absent fields into null.
    const {
      ahead = null,
      behind = null,
      branch,
      dirty = null,
    } = context.checkoutOf(project.id) ?? { branch: null }
    return { ...base, branch, dirty, ahead, behind, targetBranch: null, worktreeMissing: false }
  }
  return {
    ...base,
    branch: worktree?.branch ?? null,
    dirty: worktree?.dirty ?? null,
    ahead: null,
    behind: null,
    targetBranch: worktree?.targetBranch ?? null,
    // Before the worktrees are read, none counts as missing.
    worktreeMissing: !!known && (!worktree || worktree.prunable),
  }
}

export interface ThreadTaskInfo {
  projectId: string
  taskId: string
  number: number
  title: string | null
  statusLabel: string | null
}
export function threadTaskInfo(
  link: AiThreadSummary['link'],
  findTask: (taskId: string) => { number: number; title: string; statusLabel: string | null } | null,
): ThreadTaskInfo | null {
  // Number gives NaN for a missing or non-numeric value, and NaN > 0 is false, so such links are
  // refused along with 0. A test for <= 0 would let NaN through.
  if (link?.kind !== 'task' || !(Number(link.taskNumber) > 0)) return null
  const taskId = String(link.taskId)
  const task = findTask(taskId)
  // The number of the task that was found outranks the one kept in the link; if none is found, the
  // link still supplies a number, but title and status stay null.
  return {
    projectId: String(link.projectId),
    taskId,
    number: task?.number ?? Number(link.taskNumber),
    title: task?.title ?? null,
    statusLabel: task?.statusLabel ?? null,
  }
}

/** Whether the title is only the beginning of the first prompt, so that showing both would repeat it. */
export function titleRepeatsPrompt(title: string, firstPrompt: string): boolean {
  return title.replace(/…$/, '') === firstPrompt.slice(0, title.length)
}
