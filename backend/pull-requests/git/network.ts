import { type GitLogin, loginEnvironment } from '../../git/forge-logins.ts'
import { NETWORK } from '../../git/remotes.ts'
import { type GitError, runGit } from '../../git/run-git.ts'

/** Git says so where the person has no login, or one that sees nothing there. */
const REFUSED =
  /asks for a login|could not read (Username|Password)|Authentication failed|\b40[13]\b|Repository not found|not found/i

export const isRefused = ({ message, output = '' }: Partial<GitError>): boolean =>
  REFUSED.test(`${message}\n${output}`)

/** Fetches or pushes with the person's own login, and only when that is refused with their account's token. */
export async function runAtForge(
  cwd: string,
  args: readonly string[],
  login: GitLogin | null,
  { timeoutMs }: { timeoutMs: number } = NETWORK,
): Promise<string> {
  // No program may ask for a password where nobody sees it.
  const env = { ...NETWORK.env, GIT_ASKPASS: '', SSH_ASKPASS: '', GCM_INTERACTIVE: 'never' }
  try {
    return await runGit(cwd, args, { timeoutMs, env })
  } catch (error) {
    if (!login || !isRefused(error as GitError)) throw error
    return await runGit(cwd, args, { timeoutMs, env: { ...env, ...loginEnvironment([login]) } })
  }
}
