import { UNANSWERED } from '@shared/errors.ts'
import { TaskClient } from '../task-client.ts'
import type { GitTasks } from './git-tasks.ts'
import type { WorktreeChange } from './worktrees/worktree-leases.ts'

/** Argument that starts the backend's program as the git process. */
export const GIT_PROCESS = 'git-process'

/** Runs git tasks in the git process, which also reports changes in watched checkouts. */
export const gitClient = new TaskClient<GitTasks, WorktreeChange>(GIT_PROCESS, UNANSWERED, 'unanswered')
