import { appendFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { currentBranch } from '../current-branch.ts'
import { tryMerge } from '../merge-room.ts'
import { NOBODY } from '../put-away.ts'
import { DIFF_OPTIONS } from '../reads/diff-files.ts'
import { exactPath, findCommits, requireCommit, requireRepository } from '../repository.ts'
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

/**
 * Returns the lines that each of these commits adds and removes, with the names of the files. With `-R`, those that its revert would.
 */
async function readChangedLines(cwd: string, commits: readonly string[], ...how: '-R'[]): Promise<string[]> {
  const options = [...DIFF_OPTIONS, ...how, '--root', '--no-renames', '--no-prefix', '--unified=0', '--stdin']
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

/** Returns a commit that has all changes between two others, as a squash merge would. */
const squash = async (cwd: string, base: string, head: string): Promise<string> =>
  (
    await runGit(cwd, ['commit-tree', '-p', base, '-m', 'To compare', `${head}^{tree}`], { env: NOBODY })
  ).trim()
const findBase = async (cwd: string, tip: string, head: string): Promise<string> =>
  (await runGit(cwd, ['merge-base', tip, head], { goodCodes: [1] })).trim()

/** Tells if a merge of these commits would change nothing. */
async function hasAll(cwd: string, tip: string, head: string): Promise<boolean> {
  // Older versions of git can't merge without a checkout, so only the history can be compared.
  const merged = await tryMerge(cwd, tip, head).catch((error: GitError) => {
    if (error.reason !== 'tooOld') throw error
    return null
  })
  if (!merged || merged.conflicts.length) return false
  return merged.tree === (await runGit(cwd, ['rev-parse', `${tip}^{tree}`])).trim()
}

async function compareContent(cwd: string, tip: string, head: string): Promise<boolean> {
  const base = await findBase(cwd, tip, head)
  if (!base) return false
  const trees = await runGit(cwd, ['rev-parse', ...[base, head].map(commit => `${commit}^{tree}`)])
  const [before, after] = list(trees)
  // Commits that cancel each other out, such as a change and its revert, would always seem merged, although they exist nowhere
  // else.
  if (before === after) return false
  if (await hasAll(cwd, tip, head)) return true
  // If the target branch has changed the same lines since, its history still has the commits, one by one or squashed into one.
  return (
    (await hasEqualCommits(cwd, tip, head)) ||
    (await hasEqualCommits(cwd, tip, await squash(cwd, base, head)))
  )
}

/** Tells if a branch has reverted changes that were merged into it without their commits. */
async function findRevert(cwd: string, tip: string, head: string): Promise<boolean> {
  const base = await findBase(cwd, tip, head)
  if (!base || (await hasAll(cwd, tip, head))) return false
  const touched = await runGit(cwd, ['diff', '--name-only', '--no-renames', '-z', base, head])
  const paths = touched.split('\0').filter(Boolean).map(exactPath)
  if (!paths.length) return false
  const input = [tip, `^${base}`, '--', ...paths, ''].join('\n')
  const commits = list(await runGit(cwd, ['rev-list', '--topo-order', '--no-merges', '--stdin'], { input }))
  if (!commits.length) return false
  const [made, undone] = [await readChangedLines(cwd, commits), await readChangedLines(cwd, commits, '-R')]
  // The newest of these commits counts, because a revert may have been reverted.
  const isUndone = (lines: string) => {
    const at = undone.indexOf(lines)
    return at >= 0 && !made.slice(0, at).includes(lines)
  }
  const own = await listCommits(cwd, head, `^${base}`)
  const [whole = ''] = await readChangedLines(cwd, [await squash(cwd, base, head)])
  return isUndone(whole) || (await readChangedLines(cwd, own)).every(isUndone)
}

type Comparison = (cwd: string, tip: string, head: string) => Promise<boolean>
const MAX_COMPARED = 1000
/** Caches the results of a comparison. They stay valid, because commits never change. Both have to be given by their full ids. */
function cached(compare: Comparison): Comparison {
  const results = new Map<string, Promise<boolean>>()
  return (cwd, tip, head) => {
    const key = `${tip} ${head}`
    const result = results.get(key) ?? compare(cwd, tip, head)
    if (results.size >= MAX_COMPARED) results.clear()
    results.set(key, result)
    result.catch(() => results.delete(key))
    return result
  }
}
/** Tells if a branch's last commit (`tip`) contains all changes of another commit (`head`) that isn't in its history. */
export const hasContent = cached(compareContent)
const hasReverted = cached(findRevert)

async function listLeft(cwd: string, head: string, { branch, tips }: Target): Promise<string[]> {
  const all = await listCommits(cwd, head, ...without(tips))
  if (!all.length) return all
  const notes = await readNotes(cwd, branch)
  // A recorded commit may be missing here: it was never fetched, or git has deleted it since.
  const told = await findCommits(
    cwd,
    notes.flatMap(note => (note.at ? [] : note.head)),
  )
  const seen: string[] = []
  for (const note of notes)
    if (note.at && all.includes(note.head) && (await isInOne(cwd, note.at, tips))) seen.push(note.head)
  const known = [...told, ...seen]
  const rest = known.length ? await listCommits(cwd, head, ...without([...tips, ...known])) : all
  const isLeft = new Set(rest)
  const arrived = all.find(commit => !isLeft.has(commit))
  // After a revert, the target branch lacks the changes again.
  for (const tip of tips) if (arrived && (await hasReverted(cwd, tip, arrived))) return all
  if (!rest.length) return rest
  for (const at of tips)
    if ((await hasContent(cwd, at, head)) && !(await hasReverted(cwd, at, head))) {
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
  const base = await findBase(cwd, tip, head)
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
