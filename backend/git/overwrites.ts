import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type OwnObjects, withOwnIndex } from './own-index.ts'
import { exactPath, findCommit, findCommits, type Repository, writeEmptyTree } from './repository.ts'
import { overwrittenError } from './git-error.ts'
import { runGit } from './run-git.ts'

interface Change {
  path: string
  kind: 'A' | 'D'
  isRepository: boolean
}
/** Lists the paths that are added or deleted between two states, or by each of the commits in `input`. */
async function listChanges(
  root: string,
  which: readonly string[],
  { input = '', objects = {} }: { input?: string; objects?: OwnObjects } = {},
): Promise<Change[]> {
  const options = ['-r', '-z', '--root', '--no-commit-id', '--no-renames', '--diff-filter=AD']
  const args = ['diff-tree', ...options, ...which]
  const fields = (await runGit(root, args, { input, env: { ...objects } })).split('\0')
  // Each path follows the description of its change.
  return fields.flatMap((path, at) => {
    const [, mode, kind] = /^:\d+ (\d+) \w+ \w+ ([AD])$/.exec(fields[at - 1] ?? '') ?? []
    return kind ? { path, kind: kind as Change['kind'], isRepository: mode === '160000' } : []
  })
}
const readLast = async (root: string) => (await findCommit(root, 'HEAD')) ?? (await writeEmptyTree(root))
const onlyAdded = (changes: readonly Change[]) => changes.filter(({ kind }) => kind === 'A')

/**
 * Finds what lies where git is to add files. `files` lie at their paths. `replaced` are folders at their paths, and files where
 * they need a folder.
 */
async function findTaken(
  root: string,
  added: readonly Change[],
): Promise<{ files: string[]; replaced: string[] }> {
  const looks = new Map<string, Promise<'file' | 'folder' | null>>()
  const look = (path: string) => {
    const known = looks.get(path)
    if (known) return known
    const find = async () => {
      const parent = dirname(path)
      if (parent !== '.' && (await look(parent)) !== 'folder') return null
      const found = await lstat(join(root, path)).catch(() => null)
      return found && (found.isDirectory() ? 'folder' : 'file')
    }
    const found = find()
    looks.set(path, found)
    return found
  }
  await Promise.all(added.map(({ path }) => look(path)))
  const known = new Map(added.map(change => [change.path, change]))
  const [files, replaced]: [string[], string[]] = [[], []]
  for (const [path, looked] of looks) {
    const [kind, change] = [await looked, known.get(path)]
    if (kind === 'file') (change ? files : replaced).push(path)
    // Git adds a submodule without touching what its folder holds.
    else if (kind === 'folder' && change && !change.isRepository) replaced.push(path)
  }
  return { files, replaced }
}

/** How many paths git is given at once, because systems limit the length of a command line. */
const AT_ONCE = 100
/** Lists files that the index doesn't have, ignored or not. */
export async function listOthers(
  root: string,
  places: readonly string[],
  env = {},
  ...only: '--exclude-standard'[]
): Promise<string[]> {
  const lists: string[][] = []
  for (let at = 0; at < places.length; at += AT_ONCE) {
    const asked = places.slice(at, at + AT_ONCE).map(exactPath)
    const args = ['ls-files', '--others', ...only, '-z', '--', ...asked]
    lists.push((await runGit(root, args, { env })).split('\0'))
  }
  return lists.flat().filter(Boolean)
}

async function requireUntaken(
  { gitDir, root }: Repository,
  added: readonly Change[],
  { onlyIgnored = false } = {},
): Promise<void> {
  const { files, replaced } = await findTaken(root, added)
  // Git spares a staged file at its own path, but deletes it with its folder. So in `replaced`, all that the last commit lacks is
  // new.
  const listReplaced = () =>
    withOwnIndex(gitDir, async env => {
      await runGit(root, ['read-tree', await readLast(root)], { env })
      return await listOthers(root, replaced, env)
    })
  const found = [...(await listOthers(root, files)), ...(replaced.length ? await listReplaced() : [])]
  if (!found.length) return
  const input = found.join('\0')
  const listed = await runGit(root, ['check-ignore', '-z', '--stdin'], { input, goodCodes: [1] })
  const ignored = listed.split('\0').filter(Boolean)
  const lost = onlyIgnored ? ignored : found
  if (lost.length) throw overwrittenError(lost, ignored.length ? 'ignoredFiles' : 'newFiles')
}

interface Brought {
  /** The state that `to` is compared with. By default, that is the last commit. */
  from?: string
  /** Whether the commits that only this branch has are repeated on top of `to`. */
  isRebase?: boolean
  /** Whether other new files are safe, for example because they are stashed before. */
  onlyIgnored?: boolean
  /** Folder with the objects of `to`, if that was written only for a preview. */
  objects?: OwnObjects | undefined
}
/**
 * Refuses to bring the files of a commit or tree into a checkout if that would overwrite or delete files that aren't in the last
 * commit. Git itself spares only some of them: it takes ignored files for expendable, and staged ones whose folder becomes a
 * file.
 */
export async function requireNothingOverwritten(
  repository: Repository,
  to: string,
  { from, isRebase = false, objects = {}, onlyIgnored }: Brought = {},
): Promise<void> {
  const { root } = repository
  const before = from ?? (await readLast(root))
  const added = onlyAdded(await listChanges(root, [before, to], { objects }))
  if (!isRebase) return await requireUntaken(repository, added, { onlyIgnored })

  const args = ['rev-list', '--left-right', '--parents', `HEAD...${to}`]
  const commits = (await runGit(root, args)).split('\n')
  // Git leaves a branch as it is that is on top of `to` already, without merges in between.
  if (!commits.some(line => line.startsWith('>') || line.split(' ').length > 2)) return
  const own = commits.flatMap(line => (line.startsWith('<') ? `${line.slice(1)}\n` : []))
  const changes = await listChanges(root, ['--stdin'], { input: own.join('') })
  // A file that one commit adds and a later one deletes is in neither state, but git writes it in between.
  const deleted = new Set(changes.flatMap(({ kind, path }) => (kind === 'D' ? path : [])))
  const between = onlyAdded(changes).filter(({ path }) => deleted.has(path))
  await requireUntaken(repository, [...added, ...between])
}

/** Refuses to go on with a rebase or cherry-pick if the commits still to repeat would overwrite files written since it stopped. */
export async function requireNothingOverwrittenBy(
  repository: Repository,
  commits: readonly string[],
): Promise<void> {
  const { root } = repository
  const known = await findCommits(root, commits)
  const changes = await listChanges(root, ['--stdin'], { input: known.map(id => `${id}\n`).join('') })
  await requireUntaken(repository, onlyAdded(changes))
}
