import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { personEnvironment } from '@system/person-environment.ts'
import { isOnlyOffered } from '@system/programs.ts'
import { GitError } from './git-error.ts'

/** The folders of a checkout: its own, which has HEAD, and that of its repository, which has the branches. */
export interface GitFolders {
  gitDir: string
  commonDir: string
}

let isKnownToBeThere = false
/** Throws if macOS has only a placeholder for git. Starting that would open a dialog each time, which offers to install git. */
export async function requireGit(): Promise<void> {
  isKnownToBeThere ||= !(await isOnlyOffered('git'))
  if (!isKnownToBeThere) throw new GitError('Git was not found. Install it, then try again.', 'noProgram')
}

const run = promisify(execFile)
/**
 * Asks git what has to be known before `runGit` may start it in a checkout. So only questions for which git runs none of the
 * repository's programs may be asked here.
 */
export const askGit = (folders: GitFolders, ...args: readonly string[]): Promise<string> =>
  askGitAbout(folders, '', ...args)

/** Works like `askGit`, with a text that git reads from its standard input. */
export async function askGitAbout(
  { gitDir }: GitFolders,
  input: string,
  ...args: readonly string[]
): Promise<string> {
  await requireGit()
  // Set when Orvo was started by a git hook, and would lead to another repository.
  const { GIT_COMMON_DIR: _, ...env } = personEnvironment()
  const options = { env, maxBuffer: Infinity, windowsHide: true }
  // Git would fail if the settings name a worktree that is elsewhere by now, as those of submodules do.
  const asked = run('git', ['--git-dir', gitDir, '--work-tree', gitDir, ...args], options)
  // Ignores write errors, because git may exit without reading its input.
  asked.child.stdin?.on('error', () => {}).end(input)
  return (await asked).stdout
}
