import { NETWORK } from '../../git/remotes.ts'
import { type GitError, remoteEnvironment, runGit } from '../../git/run-git.ts'

/** An account's token, for git at that forge alone. */
export interface GitLogin {
  /** Scheme and host. */
  origin: string
  username: string
  token: string
}

/** A forge whose git also answers at older addresses. */
const OLDER: Record<string, string> = { 'https://dev.azure.com': 'https://*.visualstudio.com' }

/**
 * Git asks this helper in place of the person's own, which would keep our token as theirs. The token stands in the
 * environment: others can read a program's arguments.
 */
function loginEnvironment(given: readonly GitLogin[]): Record<string, string> {
  const logins = given.flatMap(login => {
    const older = OLDER[login.origin]
    return older ? [login, { ...login, origin: older }] : [login]
  })
  const before = Number(process.env.GIT_CONFIG_COUNT) || 0
  const environment: Record<string, string> = { GIT_CONFIG_COUNT: String(before + 2 * logins.length) }
  for (const [i, { origin, username, token }] of logins.entries()) {
    const at = before + 2 * i
    const [user, secret] = [`ORVO_GIT_USER_${i}`, `ORVO_GIT_TOKEN_${i}`]
    Object.assign(environment, {
      [user]: username,
      [secret]: token,
      [`GIT_CONFIG_KEY_${at}`]: `credential.${origin}.helper`,
      [`GIT_CONFIG_VALUE_${at}`]: '',
      [`GIT_CONFIG_KEY_${at + 1}`]: `credential.${origin}.helper`,
      [`GIT_CONFIG_VALUE_${at + 1}`]: `!f() { test "$1" = get && printf "username=%s\\npassword=%s\\n" "$${user}" "$${secret}"; }; f`,
    })
  }
  return environment
}
/** For all that a task does at remotes. */
export const withLogins = <T>(logins: readonly GitLogin[], run: () => T): T =>
  logins.length ? remoteEnvironment.run(loginEnvironment(logins), run) : run()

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
  { timeoutMs = NETWORK.timeoutMs, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<string> {
  // No program may ask for a password where nobody sees it.
  const env = { ...NETWORK.env, GIT_ASKPASS: '', SSH_ASKPASS: '', GCM_INTERACTIVE: 'never' }
  try {
    return await runGit(cwd, args, { timeoutMs, env, signal })
  } catch (error) {
    if (!login || signal?.aborted || !isRefused(error as GitError)) throw error
    return await withLogins([login], () => runGit(cwd, args, { timeoutMs, env, signal }))
  }
}
