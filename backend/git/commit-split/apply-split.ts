import { unwatchFile, watchFile } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { GitCommitSplitChunk, GitCommitSplitPlan } from '@shared/contract/commit-split.ts'
import { toFailure } from '@shared/errors.ts'
import { runCommit, skipHooks } from '../changes.ts'
import { currentBranch } from '../current-branch.ts'
import { splitWhole } from '../hunks.ts'
import { withOwnIndex } from '../own-index.ts'
import { requireCommit, requireRepository, writeTree } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit, runGitBytes } from '../run-git.ts'
import {
  BYTES,
  readEntries,
  readSplitChanges,
  refuseDuringOperation,
  type SplitSource,
} from './split-changes.ts'

/** Index of a hunk's first line. For a hunk without lines on this side, git's diff gives the line before it. */
const placeOf = ({ start, count }: GitCommitSplitChunk['oldRange']) => (count ? start - 1 : start)

function takeHunks(
  oldText: string,
  newText: string,
  hunks: readonly Pick<GitCommitSplitChunk, 'oldRange' | 'newRange'>[],
): string {
  const [oldLines, newLines] = [splitWhole(oldText), splitWhole(newText)]
  let text = ''
  let at = 0
  for (const { oldRange, newRange } of hunks.toSorted((a, b) => placeOf(a.oldRange) - placeOf(b.oldRange))) {
    const [from, to] = [placeOf(oldRange), placeOf(newRange)]
    text += oldLines.slice(at, from).join('') + newLines.slice(to, to + newRange.count).join('')
    at = from + oldRange.count
  }
  return text + oldLines.slice(at).join('')
}

/** Entries of git's index: for each path its mode and blob id, as `git update-index` takes them. */
type Entries = Map<string, string>
type Env = Record<string, string>

/** Writes the given entries to an index. Its other entries stay as they are. */
async function putEntries(root: string, entries: Entries, env?: Env): Promise<void> {
  if (!entries.size) return
  const input = [...entries].map(([path, entry]) => `${entry}\t${path}\0`).join('')
  await runGit(root, ['update-index', '-z', '--index-info'], { input, env })
}
/** Fills an index with a tree. `--reset` keeps the cached file times, so that git needn't read all files again. */
const fillIndex = (root: string, tree: string, env?: Env) =>
  runGit(root, ['read-tree', '--reset', tree], { env })

/** Stores a version of the file that has only the given hunks of its changes, and returns the blob's id. */
async function writePart(
  root: string,
  { base, sha }: SplitSource,
  hunks: readonly GitCommitSplitChunk[],
): Promise<string> {
  const { path } = hunks[0]!
  const [oldBytes, newBytes] = await Promise.all(
    [base, sha].map(commit => runGitBytes(root, ['cat-file', 'blob', `${commit}:${path}`])),
  )
  const text = takeHunks(oldBytes!.toString(BYTES), newBytes!.toString(BYTES), hunks)
  return (await runGit(root, ['hash-object', '-w', '--stdin'], { input: Buffer.from(text, BYTES) })).trim()
}

type PlannedCommit = { message: string; chunkIds: string[] }
/** Returns a function that gives the index entries as they are after the planned commits `from` to `to`. */
async function createStager(root: string, source: SplitSource, commits: readonly PlannedCommit[]) {
  const { chunks } = await readSplitChanges(source)
  const states = await readEntries(root, source.base, source.sha)
  const byPath = new Map<string, GitCommitSplitChunk[]>()
  for (const chunk of chunks) {
    const known = byPath.get(chunk.path)
    if (known) known.push(chunk)
    else byPath.set(chunk.path, [chunk])
  }
  const pathOf = new Map(chunks.map(({ id, path }) => [id, path]))
  const idsOf = (from: number, to: number) => commits.slice(from, to).flatMap(({ chunkIds }) => chunkIds)

  return async (from: number, to: number): Promise<Entries> => {
    const taken = new Set(idsOf(0, to))
    const entries: Entries = new Map()
    for (const path of new Set(idsOf(from, to).flatMap(id => pathOf.get(id) ?? []))) {
      const all = byPath.get(path)!
      const some = all.filter(({ id }) => taken.has(id))
      const state = states.get(path)!
      const { previousPath } = some[0]!
      if (previousPath && states.has(previousPath)) entries.set(previousPath, states.get(previousPath)!)
      const part = some.length < all.length && (await writePart(root, source, some))
      entries.set(path, part ? `${state.split(' ')[0]} ${part}` : state)
    }
    return entries
  }
}

/** Stores the staged changes as a commit outside all branches, so that an undone split can stage them again. */
export async function captureStaged({ cwd }: { cwd: string }): Promise<string> {
  const repository = await requireRepository(cwd)
  await refuseDuringOperation(repository)
  const { root } = repository
  const args = ['commit-tree', '-p', await requireCommit(root, 'HEAD'), '-m', 'Staged changes']
  return (await runGit(root, [...args, await writeTree(root)])).trim()
}

const LOCK_MS = 100
const LOCK_TRIES = 50
/**
 * Updates the index after a commit: entries that still match one of the states `from` get their version of the state `to`. Paths
 * that somebody staged differently meanwhile are left alone.
 */
async function advanceIndex(root: string, from: readonly [string, ...string[]], to: string): Promise<void> {
  for (let tries = 1; ; tries++)
    try {
      const [next, now] = [await readEntries(root, from[0], to), await writeTree(root)]
      const staged = await Promise.all(from.map(state => readEntries(root, state, now)))
      const isKnown = (path: string) => staged.some(entries => !entries.has(path))
      return await putEntries(root, new Map([...next].filter(([path]) => isKnown(path))))
    } catch (error) {
      // Another git command, of the person or an agent, may hold the index's lock for a moment.
      if (tries === LOCK_TRIES || !(error as Error).message.includes('index.lock')) throw error
      await sleep(LOCK_MS)
    }
}
const LOOK_MS = 20
/**
 * Calls `follow` as soon as the commit appears in HEAD's log, and not only when `git commit` ends. A post-commit hook may take
 * long, and needs an index that matches the commit.
 */
async function whileFollowed(
  gitDir: string,
  follow: () => Promise<void>,
  commit: () => Promise<void>,
): Promise<void> {
  const log = join(gitDir, 'logs', 'HEAD')
  let followed = Promise.resolve()
  const hear = () => (followed = followed.then(follow).catch(() => {}))
  watchFile(log, { interval: LOOK_MS }, hear)
  try {
    await commit()
  } finally {
    unwatchFile(log, hear)
    await followed
  }
}

export interface ApplySplit extends SplitSource {
  /** All planned commits, also those that exist already (`createdShas`). */
  commits: PlannedCommit[]
  createdShas: string[]
  noVerify: boolean
}
/**
 * Creates the planned commits in order, from the captured state of the files. Files on disk aren't touched, and changes made
 * since the capture stay uncommitted. If a commit fails, the result also names the commits created before it.
 */
export async function applySplit({
  commits,
  createdShas,
  noVerify,
  ...source
}: ApplySplit): Promise<NonNullable<GitCommitSplitPlan['applied']>> {
  const repository = await requireRepository(source.cwd)
  const { gitDir, root } = repository
  await refuseDuringOperation(repository)
  let head = await requireCommit(root, 'HEAD')
  if (head !== (createdShas.at(-1) ?? source.base))
    throw new GitError('HEAD moved since this plan was made. Make a new one.')
  const branch = await currentBranch(root)
  /** Names the branch instead of HEAD, because a hook may check out another branch before the new commit is read back. */
  const place = branch ? `refs/heads/${branch}` : 'HEAD'
  const stage = await createStager(root, source, commits)
  const created = [...createdShas]
  /**
   * Paths that hooks changed in the commits made so far. A later planned commit of the same path would undo the hook's change.
   */
  const rewritten = new Set<string>()
  const noteRewritten = async (planned: string) => {
    for (const path of (await readEntries(root, planned, head)).keys()) rewritten.add(path)
  }

  async function create({ message }: PlannedCommit, env: Env): Promise<void> {
    const entries = await stage(created.length, created.length + 1)
    const disputed = [...entries.keys()].filter(path => rewritten.has(path))
    if (disputed.length)
      throw new GitError(
        `A hook changed ${disputed.join(', ')} in an earlier commit, so the next one no longer fits. Undo the commits and create them without hooks, or discard the plan and commit the rest.`,
      )
    await fillIndex(root, head, env)
    await putEntries(root, entries, env)
    const planned = await writeTree(root, env)
    // An agent or a person may have committed or switched branches meanwhile.
    if ((await requireCommit(root, 'HEAD')) !== head || (await currentBranch(root)) !== branch)
      throw new GitError('Something else was committed or checked out meanwhile.')
    const [last, before] = [head, await writeTree(root)]
    // Updates the index as soon as the commit exists. Otherwise, a commit that somebody makes while the hooks run would undo it.
    const follow = () => advanceIndex(root, [last, before], place)
    await whileFollowed(gitDir, follow, () => runCommit(root, skipHooks(noVerify), message, env))
    const made = await runGit(root, ['log', '-1', '--no-show-signature', '--format=%H %T %P', place, '--'])
    const [next, tree, parent] = made.trim().split(' ')
    if (parent !== head && tree === planned) {
      // The new commit would undo the changes of a commit that somebody has made at the same time, so it is removed from the branch.
      await runGit(root, ['update-ref', '-m', 'commit: taken back', place, parent!, next!])
      await advanceIndex(root, [next!], before)
      throw new GitError('Something else was committed at the same time.')
    }
    head = next!
    created.push(head)
    await noteRewritten(planned)
    await follow()
  }

  try {
    await withOwnIndex(gitDir, async env => {
      if (created.length) {
        await fillIndex(root, source.base, env)
        await putEntries(root, await stage(0, created.length), env)
        await noteRewritten(await writeTree(root, env))
      }
      for (const commit of commits.slice(created.length)) await create(commit, env)
    })
    return { createdShas: created, error: null }
  } catch (error) {
    const { message, transcript } = toFailure(error)
    return { createdShas: created, error: message, transcript }
  }
}

/** Finds out which planned commits exist already, after the git process was killed while creating them. */
export async function findCreatedCommits({
  commits,
  ...source
}: SplitSource & Pick<ApplySplit, 'commits'>): Promise<string[]> {
  const { base, cwd } = source
  const { root } = await requireRepository(cwd)
  const list = await runGit(root, [
    'log',
    '--no-show-signature',
    '--reverse',
    '--format=%H %s',
    `${base}..HEAD`,
  ])
  const found = list.split('\n').filter(Boolean)
  // Compares with `includes`, because hooks may add text to a commit's subject.
  const isOther = (line: string, i: number) => {
    const subject = commits[i]?.message.trim().split(/\s*\n/)[0]
    return subject === undefined || !line.includes(subject)
  }
  const end = found.findIndex(isOther)
  const shas = found.slice(0, end < 0 ? undefined : end).map(line => line.split(' ')[0]!)
  if (!shas.length) return []
  // The person may have made a commit with the same subject, so the changed paths are compared too.
  const stage = await createStager(root, source, commits)
  for (const [i, sha] of shas.entries()) {
    const made = await readEntries(root, shas[i - 1] ?? base, sha)
    if ([...(await stage(i, i + 1)).keys()].some(path => !made.has(path))) return shas.slice(0, i)
  }
  return shas
}

/** Updates the index to the last created commit, if the git process was killed before it did so. */
export async function catchUpIndex({
  cwd,
  sha,
  staged,
}: {
  cwd: string
  sha: string
  /** The captured commit of what was staged before the first planned commit. */
  staged: string
}): Promise<null> {
  const { root } = await requireRepository(cwd)
  await advanceIndex(root, [`${sha}^`, staged], sha)
  return null
}

export interface UndoSplit {
  cwd: string
  base: string
  createdShas: string[]
  /** The captured commit of what was staged before the first planned commit. */
  staged: string
}
/** Undoes the created commits. Their changes are uncommitted again, and those that were staged before are staged again. */
export async function undoSplit({ base, createdShas, cwd, staged }: UndoSplit): Promise<null> {
  const repository = await requireRepository(cwd)
  const { root } = repository
  // The reset would end a merge in progress and mix its changes with the person's own.
  await refuseDuringOperation(repository)
  const since = (await runGit(root, ['rev-list', '--reverse', `${base}..HEAD`])).split('\n').filter(Boolean)
  if (since.join() !== createdShas.join())
    throw new GitError('Something was committed since. Take that back first.')
  const stagedSince = await readEntries(root, 'HEAD', await writeTree(root))
  await runGit(root, ['reset', '--quiet', '--soft', base])
  await fillIndex(root, staged)
  await putEntries(root, stagedSince)
  return null
}
