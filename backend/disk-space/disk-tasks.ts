import { runAlone } from '../git/alone.ts'
import { type RemoveWorktree, removeWorktree } from '../git/worktrees/remove-worktree.ts'
import { findUnsavedWork } from '../git/worktrees/unsaved-work.ts'
import { checkOutput, cleanOutput, countFiles, findOutputUsers } from './clean-output.ts'
import { measureFolder } from './measure-folder.ts'
import { deleteTree, settleRemoval } from './take-away.ts'

/** Counts the scans that were given up. */
let given = 0

/** What the disk process can do: plain data in, plain data out. */
export const diskTasks = {
  async cancelMeasures(_: null) {
    given++
    return null
  },
  checkOutput,
  cleanOutput,
  countFiles: async ({ folder }: { folder: string }) => countFiles(folder),
  deleteTree: ({ folder }: { folder: string }) => deleteTree(folder),
  findOutputUsers: async (places: Parameters<typeof findOutputUsers>[0]) => findOutputUsers(places),
  findUnsavedWork,
  measureFolder({ path }: { path: string }) {
    const own = given
    return measureFolder(path, () => given !== own)
  },
  // While one is looked at under another name, it is gone for who comes second: git would forget it.
  removeWorktree: (request: RemoveWorktree) => runAlone(request.cwd, () => removeWorktree(request)),
  settleRemoval,
}
export type DiskTasks = typeof diskTasks
