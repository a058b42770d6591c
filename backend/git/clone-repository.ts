import { mkdir, readdir } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { cloneFolderName } from '@shared/clone-url.ts'
import { expandHome } from '@system/places.ts'
import { resolveInside } from '../resolve-inside.ts'
import { type GitLogin, runAtForge } from './remote-logins.ts'
import { noteMadeRepository } from './trust.ts'
import { GitError } from './git-error.ts'

/** Time limit of a clone. It is six hours, because a large repository may come over a slow line. */
const TIMEOUT_MS = 6 * 60 * 60_000

export async function cloneRepository({
  url,
  parentDir,
  login = null,
}: {
  url: string
  parentDir: string
  login?: GitLogin | null
}): Promise<string> {
  const folder = expandHome(parentDir)
  if (!isAbsolute(folder)) throw new GitError(`Choose a folder with its whole path, not ${parentDir}.`)
  const address = expandHome(url.trim())
  // An address such as "program::address" makes git start that program, and `fd::` would wait forever.
  if (/^[\w+.-]+::/.test(address)) throw new GitError('This address names no repository.')
  const name = cloneFolderName(address)
  if (!address || /^\.*$|[/\\:]/.test(name)) throw new GitError('This address names no repository.')
  await mkdir(folder, { recursive: true })
  if ((await readdir(join(folder, name)).catch((): string[] => [])).length)
    throw new GitError(
      `The folder ${name} already exists in ${parentDir} and has files in it. Open it as a project, or clone into another folder.`,
    )
  // Git would clone into the folder that the link leads to.
  if (!resolveInside(folder, name))
    throw new GitError(`${name} is a link in ${parentDir}. Clone into another folder.`)
  const options = ['--quiet', ...(process.platform === 'win32' ? ['--config', 'core.longpaths=true'] : [])]
  await runAtForge(folder, ['clone', ...options, '--', address, name], login, { timeoutMs: TIMEOUT_MS })
  const path = join(folder, name)
  noteMadeRepository(path)
  return path
}
