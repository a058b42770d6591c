import { findHead, findRepositoryFolder } from './branch-of-folder.ts'

/** Records checkouts and renames that the person made in Orvo, so that agents in the same folder go on without asking. */

const switched = new Map<string, { head: string; at: number }>()
export async function noteSwitch<T>(folder: string, work: Promise<T>): Promise<T> {
  const result = await work
  const { file, text } = findHead(folder)
  switched.set(file, { head: text, at: Date.now() })
  return result
}
/** Whether the person checked out the folder's current branch here after `atMs`. */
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
/** The current name of a branch that was called `branch` at `atMs`. Another branch may have that name by now. */
export function nameNow(folder: string, branch: string, atMs: number): string {
  const repository = findRepositoryFolder(folder)
  const since = renames.filter(rename => rename.repository === repository && rename.at >= atMs)
  return since.reduce((name, { before, now }) => (name === before ? now : name), branch)
}
