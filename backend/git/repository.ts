import { requireNotBare } from './bare-repository.ts'
import { locateRepository, type Repository } from './locate-repository.ts'
import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

export type { Repository }

const NO_CHECKOUT = /not a git repository|cannot use bare repository|must be run in a work tree/

/**
 * Returns the checkout that contains a folder, or null outside of one. A missing folder or a missing git program throws an error.
 * With null, the repository would be taken for removed.
 */
export async function findRepository(cwd: string): Promise<Repository | null> {
  return await locateRepository(cwd).catch((error: GitError) => {
    if (NO_CHECKOUT.test(error.message)) return null
    throw error
  })
}

export async function requireRepository(cwd: string): Promise<Repository> {
  const repository = await findRepository(cwd)
  if (repository) return repository
  await requireNotBare(cwd)
  throw new GitError(`${cwd} is not in a Git repository.`)
}

/**
 * Returns the id of the commit that a name stands for, or null when there is none. Names come from saved layouts, links and
 * agents, and git could take one for an option. So other commands are only given ids.
 */
export async function findCommit(cwd: string, name: string): Promise<string | null> {
  if (!name || name.includes('\0')) return null
  const args = ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`]
  return (await runGit(cwd, args, { goodCodes: [1, 128] })).trim() || null
}

/** Works like `findCommit`, but for many names in one call. Unknown names are left out. */
export async function findCommits(cwd: string, names: readonly string[]): Promise<string[]> {
  const asked = names.filter(name => name && !/[\0\n]/.test(name)).map(name => `${name}^{commit}\n`)
  if (!asked.length) return []
  const args = ['cat-file', '--batch-check=%(objectname) %(objecttype)']
  const output = await runGit(cwd, args, { input: asked.join(''), goodCodes: [128] })
  return output.split('\n').flatMap(line => /^([0-9a-f]+) commit$/.exec(line)?.[1] ?? [])
}

export async function hasCommit({ cwd }: { cwd: string }): Promise<boolean> {
  return (await findRepository(cwd)) !== null && (await findCommit(cwd, 'HEAD')) !== null
}

export const readHead = ({ cwd }: { cwd: string }): Promise<string | null> => findCommit(cwd, 'HEAD')

export async function requireCommit(cwd: string, name: string): Promise<string> {
  const sha = await findCommit(cwd, name)
  if (!sha) throw new GitError(`There is no commit ${name} here.`)
  return sha
}

/**
 * Writes the files of an index as a tree, and returns its id. Git checks by default that it has each of these files: in a partial
 * clone of a monorepo, it would download all that are missing.
 */
export const writeTree = async (cwd: string, env: Record<string, string> = {}): Promise<string> =>
  (await runGit(cwd, ['write-tree', '--missing-ok'], { env })).trim()

/** Returns the id of a tree without files: the state before the first commit. */
export const writeEmptyTree = async (cwd: string): Promise<string> =>
  (await runGit(cwd, ['hash-object', '-t', 'tree', '-w', '--stdin'], { input: '' })).trim()

/** Returns a pathspec that matches exactly this path, relative to the repository's root, even if it contains wildcards. */
export const exactPath = (path: string) => `:(top,literal)${path}`
