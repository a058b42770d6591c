import { readdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { toRealPath } from '@system/places.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { askGit, type GitFolders } from './ask-git.ts'

/** Matches the names of hooks, but not of the samples that git puts beside them. */
const HOOK = /^[a-z]+(?:-[a-z]+)+$/
/** Matches the hooks that Git LFS installs. They only move large files. */
const LFS = /^#!.*\n(?:command -v git-lfs .*\n)?git[ -]lfs [a-z-]+ "\$@"\s*$/
const MAX_LFS = 1000

/** Tells if git runs hooks in a checkout, other than those of Git LFS. */
export async function hasHooks({ root, ...folders }: GitFolders & { root: string }): Promise<boolean> {
  const named = (await askGit(folders, 'rev-parse', '--git-path', 'hooks')).replace(/\r?\n$/, '')
  const commonDir = toRealPath(folders.commonDir)
  const checkouts = [toRealPath(root), ...(basename(commonDir) === '.git' ? [dirname(commonDir)] : [])]
  // Any branch may bring such a hook, or change it, also where only a link leads to the project's files.
  const isOfProject = (path: string) =>
    checkouts.some(checkout => isPathInside(path, checkout)) && !isPathInside(path, commonDir)
  const folder = toRealPath(isAbsolute(named) ? named : join(root, named))
  if (isOfProject(folder)) return true
  const names = (await readdir(folder).catch(() => [])).filter(name => HOOK.test(name))
  if (names.some(name => isOfProject(toRealPath(join(folder, name))))) return true
  // A hook that can't be read here may still run.
  const texts = await Promise.all(
    names.map(name => readPlainFile(join(folder, name), MAX_LFS).catch(() => null)),
  )
  return texts.some(text => !LFS.test(String(text)))
}
