import { UNANSWERED } from '@shared/errors.ts'
import { TaskClient } from '../task-client.ts'
import type { GitTasks } from './git-tasks.ts'
import type { WorktreeChange } from './worktrees/worktree-leases.ts'

/** Command-line argument that starts the backend's program as the git process instead. */
export const GIT_PROCESS = 'git-process'

/**
 * Runs git tasks in a process of their own, so that they don't block the backend. It also reports changes in watched checkouts.
 */
export const gitClient = new TaskClient<GitTasks, WorktreeChange>(GIT_PROCESS, UNANSWERED, 'unanswered')
