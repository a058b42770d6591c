import { NETWORK } from '../../git/remotes.ts'
import { type GitError, runGit } from '../../git/run-git.ts'

/** An account's token, for git at that forge alone. */
export interface GitLogin {
  /** Scheme and host. */
  origin: string
  username: string
  token: string
}

/**
 * Git asks this helper in place of the person's own, which would keep our token as theirs. The token stands in the
 * environment: others can read a program's arguments.
 */
function loginEnvironment({ origin, username, token }: GitLogin): Record<string, string> {
  const count = Number(process.env.GIT_CONFIG_COUNT) || 0
  const key = `credential.${origin}.helper`
  return {
    ORVO_GIT_USER: username,
    ORVO_GIT_TOKEN: token,
    GIT_CONFIG_COUNT: String(count + 2),
    [`GIT_CONFIG_KEY_${count}`]: key,
    [`GIT_CONFIG_VALUE_${count}`]: '',
    [`GIT_CONFIG_KEY_${count + 1}`]: key,
    [`GIT_CONFIG_VALUE_${count + 1}`]:
      '!f() { test "$1" = get && printf "username=%s\\npassword=%s\\n" "$ORVO_GIT_USER" "$ORVO_GIT_TOKEN"; }; f',
  }
}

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
    return await runGit(cwd, args, { timeoutMs, env: { ...env, ...loginEnvironment(login) } })
  }
}
