import { constants, existsSync } from 'node:fs'
import { copyFile, lstat, mkdir, readlink, symlink } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { getRelativePath } from '@shared/paths.ts'
import { toRealPath } from '@system/places.ts'
import { requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { noteFiles } from './noted-files.ts'

const MAX_SHOWN = 2000

export interface CopiedFile {
  /** Path relative to the project's folder. */
  path: string
  kind: 'file' | 'symlink'
}

/**
 * Translates a pattern for git. Without a slash it matches at any depth, and a folder's name matches everything in the folder.
 * People also write the system's own separator, which git takes for an escape on Windows.
 */
function toPathspecs(written: string): string[] {
  const pattern = written.replaceAll(sep, '/')
  const isNegated = pattern.startsWith('!')
  const text = pattern.slice(isNegated ? 1 : 0).replace(/^\/|\/$/g, '')
  const from = pattern.replace(/^!/, '').replace(/\/$/, '').includes('/') ? text : `**/${text}`
  const magic = isNegated ? ':(exclude,glob)' : ':(glob)'
  return [`${magic}${from}`, `${magic}${from}/**`]
}

async function findUntracked(
  cwd: string,
  patterns: readonly string[],
  ...only: '--exclude-standard'[]
): Promise<string[]> {
  if (!patterns.some(pattern => !pattern.startsWith('!'))) return []
  // Leaves out installed packages (`node_modules`), unless a pattern names them.
  const skipped = patterns.some(pattern => pattern.includes('node_modules'))
    ? []
    : ['--exclude=node_modules/']
  const specs = patterns.flatMap(toPathspecs)
  const output = await runGit(cwd, ['ls-files', '-z', '--others', ...only, ...skipped, '--', ...specs])
  // Leaves out nested repositories, whose paths end with a slash.
  return output.split('\0').filter(path => path && !path.endsWith('/'))
}

/**
 * Lists the untracked files that would be copied into a new worktree. `total` counts all of them, because the list has a limit.
 * `unignored` lists files that match the patterns, but aren't copied, because git doesn't ignore them.
 */
export async function previewCopies({
  cwd,
  patterns,
}: {
  cwd: string
  patterns: string[]
}): Promise<{ files: CopiedFile[]; total: number; unignored: string[] }> {
  const [matching, unignored] = await Promise.all([
    findUntracked(cwd, patterns),
    findUntracked(cwd, patterns, '--exclude-standard'),
  ])
  const staying = new Set(unignored)
  const paths = matching.filter(path => !staying.has(path))
  const files = paths.slice(0, MAX_SHOWN).map(async (path): Promise<CopiedFile> => {
    const isLink = (await lstat(join(cwd, path)).catch(() => null))?.isSymbolicLink()
    return { path, kind: isLink ? 'symlink' : 'file' }
  })
  return { files: await Promise.all(files), total: paths.length, unignored: unignored.slice(0, MAX_SHOWN) }
}

const UNIGNORED =
  "git doesn't ignore it there, so it would be committed with the work. To have it copied, name it in .gitignore and commit that"

/**
 * Copies the matching untracked files, such as `.env`, into a new worktree. Existing files are kept. A file that git wouldn't ignore
 * there isn't copied, because it would get into the commits of the work. Returns the files that couldn't be copied, and why the
 * first of them couldn't.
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
  const { gitDir, root } = await requireRepository(folder)
  const folders = new Map<string, string>()
  const places = (await findUntracked(cwd, patterns)).flatMap(path => {
    const parent = dirname(path)
    if (!folders.has(parent)) folders.set(parent, toRealPath(join(folder, parent)))
    const to = join(folders.get(parent)!, basename(path))
    // A link in the repository may lead out of the worktree, and nothing may be written there.
    const inTree = getRelativePath(to, root)
    return inTree && !existsSync(to) ? [{ path, to, inTree }] : []
  })
  if (!places.length) return { missing: [], reason: '' }
  const input = places.map(({ inTree }) => `${inTree}\0`).join('')
  const listed = await runGit(root, ['check-ignore', '-z', '--stdin'], { input, goodCodes: [1] })
  const ignored = new Set(listed.split('\0'))
  const missing = places.filter(({ inTree }) => !ignored.has(inTree)).map(({ path }) => path)
  let reason = missing.length ? UNIGNORED : ''
  const copied: string[] = []
  async function copy({ path, to, inTree }: (typeof places)[number]): Promise<void> {
    const from = join(cwd, path)
    await mkdir(dirname(to), { recursive: true })
    const file = await lstat(from)
    if (file.isSymbolicLink()) await symlink(await readlink(from), to)
    else if (file.isFile()) await copyFile(from, to, mode)
    copied.push(inTree)
  }
  const copies = places
    .filter(({ inTree }) => ignored.has(inTree))
    .map(place =>
      copy(place).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'EEXIST') return
        reason ||= error.message
        missing.push(place.path)
      }),
    )
  await Promise.all(copies)
  noteFiles({ gitDir, root }, 'copies', copied)
  return { missing, reason }
}
