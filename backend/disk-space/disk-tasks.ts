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
import { deleteTree, settleRemoval } from './take-away.ts'

/** What the disk process can do: plain data in, plain data out. */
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
  // While one is looked at under another name, it is gone for who comes second: git would forget it.
  removeWorktree: (request: RemoveWorktree) => runAlone(request.cwd, () => removeWorktree(request)),
  reviewWorktree,
  runCommand: ({ args }: { args: readonly string[] }) => runCommand(args),
  settleRemoval,
}
export type DiskTasks = typeof diskTasks

/** Counts the scans that were given up. */
let given = 0
/** What the processes do that only look, and that everybody else goes before. */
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
