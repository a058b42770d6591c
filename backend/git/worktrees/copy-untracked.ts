import { constants } from 'node:fs'
import { copyFile, lstat, mkdir, readlink, realpath, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { runGit } from '../run-git.ts'

const MAX_FILES = 2000

export interface CopiedFile {
  /** Path relative to the project's folder. */
  path: string
  kind: 'file' | 'symlink'
}

/**
 * Translates a pattern for git. Without a slash it matches at any depth, and a folder's name matches everything in the folder.
 */
function toPathspecs(pattern: string): string[] {
  const isNegated = pattern.startsWith('!')
  const text = pattern.slice(isNegated ? 1 : 0).replace(/^\/|\/$/g, '')
  const from = pattern.replace(/^!/, '').replace(/\/$/, '').includes('/') ? text : `**/${text}`
  const magic = isNegated ? ':(exclude,glob)' : ':(glob)'
  return [`${magic}${from}`, `${magic}${from}/**`]
}

export async function listUntracked({
  cwd,
  patterns,
}: {
  cwd: string
  patterns: string[]
}): Promise<CopiedFile[]> {
  if (!patterns.some(pattern => !pattern.startsWith('!'))) return []
  // Leaves out installed packages (`node_modules`), unless a pattern names them.
  const skipped = patterns.some(pattern => pattern.includes('node_modules'))
    ? []
    : ['--exclude=node_modules/']
  const specs = patterns.flatMap(toPathspecs)
  const output = await runGit(cwd, ['ls-files', '-z', '--others', ...skipped, '--', ...specs])
  const paths = output.split('\0').filter(Boolean).slice(0, MAX_FILES)
  const found = await Promise.all(
    paths.map(async (path): Promise<CopiedFile[]> => {
      const file = await lstat(join(cwd, path)).catch(() => null)
      if (file?.isSymbolicLink()) return [{ path, kind: 'symlink' }]
      return file?.isFile() ? [{ path, kind: 'file' }] : []
    }),
  )
  return found.flat()
}

/** Copies the matching untracked files, such as `.env`, into a new worktree. Existing files are kept. */
export async function copyUntracked({
  cwd,
  folder,
  patterns,
  sharesStorage = true,
}: {
  cwd: string
  folder: string
  patterns: string[]
  /** Whether copies may share disk space with their originals until one is changed. Not every file system can do that. */
  sharesStorage?: boolean
}): Promise<number> {
  const mode = constants.COPYFILE_EXCL | (sharesStorage ? constants.COPYFILE_FICLONE : 0)
  const root = await realpath(folder)
  let copied = 0
  for (const { path, kind } of await listUntracked({ cwd, patterns })) {
    const target = join(folder, path)
    try {
      await mkdir(dirname(target), { recursive: true })
      // A link in the repository may lead out of the worktree, and nothing may be written there.
      if (!isPathInside(await realpath(dirname(target)), root)) continue
      if (kind === 'symlink') await symlink(await readlink(join(cwd, path)), target)
      else await copyFile(join(cwd, path), target, mode)
      copied++
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
  return copied
}
