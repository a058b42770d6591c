import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { withOwnIndex } from './own-index.ts'
import { findCommit, type Repository } from './repository.ts'
import { GitError, lockedError, runGit } from './run-git.ts'
import { currentBranch } from './worktrees/worktrees.ts'

/** As git itself notes a stash of somebody whose name it doesn't know. */
export const NOBODY = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap(as => [
    [`GIT_${as}_NAME`, 'git'],
    [`GIT_${as}_EMAIL`, 'git@stash'],
  ]),
)
const TRIES = 2
/** So git refuses before it changes any file. */
const WRITTEN_SINCE = /not uptodate|would be overwritten|would be removed/
const LOCK_TRIES = 25
const LOCK_MS = 200
/** Files of many gigabytes are read whole, and stored, before they may go. */
const READS_FILES = { timeoutMs: 30 * 60_000 }

/** An agent's own git commands lock what is staged for a moment. Git doesn't always say that it was that. */
async function onceUnlocked<T>(gitDir: string, run: () => Promise<T>): Promise<T> {
  const lock = join(gitDir, 'index.lock')
  for (let tries = 1; ; tries++) {
    try {
      return await run()
    } catch (error) {
      const { output } = error as GitError
      const isLocked = output.includes('index.lock') || existsSync(lock)
      // It may just have gone.
      const isUnexplained = !output.trim() && tries === 1
      if (!isLocked && !isUnexplained) throw error
      if (tries === LOCK_TRIES) throw lockedError(lock, output)
      await wait(LOCK_MS)
    }
  }
}

function stashedError(left: string, error: unknown): GitError {
  const { message, output } = error as GitError
  return new GitError(`Everything is in the latest stash, but ${left}: ${message}`, undefined, output)
}

async function describe(root: string, message: string | null): Promise<string> {
  const at = (await currentBranch(root)) ?? '(no branch)'
  if (message) return `On ${at}: ${message}`
  return `WIP on ${at}: ${(await runGit(root, ['log', '-1', '--no-show-signature', '--format=%h %s'])).trim()}`
}

async function writeCommit(root: string, tree: string, says: string, ...parents: string[]): Promise<string> {
  const isKnown = await runGit(root, ['var', 'GIT_COMMITTER_IDENT'], { goodCodes: [128] })
  const args = ['commit-tree', tree, ...parents.flatMap(parent => ['-p', parent]), '-m', says]
  return (await runGit(root, args, { env: isKnown ? {} : NOBODY })).trim()
}

/** Unless somebody put another one on top of it. */
export async function takeBackStash(root: string, stash: string): Promise<void> {
  const [last] = (await runGit(root, ['stash', 'list', '--format=%H'])).split('\n')
  if (last === stash) await runGit(root, ['stash', 'drop', '--quiet'])
}

interface Recorded {
  stash: string
  /** All that stands in it, new files among the others. */
  tree: string
}
/** Changes neither the files nor what is staged. */
async function record(
  { root, gitDir }: Repository,
  head: string,
  message: string,
  includeUntracked: boolean,
): Promise<Recorded> {
  const create = () => runGit(root, ['stash', 'create', message])
  const tracked = (await onceUnlocked(gitDir, create)).trim()
  const others = includeUntracked
    ? (await runGit(root, ['ls-files', '--others', '--exclude-standard', '-z'])).split('\0')
    : []
  // What ends so is a repository of its own.
  const files = others.filter(path => path && !path.endsWith('/'))
  if (!files.length) return { stash: tracked, tree: `${tracked}^{tree}` }

  const base = tracked ? `${tracked}^1` : head
  return await withOwnIndex(gitDir, async env => {
    const write = async () => (await runGit(root, ['write-tree'], { env })).trim()
    await runGit(root, ['read-tree', '--empty'], { env })
    const add = ['update-index', '--add', '--remove', '-z', '--stdin']
    await runGit(root, add, { ...READS_FILES, env, input: files.map(path => `${path}\0`).join('') })
    const untracked = await write()
    await runGit(root, ['read-tree', `${tracked || base}^{tree}`], { env })
    const input = await runGit(root, ['ls-tree', '-r', '-z', '--full-tree', untracked])
    await runGit(root, ['update-index', '-z', '--index-info'], { env, input })
    const index = tracked
      ? `${tracked}^2`
      : await writeCommit(root, `${base}^{tree}`, `index: ${message}`, base)
    const news = await writeCommit(root, untracked, `untracked files: ${message}`)
    const stash = await writeCommit(root, `${tracked || base}^{tree}`, message, base, index, news)
    return { stash, tree: await write() }
  })
}

/**
 * Puts what isn't committed into a stash. Git's own command empties the folder a while after it has read it, and with that goes
 * what an agent writes in between: here a file only leaves the folder as it stands in the stash. False where git has nothing to put
 * away, as of a submodule.
 */
export async function putAway(
  repository: Repository,
  message: string | null,
  includeUntracked: boolean,
): Promise<boolean> {
  const { gitDir, root } = repository
  for (let tries = 1; ; tries++) {
    const head = await findCommit(root, 'HEAD')
    if (!head) throw new GitError('There is no commit yet. Nothing can be stashed before the first one.')
    const subject = await describe(root, message)
    const { stash, tree } = await record(repository, head, subject, includeUntracked)
    if (!stash) return false
    await runGit(root, ['stash', 'store', '--message', subject, stash])
    try {
      await withOwnIndex(gitDir, async env => {
        await runGit(root, ['read-tree', '--reset', tree], { env })
        await runGit(root, ['update-index', '-q', '--refresh'], { ...READS_FILES, env, goodCodes: [1] })
        await runGit(root, ['read-tree', '-m', '-u', tree, 'HEAD'], { env })
      })
    } catch (error) {
      // From here on the stash may be all that is left of some files.
      if (!WRITTEN_SINCE.test((error as GitError).output)) throw stashedError('some may still be here', error)
      await takeBackStash(root, stash)
      if (tries === TRIES)
        throw new GitError('Files are being written here just now, so nothing was stashed. Try again.')
      // Some builds of git also take a file for changed that is as old as their list of files, to the second.
      await wait(1000)
      continue
    }
    await onceUnlocked(gitDir, () => runGit(root, ['reset', '--quiet'])).catch((error: unknown) => {
      throw stashedError('what was staged still counts as that', error)
    })
    return true
  }
}

const listNames = async (root: string, args: readonly string[], env = {}) =>
  (await runGit(root, ['diff', '--name-only', '--no-renames', '-z', ...args], { env }))
    .split('\0')
    .filter(Boolean)
/** What a merge, or the like, that stopped at conflicts has changed or left to the person. An older git doesn't note it. */
export async function listMerged(root: string): Promise<Set<string> | null> {
  const own = await listNames(root, ['HEAD', 'AUTO_MERGE']).catch(() => null)
  if (!own) return null
  // A file stays as it was where git can't put both sides into one: the other deleted it, or it is no text.
  const left = await runGit(root, ['ls-files', '--unmerged', '--resolve-undo', '-z'])
  const conflicted = left.split('\0').filter(Boolean)
  return new Set([...own, ...conflicted.map(line => line.slice(line.indexOf('\t') + 1))])
}

interface Kept {
  stash: string
  files: string[]
}
/**
 * Copies into a stash what was written into the files of a merge, or the like, since it stopped at conflicts: a person's choices, but
 * also what an agent did there meanwhile. Who leaves it gives these files back as they were before.
 */
export async function keepWritten({ root, gitDir }: Repository, message: string): Promise<Kept | null> {
  const merged = await listMerged(root)
  const files = merged?.size
    ? (await listNames(root, ['AUTO_MERGE', '--'])).filter(path => merged.has(path))
    : []
  if (!files.length) return null
  return await withOwnIndex(gitDir, async env => {
    await runGit(root, ['read-tree', 'HEAD'], { env })
    const add = ['update-index', '--add', '--remove', '-z', '--stdin']
    await runGit(root, add, { ...READS_FILES, env, input: files.map(path => `${path}\0`).join('') })
    // What one side has as a whole isn't lost.
    let written = [...new Set(files)]
    for (const side of ['HEAD', 'MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REBASE_HEAD'])
      if (written.length && (await findCommit(root, side))) {
        const others = await listNames(root, ['--cached', side, '--'], env)
        written = written.filter(path => others.includes(path))
      }
    if (!written.length) return null
    const tree = (await runGit(root, ['write-tree'], { env })).trim()
    const subject = await describe(root, message)
    const index = await writeCommit(root, 'HEAD^{tree}', `index: ${message}`, 'HEAD')
    const stash = await writeCommit(root, tree, subject, 'HEAD', index)
    await runGit(root, ['stash', 'store', '--message', subject, stash])
    return { stash, files: written }
  })
}
