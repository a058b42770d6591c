import { join } from 'node:path'
import { currentBranch } from '../current-branch.ts'
import { tryMerge } from '../merge-room.ts'
import { addToNote, readNote } from '../notes.ts'
import { isPartial, withOwnObjects } from '../own-index.ts'
import { NOBODY } from '../write-stashes.ts'
import { runFetch, WITHOUT_QUESTIONS } from '../remote-names.ts'
import { DIFF_OPTIONS } from '../reads/diff-files.ts'
import { exactPath, findCommit, findCommits, requireCommit, requireRepository } from '../repository.ts'
import { type GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'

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
  /** True if no commit was merged by a squash, a rebase or a cherry-pick, so that the branch can be merged as it is. */
  isNew?: boolean
}

/**
 * Notes that changes were merged without their commit, as by a squash merge. Without that, a merged commit would count as unmerged
 * again once the target branch changes the same lines.
 */
interface Note {
  head: string
  branch: string
  /** The target branch's commit that contains the changes. Missing if only a forge has reported the merge. */
  at?: string | undefined
}
async function readNotes(cwd: string, target: string): Promise<Note[]> {
  const { commonDir } = await requireRepository(cwd)
  return readNote(commonDir, 'arrived')
    .split('\n')
    .flatMap(line => {
      const [head, branch, at] = line.split(' ')
      return head && branch === target ? { head, branch, at } : []
    })
}
async function noteMerge(cwd: string, { head, branch, at }: Note): Promise<void> {
  const { commonDir } = await requireRepository(cwd)
  addToNote(commonDir, 'arrived', [head, branch, at].filter(Boolean).join(' '))
}
/** Records that a forge has merged a pull request up to its last commit. Later commits of the same branch count as unmerged. */
export async function noteArrived({ cwd, head, branch }: { cwd: string } & Note): Promise<null> {
  const known = await readNotes(cwd, branch)
  if (!known.some(note => note.head === head && !note.at)) await noteMerge(cwd, { head, branch })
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
  const find = async (branch: string): Promise<Target> => {
    const here = `refs/heads/${branch}`
    const places = [here, `refs/remotes/${branch}`, `refs/remotes/*/${branch}`]
    const fields = '%(refname)%00%(objectname)%00%(upstream)'
    const listed = list(await runGit(cwd, ['for-each-ref', `--format=${fields}`, ...places]))
    const refs = listed.map(line => line.split('\0') as [name: string, tip: string, upstream: string])
    const [own] = refs.filter(([name]) => name === here)
    // If a remote has the same name as the branch, git lists all branches of that remote, too.
    const others = refs.filter(([name]) => name !== here && name.endsWith(`/${branch}`))
    const upstream = own?.[2] && !refs.some(([name]) => name === own[2]) && (await findCommit(cwd, own[2]))
    const tips = [...(own ? [own] : []), ...others].map(([, tip]) => tip)
    return { branch, tips: [...new Set([...tips, ...(upstream ? [upstream] : [])])] }
  }
  const wanted = name ? await find(name) : null
  if (wanted?.tips.length) return wanted
  const current = await currentBranch(cwd)
  return current ? await find(current) : { branch: 'HEAD', tips: [await requireCommit(cwd, 'HEAD')] }
}

const without = (commits: readonly string[]) => commits.map(commit => `^${commit}`)
const listCommits = async (cwd: string, ...range: string[]) =>
  list(await runGit(cwd, ['rev-list', '--topo-order', '--stdin'], { input: `${range.join('\n')}\n` }))
const findBase = async (cwd: string, tip: string, head: string): Promise<string> =>
  (await runGit(cwd, ['merge-base', tip, head], { goodCodes: [1] })).trim()

/** Runs git in a repository, with objects that are deleted after the comparison of two branches. */
type Git = (args: readonly string[], input?: string) => Promise<string>
/**
 * Returns what each of these commits changes: the lines that it adds and removes with the names of the files, or only their numbers
 * (`--numstat`). With `-R`, it is what a revert would change. Merges and empty commits are left out.
 */
async function readChanges(
  git: Git,
  commits: readonly string[],
  ...how: ('-R' | '--numstat')[]
): Promise<Map<string, string>> {
  const options = [...DIFF_OPTIONS, ...how, '--root', '--no-renames', '--no-prefix', '--unified=0', '--stdin']
  const output = await git(['diff-tree', ...options], `${commits.join('\n')}\n`)
  const changes = new Map<string, string[]>()
  let lines: string[] = []
  let versions = ''
  for (const line of output.split('\n'))
    if (/^[0-9a-f]{40,}$/.test(line)) changes.set(line, (lines = []))
    else if (/^([-+\d]|diff --git |(old|new|deleted)( file)? mode )/.test(line)) lines.push(line)
    else if (line.startsWith('index ')) versions = line
    // A picture has no lines, so the ids of its versions tell what has changed.
    else if (line.startsWith('Binary files ')) lines.push(versions)
  return new Map([...changes].map(([commit, found]) => [commit, found.join('\n')]))
}
/**
 * Tells if a branch has a commit with the same changes for each commit of another branch. A merge commit never counts as the same.
 */
async function hasEqualCommits(git: Git, tip: string, head: string): Promise<boolean> {
  const range = `${tip}...${head}`
  if (await git(['rev-list', '--max-count=1', '--cherry-pick', '--right-only', range])) return false
  // Git has ignored all blanks in this comparison. A commit that only indents lines again would count as the one that added them.
  const marked = list(await git(['rev-list', '--cherry-mark', range]))
  const equal = marked.flatMap(line => (line.startsWith('=') ? line.slice(1) : []))
  const own = new Set(list(await git(['rev-list', head, `^${tip}`])))
  const others = equal.filter(commit => !own.has(commit))
  const there = new Set((await readChanges(git, others)).values())
  return [...(await readChanges(git, [...own])).values()].every(lines => there.has(lines))
}

/** Returns a commit that has all changes between two others, as a squash merge would. */
const squash = async (git: Git, base: string, head: string): Promise<string> =>
  (await git(['commit-tree', '-p', base, '-m', 'To compare', `${head}^{tree}`])).trim()

interface Compared {
  git: Git
  /** Last common commit of `tip` and `head`. */
  base: string
  tip: string
  head: string
  /** Whether a merge of `head` into `tip` would change nothing. */
  hasAll: boolean
}
async function compareContent({ base, git, hasAll, head, tip }: Compared): Promise<boolean> {
  const [before, after] = list(await git(['rev-parse', `${base}^{tree}`, `${head}^{tree}`]))
  // Commits that cancel each other out, such as a change and its revert, would always seem merged, although they exist nowhere
  // else.
  if (before === after) return false
  if (hasAll) return true
  // If the target branch has changed the same lines since, its history still has the commits, one by one or squashed into one.
  return (
    (await hasEqualCommits(git, tip, head)) ||
    (await hasEqualCommits(git, tip, await squash(git, base, head)))
  )
}

/** Tells if a branch has reverted changes that were merged into it without their commits. */
async function findRevert({ base, git, hasAll, head, tip }: Compared): Promise<boolean> {
  if (hasAll) return false
  const whole = await squash(git, base, head)
  const own = [whole, ...list(await git(['rev-list', head, `^${base}`]))]
  // Only commits with as many lines are read, because all changes of a long history would be too much.
  const sizes = new Set([
    ...(await readChanges(git, own, '--numstat')).values(),
    ...(await readChanges(git, own, '--numstat', '-R')).values(),
  ])
  const touched = (await git(['diff', '--name-only', '--no-renames', '-z', base, head])).split('\0')
  const range = [tip, `^${base}`, '--', ...touched.filter(Boolean).map(exactPath), '']
  // Without `--full-history`, git passes over a merged branch whose revert is undone by the time of the merge, and its commits.
  const log = ['rev-list', '--full-history', '--topo-order', '--no-merges', '--stdin']
  const since = touched.length > 1 ? list(await git(log, range.join('\n'))) : []
  const sized = await readChanges(git, since, '--numstat')
  const alike = since.filter(commit => sizes.has(sized.get(commit) ?? ''))
  if (!alike.length) return false
  const [made, undone] = [await readChanges(git, alike), await readChanges(git, alike, '-R')]
  // The newest of these commits counts, because a revert may have been reverted.
  const isUndone = (lines: string) => {
    const last = alike.find(commit => lines && [made.get(commit), undone.get(commit)].includes(lines))
    return last !== undefined && undone.get(last) === lines
  }
  const { [whole]: all = '', ...parts } = Object.fromEntries(await readChanges(git, own))
  return isUndone(all) || (Object.keys(parts).length > 0 && Object.values(parts).every(isUndone))
}

/**
 * Fetches what a comparison of two branches reads, where a clone has left out files. Git would ask the remote for each of them by itself:
 * with many commits, that takes minutes.
 */
async function fetchCompared(cwd: string, { base, head, tip }: Pick<Compared, 'base' | 'head' | 'tip'>) {
  const { commonDir } = await requireRepository(cwd)
  if (!isPartial(join(commonDir, 'objects'))) return
  const touched = (await runGit(cwd, ['diff', '--name-only', '--no-renames', '-z', base, head])).split('\0')
  const paths = ['--', ...touched.filter(Boolean).map(exactPath), '']
  const find = async (commits: readonly string[], ...how: readonly string[]) => {
    const args = ['rev-list', '--objects', '--missing=print', ...how, '--stdin']
    const listed = list(await runGit(cwd, args, { input: [...commits, ...paths].join('\n') }))
    return listed.flatMap(line => (line.startsWith('?') ? line.slice(1) : []))
  }
  const missing = [...(await find([tip, head, `^${base}`])), ...(await find([base], '--no-walk'))]
  if (!missing.length) return
  const which = String.raw`^remote\..*\.promisor$`
  const told = await runGit(cwd, ['config', '--name-only', '--get-regexp', which])
  const [, remote = ''] = /^remote\.(.+)\.promisor$/m.exec(told) ?? []
  const options = { timeoutMs: 60_000, env: WITHOUT_QUESTIONS, input: missing.join('\n') }
  await runFetch(cwd, ['--no-tags', '--filter=blob:none', '--stdin', '--', remote], options)
}

const MAX_COMPARED = 1000
/** Caches the results of a comparison. They stay valid, because commits never change. Both have to be given by their full ids. */
function cached(compare: (compared: Compared) => Promise<boolean>) {
  const results = new Map<string, Promise<boolean>>()
  const run = async (cwd: string, tip: string, head: string): Promise<boolean> => {
    const base = await findBase(cwd, tip, head)
    if (!base) return false
    // If the fetch fails, the comparison only takes longer.
    await fetchCompared(cwd, { base, head, tip }).catch(() => {})
    return await withOwnObjects(await requireRepository(cwd), async objects => {
      const git: Git = (args, input = '') => runGit(cwd, args, { input, env: { ...NOBODY, ...objects } })
      // Older versions of git can't merge without a checkout, so only the history can be compared.
      const merged = await tryMerge(cwd, tip, head, objects).catch((error: GitError) => {
        if (error.reason !== 'tooOld') throw error
        return null
      })
      const there = (await git(['rev-parse', `${tip}^{tree}`])).trim()
      const hasAll = merged?.tree === there && !merged.conflicts.length
      return await compare({ git, base, tip, head, hasAll })
    })
  }
  return (cwd: string, tip: string, head: string): Promise<boolean> => {
    const key = `${tip} ${head}`
    const result = results.get(key) ?? run(cwd, tip, head)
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
      await noteMerge(cwd, { head, branch, at })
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
  if (!arrived || !base) return { left, since: base || tip, isNew: true }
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
