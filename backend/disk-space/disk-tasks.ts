import { constants, setPriority } from 'node:os'
import { runAlone } from '../git/alone.ts'
import { type RemoveWorktree, removeWorktree } from '../git/worktrees/remove-worktree.ts'
import { findUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import {
  checkOutput,
  cleanOutput,
  countFiles,
  findOutputUsers,
  findProtectedOutput,
  inspectOutput,
} from './clean-output.ts'
import { findCargoTargets } from './external-targets.ts'
import { measureFolder } from './measure-folder.ts'
import { measureOutsideCaches } from './outside-caches.ts'
import { reviewWorktree } from './review-worktree.ts'
import { cancelCommands, runCommand } from './run-command.ts'
import { deleteTree, settleRemoval } from '../folders/remove-folder.ts'

/** Tasks of the process that examines and deletes folders. Arguments and results are sent as JSON. */
export const diskTasks = {
  cancelCommands,
  checkOutput,
  cleanOutput,
  countFiles: async ({ folder }: { folder: string }) => countFiles(folder),
  deleteTree: ({ folder }: { folder: string }) => deleteTree(folder),
  findOutputUsers: async (places: Parameters<typeof findOutputUsers>[0]) => findOutputUsers(places),
  findProtectedOutput,
  findUnsavedWork,
  inspectOutput,
  // A worktree is renamed for a moment while it is checked. Another removal at the same time wouldn't find it, and would make git
  // forget it. So they run one after the other.
  removeWorktree: (request: RemoveWorktree) => runAlone(request.cwd, () => removeWorktree(request)),
  reviewWorktree,
  runCommand: ({ args }: { args: readonly string[] }) => runCommand(args),
  settleRemoval,
}
export type DiskTasks = typeof diskTasks

/** Increases when the person cancels scans. Scans that began before that end then. */
let given = 0
/** Tasks of the processes that only measure folders. They run with low priority. */
export function createMeasureTasks() {
  setPriority(constants.priority.PRIORITY_LOW)
  return {
    async cancelMeasures(_: null) {
      given++
      return null
    },
    findCargoTargets,
    measureFolder({ path, patterns }: { path: string; patterns: readonly string[] }) {
      const own = given
      return measureFolder(path, () => given !== own, patterns)
    },
    measureOutsideCaches,
  }
}
export type MeasureTasks = ReturnType<typeof createMeasureTasks>
