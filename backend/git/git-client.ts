import { UNANSWERED } from '@shared/errors.ts'
import { TaskClient } from '../task-client.ts'
import type { GitTasks } from './git-tasks.ts'
import type { WorktreeChange } from './worktrees/worktree-leases.ts'

/** The argument that makes our own program the git process. */
export const GIT_PROCESS = 'git-process'

/** It also tells what changes in the checkouts that are watched. */
export const gitClient = new TaskClient<GitTasks, WorktreeChange>(GIT_PROCESS, UNANSWERED, 'unanswered')
