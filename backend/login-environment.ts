import { readLoginEnvironment } from '@system/login-environment.ts'
import { shareEnvironment } from './own-process.ts'

let asked: Promise<boolean> | undefined
/** Variables that the login shell has changed, with their values before that. */
let former: NodeJS.ProcessEnv = {}

/**
 * Takes over the environment of the person's login shell, once. After that, scripts, git, hooks, agents and automations find the same
 * tools as a terminal, and give new files the same rights. False if the shell doesn't tell it; then each script asks a login shell by itself.
 */
export const learnLoginEnvironment = (): Promise<boolean> =>
  (asked ??= readLoginEnvironment().then(found => {
    if (!found) return false
    const changed = Object.entries(found.variables).filter(([name, value]) => process.env[name] !== value)
    former = Object.fromEntries(changed.map(([name]) => [name, process.env[name]]))
    shareEnvironment({ variables: Object.fromEntries(changed), umask: found.umask })
    return true
  }))

/**
 * The environment without what the login shell has changed. New terminals get this one, because their shells read the start-up
 * files themselves, and some of these do nothing the second time.
 */
export const environmentBeforeLogin = (): NodeJS.ProcessEnv => ({ ...process.env, ...former })
