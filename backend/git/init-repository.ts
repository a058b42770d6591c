import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inOneCommand } from './locate-repository.ts'
import { trustOwnRepository } from './own-programs.ts'
import { requireRepository } from './repository.ts'
import { runGit } from './run-git.ts'

/** Makes a folder a repository, with the branch that the person's settings name. */
export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  // Git takes over the configuration that an unpacked folder brings.
  const isNew = !existsSync(join(cwd, '.git'))
  await runGit(cwd, ['init', '--quiet'])
  // Until now the folder may have been part of a repository above it.
  if (isNew) await trustOwnRepository(await inOneCommand(() => requireRepository(cwd)))
  return null
}
