import type { AutomationDebugRun } from '@shared/automations/records.ts'
import { findBranch } from '../git/branch-of-folder.ts'
import { isSwitchedSince, nameNow } from '../git/own-switches.ts'

const readBranch = (folder: string) => findBranch(folder) || null
const describe = (branch: string | null) => branch ?? 'no branch'

/**
 * The branches in which a run commits and pushes: for each folder, the one that was checked out when the run began there. The run's
 * own steps may change it. A branch that somebody else checks out meanwhile may be private, and gets nothing from the run.
 */
export class KeptBranches {
  private readonly branches = new Map<string, { name: string | null; at: number }>()

  /**
   * `record` tells the page in which folders the run keeps a branch. The page asks the person before it checks out another one
   * there.
   */
  constructor(private readonly record: AutomationDebugRun) {}

  keep(folder: string): void {
    if (this.branches.has(folder)) return
    this.branches.set(folder, { name: readBranch(folder), at: Date.now() })
    this.record.gitFolders = [...this.branches.keys()]
  }
  private find(folder: string): string | null {
    this.keep(folder)
    const { at, name } = this.branches.get(folder)!
    return name && nameNow(folder, name, at)
  }
  /**
   * Call this before a step that can check out a branch, and the returned function after it. The run then keeps the step's branch,
   * but not one that the person has checked out in Orvo meanwhile.
   */
  follow(): () => void {
    const since = Date.now()
    const kept = [...this.branches.keys()].filter(folder => readBranch(folder) === this.find(folder))
    return () => {
      for (const folder of kept)
        if (!isSwitchedSince(folder, since))
          this.branches.set(folder, { name: readBranch(folder), at: Date.now() })
    }
  }
  /** Returns the run's branch in a folder. Throws if another one is checked out. */
  require(folder: string): string | null {
    const [branch, now] = [this.find(folder), readBranch(folder)]
    if (branch === now) return branch
    throw new Error(
      `Nothing was done, because ${describe(now)} is checked out now. This run works on ${describe(branch)}.`,
    )
  }
}
