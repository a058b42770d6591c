import { findHead, findRepositoryFolder } from './branch-of-folder.ts'

/** What the person does to branches here themselves, and so has agreed to for whoever works there. */

const switched = new Map<string, { head: string; at: number }>()
export async function noteSwitch<T>(folder: string, work: Promise<T>): Promise<T> {
  const result = await work
  const { file, text } = findHead(folder)
  switched.set(file, { head: text, at: Date.now() })
  return result
}
/** Whether the folder is where the person has switched it to since then. */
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
/** What a branch is called that had this name then: another one may have it by now. */
export function nameNow(folder: string, branch: string, atMs: number): string {
  const repository = findRepositoryFolder(folder)
  const since = renames.filter(rename => rename.repository === repository && rename.at >= atMs)
  return since.reduce((name, { before, now }) => (name === before ? now : name), branch)
}
