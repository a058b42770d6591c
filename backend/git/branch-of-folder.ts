import { dirname, join, resolve } from 'node:path'
import { readPlainFileSync } from '../read-plain-file.ts'

const MAX_HEAD = 4096
function readText(path: string): string {
  try {
    return String(readPlainFileSync(path, MAX_HEAD) ?? '')
  } catch {
    return ''
  }
}

/** In a worktree it stands apart from the folder, and in a folder below the top of a repository above that. */
function findHead(folder: string): { file: string; text: string } {
  const [, place = '.git'] = /^gitdir: (.*)$/m.exec(readText(join(folder, '.git'))) ?? []
  const file = resolve(folder, place, 'HEAD')
  const text = readText(file)
  const above = dirname(folder)
  return text || above === folder ? { file, text } : findHead(above)
}
const branchOf = (head: string) => /^ref: refs\/heads\/(.+)$/m.exec(head)?.[1] ?? ''

/** Without asking git, which takes its time to start. Empty where there is none, as between two branches. */
export const findBranch = (folder: string): string => branchOf(findHead(folder).text)

const switched = new Map<string, { head: string; at: number }>()
/** For a switch by the person, who has agreed to it that whoever works in the folder goes on in that branch. */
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

const renamed = new Map<string, string>()
/** Of a branch that the person has renamed: whoever works there still does. */
export const nameNow = (branch: string): string => renamed.get(branch) ?? branch
export async function noteRename<T>(before: string, now: string, work: Promise<T>): Promise<T> {
  const result = await work
  renamed.set(before, now)
  renamed.delete(now)
  return result
}
