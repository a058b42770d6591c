import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inOneCommand } from './locate-repository.ts'
import { trustOwnRepository } from './trust.ts'
import { requireRepository } from './repository.ts'
import { runGit } from './run-git.ts'

export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  // Trusts the repository only if it is new. An unpacked archive may bring a `.git` folder with settings that start programs.
  const isNew = !existsSync(join(cwd, '.git'))
  await runGit(cwd, ['init', '--quiet'])
  // `inOneCommand` starts with an empty cache, because the cached location is wrong if the folder belonged to a repository above
  // it until now.
  if (isNew) await trustOwnRepository(await inOneCommand(() => requireRepository(cwd)))
  return null
}
