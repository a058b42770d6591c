import { isUtf8 } from 'node:buffer'
import { lstat, readlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { GitFileTexts } from '@shared/contract/git.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { readPlainFile } from '../../read-plain-file.ts'
import { DIFF_OPTIONS } from './diff-files.ts'
import { WHOLE_ID, withParent } from './diffs.ts'
import { exactPath, requireCommit, requireRepository } from '../repository.ts'
import { GitError } from '../git-error.ts'
import { runGitBytes } from '../run-git.ts'
import { decodeVersion, findEncoding, type TextPlace, UTF_8 } from './encodings.ts'
import { isBinary } from '../worktrees/worktree-changes.ts'

/** Longest text that is shown. Nobody reads longer ones line by line, and the page would hold several copies. */
export const MAX_TEXT = 24 * 1024 * 1024
const WHOLE_FILE = '--unified=100000000'

const NO_TEXTS: GitFileTexts = { oldText: null, newText: null }

/** Decodes a file's text. Null if the file is binary. */
const decodeText = async (bytes: Uint8Array, place: TextPlace): Promise<string | null> =>
  isBinary(bytes) ? null : decodeVersion(await findEncoding([bytes], place), bytes)

/**
 * Extracts the old and the new text of a file from a patch that contains the whole file. Unlike the file on disk, a patch has the
 * text as git compares it: after filters for line ends and others, a link as its target, a submodule as its commit.
 */
export function parseWholePatch(patch: string): (GitFileTexts & { hasLines: boolean }) | null {
  let hasOld = false
  let hasNew = false
  let hasLines = false
  let inText = false
  let oldText = ''
  let newText = ''
  let last = ''
  for (let start = 0; start < patch.length;) {
    let end = patch.indexOf('\n', start)
    if (end < 0) end = patch.length
    const sign = patch[start]
    if (!inText) {
      const line = patch.slice(start, Math.min(end, start + 200))
      if (line.startsWith('Binary files ')) return null
      if (line.startsWith('diff --git ')) hasOld = hasNew = true
      if (line.startsWith('new file mode ')) hasOld = oldText !== ''
      if (line.startsWith('deleted file mode ')) hasNew = false
      inText = line.startsWith('@@ ')
      hasLines ||= inText
    } else if (sign === '\\') {
      if (last !== '+') oldText = oldText.slice(0, -1)
      if (last !== '-') newText = newText.slice(0, -1)
    } else if (sign === 'd') {
      // The patch may continue: git shows a change of type, such as from file to link, as a deletion and an addition.
      inText = false
      continue
    } else {
      const text = patch.slice(start + 1, end + 1)
      if (sign !== '+') oldText += text
      if (sign !== '-') newText += text
      last = sign ?? ''
    }
    start = end + 1
  }
  return { oldText: hasOld ? oldText : null, newText: hasNew ? newText : null, hasLines }
}

/**
 * Decodes a patch that contains a whole file. Each side has an encoding of its own, because a commit may convert the file to UTF-8.
 */
export async function decodeWholePatch(
  patch: Buffer,
  place: TextPlace,
): Promise<ReturnType<typeof parseWholePatch>> {
  if (isBinary(patch)) return null
  if (isUtf8(patch)) return parseWholePatch(UTF_8.decode(patch))
  // In Latin-1, each character stands for one byte.
  const texts = parseWholePatch(patch.toString('latin1'))
  if (!texts) return null
  const sides = [texts.oldText, texts.newText].map(text => text && Buffer.from(text, 'latin1'))
  const encoding = await findEncoding(
    sides.flatMap(side => side || []),
    place,
  )
  const [oldText, newText] = sides.map(side => (side ? decodeVersion(encoding, side) : side)) as (
    | string
    | null
  )[]
  return { ...texts, oldText: oldText!, newText: newText! }
}

async function readBlob(cwd: string, name: string, path: string): Promise<string | null> {
  const bytes = await runGitBytes(cwd, ['cat-file', 'blob', name], { maxOutput: MAX_TEXT }).catch(() => null)
  return bytes && (await decodeText(bytes, { cwd, path }))
}

async function readPatch(cwd: string, sides: readonly string[], paths: readonly string[]): Promise<Buffer> {
  // Without this setting, git may omit the blank at the start of an empty line, and the line couldn't be parsed.
  const config = ['-c', 'diff.suppressBlankEmpty=false']
  const args = [...config, 'diff', ...DIFF_OPTIONS, WHOLE_FILE, '--patch', ...sides, '--', ...paths]
  return await runGitBytes(cwd, args, { maxOutput: 2 * MAX_TEXT })
}

interface CompareTexts {
  /** The two commits to compare, or options of `git diff` that compare with the index. */
  sides: readonly string[]
  path: string
  previousPath?: string | null
  /** The git object with the file's text. It is read when only the file's mode differs, because the patch has no lines then. */
  blob: string
}

async function compareTexts(
  cwd: string,
  { sides, path, previousPath, blob }: CompareTexts,
): Promise<GitFileTexts> {
  const paths = [...new Set([previousPath || path, path])].map(exactPath)
  let patch: Buffer
  try {
    patch = await readPatch(cwd, sides, paths)
  } catch (error) {
    if ((error as GitError).reason === 'tooMuchOutput') return NO_TEXTS
    throw error
  }
  const texts = await decodeWholePatch(patch, { cwd, path })
  if (!texts) return NO_TEXTS
  if (texts.hasLines) return { oldText: texts.oldText, newText: texts.newText }
  const text = await readBlob(cwd, blob, path)
  const isNew = patch.includes('\nnew file mode ')
  return { oldText: isNew ? null : text, newText: text }
}

export interface ReadCommitFile {
  cwd: string
  sha: string
  path: string
  previousPath: string | null
}
export async function readCommitFile({ cwd, sha, ...file }: ReadCommitFile): Promise<GitFileTexts> {
  return await withParent(cwd, sha, (from, to) =>
    compareTexts(cwd, { ...file, sides: [from, to], blob: `${to}:${file.path}` }),
  )
}

export interface ReadRefFile {
  cwd: string
  baseSha: string
  headSha: string
  path: string
  previousPath: string | null
}
export async function readRefFile({ cwd, baseSha, headSha, ...file }: ReadRefFile): Promise<GitFileTexts> {
  if (WHOLE_ID.test(baseSha) && WHOLE_ID.test(headSha)) {
    const blob = `${headSha}:${file.path}`
    const texts = await compareTexts(cwd, { ...file, sides: [baseSha, headSha], blob }).catch(() => null)
    if (texts) return texts
  }
  const sides = await Promise.all([requireCommit(cwd, baseSha), requireCommit(cwd, headSha)])
  return await compareTexts(cwd, { ...file, sides, blob: `${sides[1]}:${file.path}` })
}

/** Reads a file from disk. For a symbolic link, returns its target, as git does. */
async function readFromDisk({ cwd, path }: TextPlace): Promise<string | null> {
  const file = join(cwd, path)
  const stats = await lstat(file).catch(() => null)
  if (stats?.isSymbolicLink()) return await readlink(file)
  const bytes = stats?.isFile() ? await readPlainFile(file, MAX_TEXT) : null
  return bytes && (await decodeText(bytes, { cwd, path }))
}

async function isNewFile(root: string, path: string): Promise<boolean> {
  const args = ['ls-files', '--others', '--exclude-standard', '-z', '--', exactPath(path)]
  return (await runGitBytes(root, args)).toString() === `${path}\0`
}

export interface ReadWorktreeFile {
  cwd: string
  path: string
  /** True compares the index with the last commit, false the file on disk with the index. */
  staged: boolean
}
export async function readWorktreeFile({ cwd, path, staged }: ReadWorktreeFile): Promise<GitFileTexts> {
  const { root } = await requireRepository(cwd)
  const listed = await runGitBytes(root, ['ls-files', '--stage', '-z', '--', exactPath(path)])
  const stages = [...listed.toString().matchAll(/(?:^|\0)\d+ [0-9a-f]+ (\d)\t/g)].map(match => match[1])
  if (staged) {
    const previousPath = stages.length ? await findStagedSource(root, path) : null
    return await compareTexts(root, { sides: ['--cached'], path, previousPath, blob: `:0:${path}` })
  }
  if (stages.includes('0')) return await compareTexts(root, { sides: [], path, blob: `:0:${path}` })
  if (!resolveInside(root, dirname(path))) throw new GitError(`${path} lies outside the repository.`)
  // Reads only files that git knows or would add. Paired phones can ask too, and must not see ignored files, which may hold keys,
  // or those in `.git`.
  if (!stages.length && !(await isNewFile(root, path))) return NO_TEXTS
  // For a file in conflict, our side is shown as the old text.
  const ours = stages.includes('2') ? await readBlob(root, `:2:${path}`, path) : null
  return { oldText: ours, newText: await readFromDisk({ cwd: root, path }) }
}

export async function readWholePatch(root: string, path: string, staged: boolean): Promise<Buffer> {
  const previousPath = staged ? await findStagedSource(root, path) : null
  const paths = [...new Set([previousPath ?? path, path])].map(exactPath)
  return await readPatch(root, staged ? ['--cached'] : [], paths)
}

async function findStagedSource(root: string, path: string): Promise<string | null> {
  const args = ['diff', '--cached', '--name-status', '--find-renames', '--diff-filter=RC', '-z']
  const items = (await runGitBytes(root, args)).toString().split('\0')
  for (let i = 0; i + 2 < items.length; i += 3) if (items[i + 2] === path) return items[i + 1]!
  return null
}
