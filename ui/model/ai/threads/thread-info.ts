import type { AiSessionHistoryEntry, AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { isPathInside } from '@shared/paths.ts'
import { findWorktreeOfPath } from '../../git/worktree-of-path.ts'

// What the card of a thread tells of the place where it works and of its task.

export interface ThreadWorkspaceInfo {
  projectId: string
  projectName: string
  branch: string | null
  isWorktree: boolean
  /** The folder in which the thread worked is gone. */
  worktreeMissing: boolean
  dirty: boolean | null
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
    /** Where the project's own checkout stands, as far as it was read. */
    checkoutOf: (projectId: string) => CheckoutPlace | null | undefined
  },
): ThreadWorkspaceInfo | null {
  const project = context.getProjectForCwd(projectRootPath ?? cwd)
  if (!project) return null
  const known = context.linkedWorktrees[project.id]
  const worktree = findWorktreeOfPath(known, cwd)
  // A folder of the project's own checkout is no worktree.
  const isWorktree = !!worktree || (!!projectRootPath && !isPathInside(cwd, projectRootPath))
  const base = { projectId: project.id, projectName: project.name, isWorktree }
  if (!isWorktree) {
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
    // Worktrees that were never read aren't gone.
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
  if (link?.kind !== 'task' || !(Number(link.taskNumber) > 0)) return null
  const taskId = String(link.taskId)
  const task = findTask(taskId)
  return {
    projectId: String(link.projectId),
    taskId,
    number: task?.number ?? Number(link.taskNumber),
    title: task?.title ?? null,
    statusLabel: task?.statusLabel ?? null,
  }
}

/** Whether the title says all that the first prompt would: it is its beginning, or the whole of it. */
export function titleRepeatsPrompt(title: string, firstPrompt: string): boolean {
  return title.replace(/…$/, '') === firstPrompt.slice(0, title.length)
}
