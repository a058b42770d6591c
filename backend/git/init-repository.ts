import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inOneCommand } from './locate-repository.ts'
import { trustOwnRepository } from './own-programs.ts'
import { requireRepository } from './repository.ts'
import { runGit } from './run-git.ts'

export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  // An unpacked archive may contain a `.git` folder, whose settings must not be trusted.
  const isNew = !existsSync(join(cwd, '.git'))
  await runGit(cwd, ['init', '--quiet'])
  // Skips the cache: the folder may have belonged to a repository above it until now.
  if (isNew) await trustOwnRepository(await inOneCommand(() => requireRepository(cwd)))
  return null
}
