import { appendFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { currentBranch } from '../current-branch.ts'
import { tryMerge } from '../merge-room.ts'
import { NOBODY } from '../put-away.ts'
import { DIFF_OPTIONS } from '../reads/diff-files.ts'
import { findCommits, requireCommit, requireRepository } from '../repository.ts'
import { type GitError, runGit } from '../run-git.ts'

/** Commits of a worktree, a task or a pull request, and the branch into which they are to be merged. */
export interface Work {
  cwd: string
  /** Full id of the last commit. */
  head: string
  /** Branch into which the commits are to be merged. If it is null or deleted, the branch in the project's folder is used. */
  target: string | null
}
export interface Arrival {
  /** Commits that aren't merged into the target branch yet, the newest first. */
  left: string[]
  /** Last merged commit. A diff from there to `head` shows the unmerged changes. */
  since: string
}

/**
 * File in the repository's git folder that lists commits whose changes were merged without the commits themselves, as by a squash
 * merge. Each line has the commit, the target branch, and that branch's commit that contains the changes; this one is missing if
 * only a forge has reported the merge. Without the file, a merged commit would count as unmerged again once the target branch
 * changes the same lines.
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
/** Records that a forge has merged a pull request up to its last commit. Later commits of the same branch count as unmerged. */
export async function noteArrived({ cwd, head, branch }: { cwd: string } & Note): Promise<null> {
  const known = await readNotes(cwd, branch)
  if (!known.some(note => note.head === head && !note.at)) await writeNote(cwd, { head, branch })
  return null
}

const list = (text: string): string[] => text.split('\n').filter(Boolean)

interface Target {
  branch: string
  /** Last commits of the local branch and of its remote branches. */
  tips: string[]
}
/**
 * Finds the target branch in this repository and at its remotes, because a merge at a forge is in the local branch only after a
 * pull.
 */
async function findTarget(cwd: string, name: string | null): Promise<Target> {
  const read = async (format: string, ...refs: string[]) =>
    list(await runGit(cwd, ['for-each-ref', `--format=%(${format})`, ...refs]))
  const find = async (branch: string): Promise<Target> => {
    const here = `refs/heads/${branch}`
    const remote = await read('refname', `refs/remotes/${branch}`, `refs/remotes/*/${branch}`)
    // If a remote has the same name as the branch, git lists all branches of that remote, too.
    const places = [...remote.filter(ref => ref.endsWith(`/${branch}`)), ...(await read('upstream', here))]
    const tips = [await read('objectname', here), await read('objectname', here, ...places)]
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

/** Returns the lines that each of these commits adds and removes, with the names of the files. */
async function readChangedLines(cwd: string, commits: readonly string[]): Promise<string[]> {
  const options = [...DIFF_OPTIONS, '--root', '--no-renames', '--unified=0', '--stdin']
  const patches = await runGit(cwd, ['diff-tree', ...options], { input: `${commits.join('\n')}\n` })
  const changes: string[][] = []
  for (const line of patches.split('\n'))
    if (/^[0-9a-f]{40,}$/.test(line)) changes.push([])
    else if (/^[-+]/.test(line)) changes.at(-1)!.push(line)
  return changes.map(lines => lines.join('\n'))
}
/**
 * Tells if a branch has a commit with the same changes for each commit of another branch. A merge commit never counts as the same.
 */
async function hasEqualCommits(cwd: string, tip: string, head: string): Promise<boolean> {
  const range = `${tip}...${head}`
  if (await runGit(cwd, ['rev-list', '--max-count=1', '--cherry-pick', '--right-only', range])) return false
  // Git has ignored all blanks in this comparison. A commit that only indents lines again would count as the one that added them.
  const marked = list(await runGit(cwd, ['rev-list', '--cherry-mark', range]))
  const equal = marked.flatMap(line => (line.startsWith('=') ? line.slice(1) : []))
  const own = new Set(await listCommits(cwd, head, `^${tip}`))
  const there = new Set(
    await readChangedLines(
      cwd,
      equal.filter(commit => !own.has(commit)),
    ),
  )
  return (await readChangedLines(cwd, [...own])).every(lines => there.has(lines))
}

async function compareContent(cwd: string, tip: string, head: string): Promise<boolean> {
  const base = (await runGit(cwd, ['merge-base', tip, head], { goodCodes: [1] })).trim()
  if (!base) return false
  const trees = await runGit(cwd, ['rev-parse', ...[base, head, tip].map(commit => `${commit}^{tree}`)])
  const [before, after, there] = list(trees)
  // Commits that cancel each other out, such as a change and its revert, would always seem merged, although they exist nowhere
  // else.
  if (before === after) return false
  // The changes are merged if another merge would change nothing.
  const merged = await tryMerge(cwd, tip, head).catch((error: GitError) => {
    // Older versions of git can't merge without a checkout, so only the comparisons below remain.
    if (error.reason !== 'tooOld') throw error
    return null
  })
  if (merged && !merged.conflicts.length && merged.tree === there) return true
  // If the target branch has changed the same lines since, its history still has the commits, one by one or squashed into one.
  const args = ['commit-tree', '-p', base, '-m', 'To compare', after!]
  const squashed = (await runGit(cwd, args, { env: NOBODY })).trim()
  return (await hasEqualCommits(cwd, tip, head)) || (await hasEqualCommits(cwd, tip, squashed))
}
const MAX_COMPARED = 1000
/** Results of `compareContent`. They stay valid, because commits never change. */
const compared = new Map<string, Promise<boolean>>()
/**
 * Tells if a branch's last commit (`tip`) contains all changes of another commit (`head`) that isn't in its history. Both have to
 * be full ids, because the results are cached.
 */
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
  // A recorded commit may be missing here: it was never fetched, or git has deleted it since.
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
/** Tells if a commit is in the history of one of these branches. A reset of the branch may have removed it there. */
const isInOne = async (cwd: string, commit: string, tips: readonly string[]): Promise<boolean> =>
  !(await listCommits(cwd, commit, ...without(tips))).length

/**
 * Finds out which commits are merged into the target branch: by a merge, a squash or a rebase, here or at a remote. Every part of
 * Orvo that shows or needs to know whether something is merged asks this function. It throws if git fails, because an unknown state
 * is neither.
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
  // A merge of the target branch into these commits may be newer than the last merged commit.
  const newest = list(await runGit(cwd, ['merge-base', '--independent', base, arrived]))
  return { left, since: newest.includes(base) ? base : arrived }
}
export const hasArrived = async (work: Work): Promise<boolean> => !(await findArrival(work)).left.length

/**
 * Returns the last commit of the target branch, here or at a remote, if it contains all of the given commits. Null if they aren't
 * merged, or if the merge is only at a forge and wasn't fetched yet.
 */
export async function findArrivedAt({ cwd, head, target }: Work): Promise<string | null> {
  const { branch, tips } = await findTarget(cwd, target)
  const places = (await readNotes(cwd, branch)).flatMap(note => (note.head === head && note.at) || [])
  for (const tip of tips)
    for (const place of [head, ...places]) if (await isInOne(cwd, place, [tip])) return tip
  for (const tip of tips) if (await hasContent(cwd, tip, head)) return tip
  return null
}
