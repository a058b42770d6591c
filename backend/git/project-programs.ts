import { dirname } from 'node:path'
import { askGit, type GitFolders } from './ask-git.ts'
import { findHead, findRepositoryFolder } from './branch-of-folder.ts'
import { hasHooks } from './hooks.ts'
import { findUntrusted, requireTrustedFiles, type UntrustedFiles } from './trust.ts'
import { listNamedCommits } from './whose-commits.ts'

/** Commands that change no files and no branches. */
const READS =
  /^(blame|cat-file|check-attr|check-ignore|check-ref-format|config|diff|diff-files|diff-index|diff-tree|for-each-ref|hash-object|log|ls-files|ls-remote|ls-tree|merge-base|merge-tree|remote|rev-list|rev-parse|show|status|var|write-tree)$/
/** Commands whose hooks people rely on, for example to check a commit. They never run with the hooks left out. */
const NEEDS_HOOKS = /^(am|cherry-pick|commit|merge|pull|push|rebase|revert)$/
const MAKES_NO_COMMIT = /^--(abort|ff-only|quit|skip)$/
/** Commands that bring a commit's files into the checkout, where a development server would take them up at once. */
const BRINGS_FILES = /^(checkout|cherry-pick|merge|pull|rebase|reset|restore|switch)$/

/** Returns a git command and its arguments, without the options before it. */
export const findCommand = (given: readonly string[]): readonly string[] =>
  given.slice(given.findIndex((arg, at) => !arg.startsWith('-') && given[at - 1] !== '-c'))

/** Finds the first of a command's arguments that names a commit of somebody whom the person doesn't trust yet. */
async function findNamed(cwd: string, args: readonly string[]): Promise<UntrustedFiles | null> {
  const folders = { gitDir: dirname(findHead(cwd).file), commonDir: findRepositoryFolder(cwd) }
  for (const start of await listNamedCommits(folders, args)) {
    const found = await findUntrusted(cwd, { start })
    if (found) return found
  }
  return null
}

/** Filters that are programs of the person, and no files of a project. Without them, secrets would be committed in plain text. */
const OWN_FILTER = /^filter\.(lfs|git-crypt.*)\.\w+$/s

/** Replaces a program that merges files or makes them readable with one that does what git does by itself. */
const PLAIN: Readonly<Record<string, string>> = {
  driver: 'git merge-file --marker-size=%L %A %O %B',
  textconv: 'cat',
}
/**
 * Returns settings with which git runs nothing that a project's files could replace: hooks, filters, and programs that merge, show or
 * watch files.
 */
async function withoutPrograms(files: GitFolders & { root: string }): Promise<string[]> {
  const wanted = String.raw`^(filter\..*\.(clean|smudge|process)|merge\..*\.driver|diff\..*\.textconv)$`
  const output = await askGit(files, 'config', '-z', '--name-only', '--get-regexp', wanted).catch(() => '')
  const programs = output.split('\0').filter(key => key && !OWN_FILTER.test(key))
  const settings = programs.flatMap(key => {
    const plain = PLAIN[/\w+$/.exec(key)![0]]
    return plain ? [`${key}=${plain}`] : [`${key}=`, key.replace(/\w+$/, 'required=false')]
  })
  if (await hasHooks(files)) settings.push('core.hooksPath=/dev/null')
  return ['core.fsmonitor=false', ...settings].flatMap(setting => ['-c', setting])
}

/**
 * Runs a git command. Where the checkout's files, or those of a commit that the command names, came from somebody whom the person
 * doesn't trust yet, git runs no program of the project, so that a pull request can be checked out and read. The person is asked only
 * before a commit, a merge or a push would skip its hooks, and before such files come to where a program runs.
 */
export async function withTrustedPrograms<Result>(
  cwd: string,
  given: readonly string[],
  run: (options: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const [command = '', ...args] = findCommand(given)
  const isLook = READS.test(command)
  const here = await findUntrusted(cwd, { isLook })
  // A stash holds only what was in the checkout.
  const named = isLook || command === 'stash' ? null : await findNamed(cwd, args)
  const files = here ?? named
  if (!files) return await run([])
  const needsHooks = NEEDS_HOOKS.test(command) && !args.some(arg => MAKES_NO_COMMIT.test(arg))
  const asks = needsHooks && (await hasHooks(files))
  if (here && asks) await requireTrustedFiles(cwd)
  if (named && (asks || BRINGS_FILES.test(command))) await requireTrustedFiles(cwd, named.start, asks)
  return await run(asks ? [] : await withoutPrograms(files))
}
