import { constants } from 'node:fs'
import { copyFile, lstat, mkdir, readlink, realpath, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isPathInside } from '@shared/paths.ts'
import { runGit } from '../run-git.ts'

const MAX_SHOWN = 2000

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

async function findUntracked(cwd: string, patterns: readonly string[]): Promise<string[]> {
  if (!patterns.some(pattern => !pattern.startsWith('!'))) return []
  // Leaves out installed packages (`node_modules`), unless a pattern names them.
  const skipped = patterns.some(pattern => pattern.includes('node_modules'))
    ? []
    : ['--exclude=node_modules/']
  const specs = patterns.flatMap(toPathspecs)
  const output = await runGit(cwd, ['ls-files', '-z', '--others', ...skipped, '--', ...specs])
  // Leaves out nested repositories, whose paths end with a slash.
  return output.split('\0').filter(path => path && !path.endsWith('/'))
}

/** Lists the files that a new worktree would get. Of very many, only the first are listed, but all are counted. */
export async function previewCopies({
  cwd,
  patterns,
}: {
  cwd: string
  patterns: string[]
}): Promise<{ files: CopiedFile[]; total: number }> {
  const paths = await findUntracked(cwd, patterns)
  const files = paths.slice(0, MAX_SHOWN).map(async (path): Promise<CopiedFile> => {
    const isLink = (await lstat(join(cwd, path)).catch(() => null))?.isSymbolicLink()
    return { path, kind: isLink ? 'symlink' : 'file' }
  })
  return { files: await Promise.all(files), total: paths.length }
}

/**
 * Copies the matching untracked files, such as `.env`, into a new worktree. Existing files are kept. Returns the files that
 * couldn't be copied, and why the first of them couldn't.
 */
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
}): Promise<{ missing: string[]; reason: string }> {
  const mode = constants.COPYFILE_EXCL | (sharesStorage ? constants.COPYFILE_FICLONE : 0)
  const root = await realpath(folder)
  const folders = new Map<string, Promise<boolean>>()
  async function createFolder(path: string): Promise<boolean> {
    await mkdir(path, { recursive: true })
    // A link in the repository may lead out of the worktree, and nothing may be written there.
    return isPathInside(await realpath(path), root)
  }
  async function copy(path: string): Promise<void> {
    const [from, to] = [join(cwd, path), join(folder, path)]
    const parent = dirname(to)
    if (!folders.has(parent)) folders.set(parent, createFolder(parent))
    if (!(await folders.get(parent))) return
    const file = await lstat(from)
    if (file.isSymbolicLink()) await symlink(await readlink(from), to)
    else if (file.isFile()) await copyFile(from, to, mode)
  }
  const missing: string[] = []
  let reason = ''
  const paths = await findUntracked(cwd, patterns)
  const copies = paths.map(path =>
    copy(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return
      reason ||= error.message
      missing.push(path)
    }),
  )
  await Promise.all(copies)
  return { missing, reason }
}
