import { AsyncLocalStorage } from 'node:async_hooks'

/** An account's token, for git at that forge alone. */
export interface GitLogin {
  /** Scheme and host. */
  origin: string
  username: string
  token: string
}

/**
 * Git asks these helpers in place of the person's own, which would keep our token as theirs. The token stands in the
 * environment: others can read a program's arguments.
 */
export function loginEnvironment(logins: readonly GitLogin[]): Record<string, string> {
  if (!logins.length) return {}
  const start = Number(process.env.GIT_CONFIG_COUNT) || 0
  const entries = logins.flatMap(({ origin, token, username }, i) => {
    const at = start + 2 * i
    const key = `credential.${origin}.helper`
    const helper = `!f() { test "$1" = get && printf "username=%s\\npassword=%s\\n" "$ORVO_GIT_USER_${i}" "$ORVO_GIT_TOKEN_${i}"; }; f`
    return [
      [`ORVO_GIT_USER_${i}`, username],
      [`ORVO_GIT_TOKEN_${i}`, token],
      [`GIT_CONFIG_KEY_${at}`, key],
      [`GIT_CONFIG_VALUE_${at}`, ''],
      [`GIT_CONFIG_KEY_${at + 1}`, key],
      [`GIT_CONFIG_VALUE_${at + 1}`, helper],
    ]
  })
  return { GIT_CONFIG_COUNT: String(start + 2 * logins.length), ...Object.fromEntries(entries) }
}

const given = new AsyncLocalStorage<readonly GitLogin[]>()
export const currentLogins = (): readonly GitLogin[] => given.getStore() ?? []

type Task = (request: never) => Promise<unknown>
type WithLogins<Tasks extends Record<string, Task>> = {
  [N in keyof Tasks]: (
    request: Parameters<Tasks[N]>[0] & { logins?: readonly GitLogin[] },
  ) => ReturnType<Tasks[N]>
}
/** Tasks that speak with remotes, and may be given accounts for that. */
export function withLogins<Tasks extends Record<string, Task>>(tasks: Tasks): WithLogins<Tasks> {
  const entries = Object.entries(tasks).map(([name, task]) => [
    name,
    ({ logins = [], ...request }: { logins?: readonly GitLogin[] }) =>
      given.run(logins, () => task(request as never)),
  ])
  return Object.fromEntries(entries) as WithLogins<Tasks>
}
