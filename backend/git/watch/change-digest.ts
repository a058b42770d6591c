import type { GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { isSecretFile } from '@shared/secret-words.ts'
import { readWorktreeFile } from '../reads/file-texts.ts'
import { MAIN_REFS } from '../reads/commit-graph.ts'
import { splitPatch } from '../reads/diff-files.ts'
import { findCommit, findCommits, findRepository, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGit } from '../run-git.ts'
import { readWorktree } from '../worktrees/worktree-changes.ts'

const MAX_FILE = 4000
const MAX_ALL = 40_000
const MAX_NEW_FILES = 20
const PATCH = ['--no-color', '--no-ext-diff', '--no-textconv', '--find-renames']

const cut = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length)}\n[the rest of this file is left out]` : text

/** The changes of the next commit, shortened for the agent that writes its message. */
export interface ChangeDigest {
  text: string
  /** Subjects of the latest commits, as examples of this repository's wording. */
  recentSubjects: string[]
  snapshot: GitWorktreeSnapshot
}

const HIDDEN_TEXT = '[The text of this file is secret.]'
/** Removes the text of a file's patch if such a file usually holds secrets. */
function withoutSecretFile(patch: string): string {
  const [header = ''] = patch.split('\n', 1)
  const isSecret = header.split(' ').some(name => isSecretFile(name.replaceAll('"', '')))
  return isSecret ? `${header}\n${HIDDEN_TEXT}` : patch
}

/** Reads the texts of untracked files, because `git diff` leaves them out. */
async function readNewFiles(root: string, paths: readonly string[]): Promise<string[]> {
  const shown = paths.slice(0, MAX_NEW_FILES)
  return await Promise.all(
    shown.map(async path => {
      if (isSecretFile(path)) return `New file ${path}:\n${HIDDEN_TEXT}`
      const file = await readWorktreeFile({ cwd: root, path, staged: false }).catch(() => null)
      return `New file ${path}:\n${cut(file?.newText ?? '[not a text]', MAX_FILE)}`
    }),
  )
}

/** Reads the output of `git diff` for a range: a summary, and each file's patch. */
async function readPatches(root: string, range: readonly string[]): Promise<string[]> {
  const [summary, patch] = await Promise.all([
    runGit(root, ['diff', ...range, ...PATCH, '--stat=200', '--']),
    runGit(root, ['diff', ...range, ...PATCH, '--unified=2', '--']).catch((error: unknown) => {
      if (error instanceof GitError && error.reason === 'tooMuchOutput') return ''
      throw error
    }),
  ])
  const files = splitPatch(patch).filter(Boolean)
  return [summary.trimEnd(), ...files.map(file => cut(withoutSecretFile(file), MAX_FILE))]
}
const untracked = ({ unstaged }: GitWorktreeSnapshot) =>
  unstaged.filter(({ unstagedKind }) => unstagedKind === 'untracked').map(({ path }) => path)
const join = (texts: readonly string[]) => cut(texts.filter(Boolean).join('\n\n'), MAX_ALL)

/** Describes the changes of the next commit: what is staged, or all changes when nothing is. */
export async function readChangeDigest({ cwd }: { cwd: string }): Promise<ChangeDigest | null> {
  const { root } = await requireRepository(cwd)
  const snapshot = await readWorktree({ cwd: root })
  if (!snapshot || !(snapshot.staged.length || snapshot.unstaged.length)) return null
  const isStaged = snapshot.staged.length > 0
  const [patches, log] = await Promise.all([
    readPatches(root, isStaged ? ['--cached'] : []),
    // Before the first commit, `git log` fails. Then there are no subjects to show.
    runGit(root, ['log', '--no-show-signature', '--format=%s', '-n', '10']).catch(() => ''),
  ])
  const added = isStaged ? [] : await readNewFiles(root, untracked(snapshot))
  const text = join([...patches, ...added])
  return { text, recentSubjects: log.split('\n').filter(Boolean), snapshot }
}

/**
 * Describes the latest commits, and all changes since the branch left the main one, committed or not, for agents that can't run
 * git. Null outside of a repository and before its first commit.
 */
export async function readBranchDigest({ cwd }: { cwd: string }): Promise<string | null> {
  const root = (await findRepository(cwd))?.root
  const head = root && (await findCommit(root, 'HEAD'))
  const snapshot = head && (await readWorktree({ cwd: root }))
  if (!snapshot) return null
  const [main = head] = await findCommits(root, MAIN_REFS)
  const base = (await runGit(root, ['merge-base', main, head], { goodCodes: [1] })).trim() || head
  const [log, patches, added] = await Promise.all([
    runGit(root, ['log', '--no-show-signature', '--format=%h %s%d', '-n', '30']),
    readPatches(root, [base]),
    readNewFiles(root, untracked(snapshot)),
  ])
  const changes = join([...patches, ...added])
  return `The latest commits:\n${log}\n${
    changes
      ? `The changes since ${base.slice(0, 10)}, also those that are not committed:\n\n${changes}`
      : 'Nothing has changed since.'
  }`
}
