import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { findRepository } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { readPlainFile } from '../read-plain-file.ts'

/** Matches the names of hooks, but not of the samples that git puts beside them. */
const HOOK = /^[a-z]+(?:-[a-z]+)+$/
/** Matches the hooks that Git LFS installs. They only move large files. */
const LFS = /^#!.*\n(?:command -v git-lfs .*\n)?git[ -]lfs [a-z-]+ "\$@"\s*$/
const MAX_LFS = 1000

/**
 * Tells if git runs hooks in a folder. Most hooks run files of the project, which may have come with a stranger's branch, so a
 * device has to be allowed to run scripts.
 */
export async function hasHooks(cwd: string): Promise<boolean> {
  const repository = await findRepository(cwd)
  if (!repository) return false
  const { commonDir, root } = repository
  const folder = resolve(root, (await runGit(root, ['rev-parse', '--git-path', 'hooks'])).trim())
  // The folder is part of the project, so any branch may bring a hook.
  if (isPathInside(folder, root) && !isPathInside(folder, commonDir)) return true
  const names = await readdir(folder).catch(() => [])
  // A hook that can't be read here may still run.
  const read = (name: string) => readPlainFile(join(folder, name), MAX_LFS).catch(() => null)
  const texts = await Promise.all(names.filter(name => HOOK.test(name)).map(read))
  return texts.some(text => !LFS.test(String(text)))
}
