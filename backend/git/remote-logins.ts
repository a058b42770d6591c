import { KnownError, toErrorMessage } from '@shared/errors.ts'
import { NETWORK, WITHOUT_QUESTIONS } from './remote-names.ts'
import { remoteStop } from './remote-stops.ts'
import { type GitError } from './git-error.ts'
import { remoteEnvironment, runGit } from './run-git.ts'

/** The token of a forge account. Git sends it only to that forge. */
export interface GitLogin {
  /** Address of the forge's website. */
  origin: string
  username: string
  token: string
  /** Name of the account at the forge. */
  person?: string
  /** Whether the remote's address names this person, as in "https://ann@forge.example/". */
  isNamed?: boolean
  /**
   * The remote's address without its path, if it holds a user name and a password, as in "https://ann:secret@forge.example/". Git would
   * use only these, and never ask for the token.
   */
  inAddress?: string
}

/** Older addresses at which a forge still serves git repositories. They accept the same token. */
const OLDER: Record<string, string> = { 'https://dev.azure.com': 'https://*.visualstudio.com' }

/**
 * Returns environment variables that set a credential helper, which gives git the account's token. It replaces the person's own
 * helpers, because they would save the token as the person's password. The token isn't passed as an argument, because other users
 * of the computer can read those.
 */
function loginEnvironment(given: readonly GitLogin[]): Record<string, string> {
  const logins = given.flatMap(login => {
    const older = OLDER[login.origin]
    return older ? [login, { ...login, origin: older }] : [login]
  })
  const environment: Record<string, string> = {}
  const settings: [name: string, value: string][] = []
  for (const [i, { origin, username, token, inAddress }] of logins.entries()) {
    const [user, secret] = [`ORVO_GIT_USER_${i}`, `ORVO_GIT_TOKEN_${i}`]
    Object.assign(environment, { [user]: username, [secret]: token })
    settings.push(
      [`credential.${origin}.helper`, ''],
      [
        `credential.${origin}.helper`,
        `!f() { test "$1" = get && printf "username=%s\\npassword=%s\\n" "$${user}" "$${secret}"; }; f`,
      ],
    )
    // The host is named, because the person may have the same password at another one.
    if (inAddress)
      settings.push([`url.${new URL(origin).protocol}//${new URL(inAddress).host}/.insteadOf`, inAddress])
  }
  const before = Number(process.env.GIT_CONFIG_COUNT) || 0
  for (const [i, [name, value]] of settings.entries())
    Object.assign(environment, {
      [`GIT_CONFIG_KEY_${before + i}`]: name,
      [`GIT_CONFIG_VALUE_${before + i}`]: value,
    })
  return { ...environment, GIT_CONFIG_COUNT: String(before + settings.length) }
}
/** Gives the logins to all git commands within `run` that call a remote, and to no others. */
export const withLogins = <T>(logins: readonly GitLogin[], run: () => T): T =>
  logins.length ? remoteEnvironment.run(loginEnvironment(logins), run) : run()

/** Matches git's errors when it has no login that the remote accepts. */
const SIGNED_OUT = /asks for a login|could not read (Username|Password)|Authentication failed|\b401\b/i
/** Matches git's errors when the remote has accepted the login, but that person has no access. */
const NO_ACCESS = /\b403\b|Repository not found|not found/i

const textOf = ({ message, output = '' }: Partial<GitError>) => `${message}\n${output}`
/** Tells if the remote has refused a command for lack of a login, or of a login with access. */
export const isRefused = (error: Partial<GitError>): boolean =>
  ['noPushRight', 'tokenRefused'].includes(error.reason!) ||
  SIGNED_OUT.test(textOf(error)) ||
  NO_ACCESS.test(textOf(error))
/**
 * Tells if a push that the remote has refused may be tried again with a forge account. Not if the remote's address names another
 * person: the push would then be made under a wrong name.
 */
export function mayPushAs({ isNamed, person = '' }: GitLogin, error: Partial<GitError>): boolean {
  const text = textOf(error)
  if (error.reason === 'noPushRight' || /\b403\b/.test(text)) return false
  const [, address = ''] = /(\S+) asks for a login/.exec(text) ?? []
  if (!address) return isNamed === true && SIGNED_OUT.test(text)
  const named = URL.canParse(address) ? decodeURIComponent(new URL(address).username) : ''
  return !named || named.toLowerCase() === person.toLowerCase()
}
/**
 * Explains the refusal of a login that git has kept for a remote, and that has probably expired. Git forgets it then, so that the next
 * push is made with the forge account: the person has to know that, as it may be another one. Returns other errors as they are.
 */
export function explainExpiredLogin(error: unknown, logins: readonly GitLogin[]): unknown {
  const address = /Authentication failed for '([^'\n]+)'/.exec(textOf(error as GitError))?.[1]
  if (!address) return error
  const { host } = new URL(address)
  const person = logins.find(({ origin }) => new URL(origin).host === host)?.person
  const orAccount = person ? `, or push again as ${person}, your account there` : ''
  return new KnownError(
    `${host} no longer accepts the login that Git has kept. Sign in anew in a terminal${orAccount}.`,
    'needsTerminal',
  )
}

/**
 * Explains the remote's refusal of an account's token, which has probably expired. Null if the error has another cause, such as a
 * missing right to the repository.
 */
export function findRefusedToken(error: unknown, logins: readonly GitLogin[]): KnownError | null {
  const [, address] = /Authentication failed for '([^'\n]+)'/.exec(toErrorMessage(error)) ?? []
  const login = address && logins.find(({ origin }) => new URL(address).host === new URL(origin).host)
  if (!login) return null
  const { host } = new URL(login.origin)
  return new KnownError(
    `${host} no longer accepts the token of your account. Reconnect it, then try again.`,
    'tokenRefused',
  )
}

/**
 * Calls a forge with the person's own login and with the account's token, one after the other. Reading begins with the token, because
 * the person's credential helper may open a window and wait for its answer, though nobody has asked for a login. A push begins with
 * the own login, because it is made in somebody's name.
 */
export async function runAtForge(
  cwd: string,
  args: readonly string[],
  login: GitLogin | null,
  { timeoutMs }: { timeoutMs: number } = NETWORK,
): Promise<string> {
  const withOwn = () => runGit(cwd, args, { timeoutMs, env: { ...NETWORK.env, ...WITHOUT_QUESTIONS } })
  if (!login) return await withOwn()
  const withToken = () => withLogins([login], withOwn)
  const isPush = args[0] === 'push'
  const [first, second] = isPush ? [withOwn, withToken] : [withToken, withOwn]
  try {
    return await first()
  } catch (error) {
    const mayTry = isPush ? mayPushAs(login, error as GitError) : isRefused(error as GitError)
    if (remoteStop.getStore()?.aborted || !mayTry) throw isPush ? explainExpiredLogin(error, [login]) : error
    return await second().catch((later: unknown) => {
      // The token's refusal tells more than that of the own login. But any other failure is the remote's answer to a login that it
      // accepts, such as a deleted branch.
      const failure = !isPush && isRefused(later as GitError) ? error : later
      throw findRefusedToken(failure, [login]) ?? failure
    })
  }
}
