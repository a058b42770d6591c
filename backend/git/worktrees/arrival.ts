import { appendFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { currentBranch } from '../current-branch.ts'
import { tryMerge } from '../merge-room.ts'
import { NOBODY } from '../put-away.ts'
import { findCommits, requireCommit, requireRepository } from '../repository.ts'
import { type GitError, runGit } from '../run-git.ts'

/** The commits of a worktree, a task or a pull request, and where they are to arrive. */
export interface Work {
  cwd: string
  /** Id of the last commit. */
  head: string
  /** Branch into which the work goes. Null, or a branch that is gone, stands for the one in the project's folder. */
  target: string | null
}
export interface Arrival {
  /** Commits that have not arrived in the target branch, the newest first. */
  left: string[]
  /** The last commit before these. What changed after it is what the target branch lacks. */
  since: string
}

/**
 * One line for each commit that arrived in a branch without becoming part of its history, as after a squash merge: the commit, the
 * branch, and the branch's commit that had the changes. That last one is missing if only a forge knows it. The branch may change
 * the same lines later, and nothing else would tell then that the work had arrived.
 */
const FILE = 'orvo-arrived'
interface Note {
  head: string
  branch: string
  at?: string | undefined
}
async function readNotes(cwd: string, target: string): Promise<Note[]> {
  const { commonDir } = await requireRepository(cwd)
  const text = await readFile(join(commonDir, FILE), 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  return text.split('\n').flatMap(line => {
    const [head, branch, at] = line.split(' ')
    return head && branch === target ? { head, branch, at } : []
  })
}
async function writeNote(cwd: string, { head, branch, at }: Note): Promise<void> {
  const { commonDir } = await requireRepository(cwd)
  await appendFile(join(commonDir, FILE), `${[head, branch, at].filter(Boolean).join(' ')}\n`)
}
/** Writes down that a forge has merged a pull request, for its last commit. Later commits of the same branch haven't arrived. */
export async function noteArrived({ cwd, head, branch }: { cwd: string } & Note): Promise<null> {
  const known = await readNotes(cwd, branch)
  if (!known.some(note => note.head === head && !note.at)) await writeNote(cwd, { head, branch })
  return null
}

const list = (text: string): string[] => text.split('\n').filter(Boolean)

interface Target {
  branch: string
  /** The branch's last commit here, and then those at the remotes. */
  tips: string[]
}
/** Finds the target branch, here and at the remotes: a merge at a forge is there before anybody has pulled it. */
async function findTarget(cwd: string, name: string | null): Promise<Target> {
  const read = async (format: string, ...refs: string[]) =>
    list(await runGit(cwd, ['for-each-ref', `--format=%(${format})`, ...refs]))
  const find = async (branch: string): Promise<Target> => {
    const here = `refs/heads/${branch}`
    const places = [`refs/remotes/${branch}`, `refs/remotes/*/${branch}`, ...(await read('upstream', here))]
    const tips = [await read('objectname', here), await read('objectname', ...places)]
    return { branch, tips: [...new Set(tips.flat())] }
  }
  const wanted = name ? await find(name) : null
  if (wanted?.tips.length) return wanted
  const current = await currentBranch(cwd)
  return current ? await find(current) : { branch: 'HEAD', tips: [await requireCommit(cwd, 'HEAD')] }
}

const without = (commits: readonly string[]) => commits.map(commit => `^${commit}`)
const listCommits = async (cwd: string, ...range: string[]) =>
  list(await runGit(cwd, ['rev-list', '--topo-order', '--stdin'], { input: `${range.join('\n')}\n` }))

/** Tells if a history has every commit of another, each with the same changes. A merge never counts as the same. */
const hasEqualCommits = async (cwd: string, tip: string, head: string): Promise<boolean> =>
  !(await runGit(cwd, ['rev-list', '--max-count=1', '--cherry-pick', '--right-only', `${tip}...${head}`]))

async function compareContent(cwd: string, tip: string, head: string): Promise<boolean> {
  const base = (await runGit(cwd, ['merge-base', tip, head], { goodCodes: [1] })).trim()
  if (!base) return false
  const trees = await runGit(cwd, ['rev-parse', ...[base, head, tip].map(commit => `${commit}^{tree}`)])
  const [before, after, there] = list(trees)
  // The commits change nothing in sum, for example because one reverts the other. They would always seem merged, although they
  // exist nowhere else.
  if (before === after) return false
  // Merging the work again would change nothing.
  const merged = await tryMerge(cwd, tip, head).catch((error: GitError) => {
    // Older versions of git can't merge without a checkout. The comparisons below still work there.
    if (error.reason !== 'tooOld') throw error
    return null
  })
  if (merged && !merged.conflicts.length && merged.tree === there) return true
  // The branch may have changed the same lines since. Then its history still has the commits, one by one or squashed into one.
  const args = ['commit-tree', '-p', base, '-m', 'To compare', after!]
  const squashed = (await runGit(cwd, args, { env: NOBODY })).trim()
  return (await hasEqualCommits(cwd, tip, head)) || (await hasEqualCommits(cwd, tip, squashed))
}
const MAX_COMPARED = 1000
/** Answers of `compareContent`. They never change, because commits don't. */
const compared = new Map<string, Promise<boolean>>()
/** Tells if a commit has all changes of another that it doesn't descend from. Both have to be given by their ids. */
export function hasContent(cwd: string, tip: string, head: string): Promise<boolean> {
  const key = `${tip} ${head}`
  const known = compared.get(key) ?? compareContent(cwd, tip, head)
  if (compared.size >= MAX_COMPARED) compared.clear()
  compared.set(key, known)
  known.catch(() => compared.delete(key))
  return known
}

async function listLeft(cwd: string, head: string, { branch, tips }: Target): Promise<string[]> {
  const notes = await readNotes(cwd, branch)
  // The last commit of a pull request may never have been fetched, or git may have dropped it since.
  const told = await findCommits(
    cwd,
    notes.flatMap(note => (note.at ? [] : note.head)),
  )
  const range = [head, ...without([...tips, ...told])]
  const left = await listCommits(cwd, ...range)
  if (!left.length) return left
  const seen: string[] = []
  for (const note of notes)
    if (note.at && left.includes(note.head) && (await isInOne(cwd, note.at, tips))) seen.push(note.head)
  const rest = seen.length ? await listCommits(cwd, ...range, ...without(seen)) : left
  if (!rest.length) return rest
  for (const at of tips)
    if (await hasContent(cwd, at, head)) {
      await writeNote(cwd, { head, branch, at })
      return []
    }
  return rest
}
/** Tells if a commit is part of one of these histories. It no longer is if the branch was reset to before that commit. */
const isInOne = async (cwd: string, commit: string, tips: readonly string[]): Promise<boolean> =>
  !(await listCommits(cwd, commit, ...without(tips))).length

/**
 * Finds out which commits of a work have arrived in its target branch: by a merge, a squash or a rebase, here or at a remote. Every
 * place that shows or needs to know if something is merged asks this function. If git fails, so does the question.
 */
export async function findArrival({ cwd, head, target }: Work): Promise<Arrival> {
  const place = await findTarget(cwd, target)
  const left = await listLeft(cwd, head, place)
  if (!left.length) return { left, since: head }
  const [tip = head] = place.tips
  const base = (await runGit(cwd, ['merge-base', tip, head], { goodCodes: [1] })).trim()
  const isLeft = new Set(left)
  const arrived = (await listCommits(cwd, head, `^${tip}`)).find(commit => !isLeft.has(commit))
  if (!arrived || !base) return { left, since: base || tip }
  // If the target branch was merged into the work since, that merge is newer than what had arrived before.
  const newest = list(await runGit(cwd, ['merge-base', '--independent', base, arrived]))
  return { left, since: newest.includes(base) ? base : arrived }
}
export const hasArrived = async (work: Work): Promise<boolean> => !(await findArrival(work)).left.length

/**
 * Returns the newest commit of the target branch that has all of a work, here or at a remote. Null if the work hasn't arrived, or
 * if only a forge has it so far.
 */
export async function findArrivedAt({ cwd, head, target }: Work): Promise<string | null> {
  const { branch, tips } = await findTarget(cwd, target)
  const places = (await readNotes(cwd, branch)).flatMap(note => (note.head === head && note.at) || [])
  for (const tip of tips)
    for (const place of [head, ...places]) if (await isInOne(cwd, place, [tip])) return tip
  for (const tip of tips) if (await hasContent(cwd, tip, head)) return tip
  return null
}
