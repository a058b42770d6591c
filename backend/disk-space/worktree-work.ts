import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import type { DiskHolder, DiskWorktree, DiskWorktreeOwner } from '@shared/contract/disk-space.ts'
import type { GitLinkedWorktree } from '@shared/contract/git.ts'
import type { Task } from '@shared/contract/task-records.ts'
import { isPathInside } from '@shared/paths.ts'
import { isDoneStatus, isTaskAtWork, roleOfStatus } from '@shared/tasks/workflow-rules.ts'
import type { Invoke } from '../service.ts'

/** Ids of threads begin with this if an agent has started them. */
const RUN_THREAD = 'run-'

/** Finds out what a worktree is for, if that work is finished, and which task, thread or terminal uses it. */
export class WorktreeWork {
  constructor(
    private readonly invoke: Invoke,
    private readonly listActivity: () => readonly ActivityItem[],
    private readonly findReference: (path: string) => string | null,
  ) {}

  private listTasks(path: string): Promise<Task[]> {
    return this.invoke('list_tasks_in_worktree', { cwd: path })
  }
  /** Reads all threads. That is done once for several worktrees, because there may be thousands. */
  listThreads(): Promise<AiThreadSummary[]> {
    return this.invoke('list_ai_thread_summaries', null)
  }

  async describe(
    worktree: GitLinkedWorktree,
    all?: readonly AiThreadSummary[],
  ): Promise<Pick<DiskWorktree, 'owner' | 'lifecycle'>> {
    const { appManaged, branch, path, pullRequest, threadId } = worktree
    const statuses = await this.invoke('list_task_statuses', null)
    const tasks = await this.listTasks(path)
    const threads = (all ?? (await this.listThreads())).filter(({ cwd }) => isPathInside(cwd, path))
    const isDone = ({ status }: Task) => isDoneStatus(statuses, status)
    // A task that isn't finished comes first, because sub-tasks may use the same worktree.
    const task = tasks.find(one => !isDone(one)) ?? tasks.find(({ envId }) => envId) ?? tasks[0]
    const thread = threads.find(one => one.threadId === threadId)
    // Threads that belong to a task are finished when the task is.
    const others = threads.filter(({ archived, link }) => !archived && link?.kind !== 'task')
    // Work on a branch that the person has made never counts as finished, because only they know. A task may have got its branch
    // when it was completed.
    const isOurs =
      appManaged ||
      pullRequest !== null ||
      tasks.some(({ workflow }) => workflow.postCompletion?.branch === branch)
    const isOver = (task ? isDone(task) : !!thread?.archived) && !others.length
    const isFinished = isOver && isOurs && !this.findReference(path)
    return {
      owner: this.describeOwner(task, task && roleOfStatus(statuses, task.status), {
        pullRequest,
        threadId,
        thread,
      }),
      lifecycle: isFinished ? this.describeEnd(tasks, thread?.updatedAt) : { kind: 'active' },
    }
  }
  private describeEnd(
    tasks: readonly Task[],
    threadUpdatedAt: string | undefined,
  ): DiskWorktree['lifecycle'] {
    const times = tasks.length
      ? tasks.flatMap(({ closedAt }) => closedAt ?? [])
      : threadUpdatedAt
        ? [Date.parse(threadUpdatedAt)]
        : []
    return {
      kind: 'finished',
      ...(tasks.length > 0 && { reason: 'taskDone' }),
      ...(times.length > 0 && { sinceMs: Math.max(...times) }),
    }
  }
  private describeOwner(
    task: Task | undefined,
    statusRole: ReturnType<typeof roleOfStatus>,
    {
      pullRequest,
      thread,
      threadId,
    }: Pick<GitLinkedWorktree, 'pullRequest' | 'threadId'> & {
      thread: { title: string; archived: boolean } | undefined
    },
  ): DiskWorktreeOwner {
    if (task && statusRole) {
      const { id: taskId, projectId, number, title, closedAt } = task
      return {
        kind: 'task',
        taskId,
        projectId,
        number,
        title,
        statusRole,
        ...(closedAt && { closedAtMs: closedAt }),
      }
    }
    // The state of a pull request isn't shown, because only the forge knows it, and asking may take long.
    if (pullRequest) return { kind: 'pullRequest', number: pullRequest, state: 'unknown' }
    if (threadId?.startsWith(RUN_THREAD))
      return { kind: 'agentRun', runId: threadId.slice(RUN_THREAD.length) }
    return thread ? { kind: 'thread', title: thread.title, archived: thread.archived } : { kind: 'none' }
  }

  async isFinished(worktree: GitLinkedWorktree): Promise<boolean> {
    const { lifecycle } = await this.describe(worktree)
    return lifecycle.kind === 'finished'
  }

  /** Finds the task, thread or terminal that works in a worktree. With `isWhole`, a terminal that does nothing counts, too. */
  async findUser(path: string, isWhole = false): Promise<DiskHolder | null> {
    const task = (await this.listTasks(path)).find(isTaskAtWork)
    if (task) return { kind: 'taskLease', taskId: task.id, number: task.number }
    for (const { binding, command, cwd, key, kind, label, live, stop, threadId } of this.listActivity()) {
      const folder = (binding && 'cwd' in binding && binding.cwd) || cwd
      if (!folder || !isPathInside(folder, path)) continue
      if (kind === 'aiThread' && live) return { kind: 'aiSession', title: label, threadId: threadId ?? key }
      if (kind !== 'aiThread' && stop === 'terminalSession' && (live || isWhole))
        return { kind: 'terminal', title: label, ...(command && { command }) }
    }
    return null
  }
}
