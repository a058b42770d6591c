import { existsSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'

/** Finds the environment that `python -m venv .venv` has made for a project, in one of its folders. */
function findVirtualEnvironment(folder: string): string | null {
  const found = join(folder, '.venv')
  if (existsSync(join(found, 'pyvenv.cfg'))) return found
  const above = dirname(folder)
  return above === folder || existsSync(join(folder, '.git')) ? null : findVirtualEnvironment(above)
}
/**
 * Lets a script use the virtual environment of its project, which people otherwise activate by hand. Does nothing if the folder
 * itself activates one, for example by an `.envrc`.
 */
export function withVirtualEnvironment(folder: string, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Start-up files may activate a virtual environment in each terminal, so Orvo has it, too. Only another one was chosen by the
  // folder.
  const isByFolder = env.VIRTUAL_ENV && env.VIRTUAL_ENV !== process.env.VIRTUAL_ENV
  const own = isByFolder ? null : findVirtualEnvironment(folder)
  if (!own) return env
  const programs = join(own, process.platform === 'win32' ? 'Scripts' : 'bin')
  // Windows has its own way to write this name.
  const path = Object.keys(env).find(name => name.toUpperCase() === 'PATH') ?? 'PATH'
  const { PYTHONHOME: _, ...rest } = env
  return { ...rest, VIRTUAL_ENV: own, [path]: [programs, env[path]].filter(Boolean).join(delimiter) }
}
