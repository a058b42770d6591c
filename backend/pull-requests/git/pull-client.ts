import { gitClient } from '../../git/git-client.ts'
import type { TaskClient } from '../../task-client.ts'
import type { GitTasks } from '../../git/git-tasks.ts'
import type { pullTasks } from './pull-tasks.ts'

/** Runs tasks in the git process. It is the same client as `gitClient`, but also knows the tasks for pull requests. */
export const pullClient = gitClient as TaskClient<GitTasks & typeof pullTasks, unknown>
