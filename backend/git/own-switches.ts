import { findHead, findRepositoryFolder } from './branch-of-folder.ts'

/**
 * Remembers checkouts and renames that the person made in Orvo. If the branch changed in any other way while an agent's edit
 * waited for permission, the person is warned before allowing it.
 */

const switched = new Map<string, { head: string; at: number }>()
export async function noteSwitch<T>(folder: string, work: Promise<T>): Promise<T> {
  const result = await work
  const { file, text } = findHead(folder)
  switched.set(file, { head: text, at: Date.now() })
  return result
}
/** Tells if the person checked out the folder's current branch in Orvo after `atMs`. */
export function isSwitchedSince(folder: string, atMs: number): boolean {
  const { file, text } = findHead(folder)
  const last = switched.get(file)
  return last !== undefined && last.head === text && last.at >= atMs
}

const renames: { repository: string; before: string; now: string; at: number }[] = []
export async function noteRename<T>(
  folder: string,
  before: string,
  now: string,
  work: Promise<T>,
): Promise<T> {
  const result = await work
  renames.push({ repository: findRepositoryFolder(folder), before, now, at: Date.now() })
  return result
}
/**
 * Returns the current name of the branch that was called `branch` at `atMs`. It may have been renamed, and another branch may
 * have the old name by now.
 */
export function nameNow(folder: string, branch: string, atMs: number): string {
  const repository = findRepositoryFolder(folder)
  const since = renames.filter(rename => rename.repository === repository && rename.at >= atMs)
  return since.reduce((name, { before, now }) => (name === before ? now : name), branch)
}
