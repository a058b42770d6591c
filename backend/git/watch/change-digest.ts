import type { GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { isSecretFile } from '@shared/secret-words.ts'
import { readWorktreeFile } from '../reads/file-texts.ts'
import { splitPatch } from '../reads/diff-files.ts'
import { requireRepository } from '../repository.ts'
import { GitError, runGit } from '../run-git.ts'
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
/** Leaves only the header of a file's patch if the file usually holds secrets. */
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

/** Describes the changes of the next commit: what is staged, or all changes when nothing is. */
export async function readChangeDigest({ cwd }: { cwd: string }): Promise<ChangeDigest | null> {
  const { root } = await requireRepository(cwd)
  const snapshot = await readWorktree({ cwd: root })
  if (!snapshot || !(snapshot.staged.length || snapshot.unstaged.length)) return null
  const side = snapshot.staged.length ? ['--cached'] : []
  const [summary, patch, log] = await Promise.all([
    runGit(root, ['diff', ...side, ...PATCH, '--stat=200', '--']),
    runGit(root, ['diff', ...side, ...PATCH, '--unified=2', '--']).catch((error: unknown) => {
      if (error instanceof GitError && error.reason === 'tooMuchOutput') return ''
      throw error
    }),
    // Before the first commit, `git log` fails. Then there are no subjects to show.
    runGit(root, ['log', '--no-show-signature', '--format=%s', '-n', '10']).catch(() => ''),
  ])
  const newPaths = side.length
    ? []
    : snapshot.unstaged.filter(({ unstagedKind }) => unstagedKind === 'untracked').map(({ path }) => path)
  const files = splitPatch(patch)
    .filter(Boolean)
    .map(file => cut(withoutSecretFile(file), MAX_FILE))
  const texts = [summary.trimEnd(), ...files, ...(await readNewFiles(root, newPaths))]
  const text = texts.filter(Boolean).join('\n\n')
  return { text: cut(text, MAX_ALL), recentSubjects: log.split('\n').filter(Boolean), snapshot }
}
