import { isUtf8 } from 'node:buffer'
import { lstat, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitConflictFile, GitConflictResolution, GitWorktreeSnapshot } from '@shared/contract/git.ts'
import { removeFile } from '@system/files.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { writeWholeFile } from '../write-whole-file.ts'
import { addListed, listPaths } from './changes.ts'
import { isMergedWhole } from './reads/attributes.ts'
import { MAX_TEXT } from './reads/file-texts.ts'
import type { StatusEntry } from './reads/parse-status.ts'
import { exactPath, requireRepository } from './repository.ts'
import { GitError } from './git-error.ts'
import { runGit, runGitBytes } from './run-git.ts'
import { decodeVersion, findDiskEncoding, findEncoding, UTF_8 } from './reads/encodings.ts'
import { encodeEdited, withLineEnds } from './reads/text-form.ts'
import { withSubmodules } from './submodules.ts'
import { isBinary, readGitStatus, readWorktree } from './worktrees/worktree-changes.ts'

interface OneFile {
  cwd: string
  path: string
}

async function findConflict(root: string, path: string): Promise<StatusEntry | undefined> {
  const { entries } = await readGitStatus({ root }, 'normal')
  return entries.find(entry => entry.path === path && entry.conflictStatus)
}
async function readStage(root: string, path: string, stage: 1 | 2 | 3): Promise<Buffer | null> {
  const name = `:${stage}:${path}`
  return await runGitBytes(root, ['cat-file', 'blob', name]).catch(() => null)
}
/**
 * Reads a file from disk. For a symbolic link, returns its target, as git stores it. Returns "tooLong" for files longer than
 * anybody edits.
 */
async function readOnDisk(path: string): Promise<Buffer | 'tooLong' | null> {
  const target = await readlink(path).catch(() => null)
  if (target !== null) return Buffer.from(target)
  return await readPlainFile(path, MAX_TEXT).then(
    bytes => bytes ?? 'tooLong',
    () => null,
  )
}
/** Lists the sides' versions of a path in conflict by their stage: 2 is ours, 3 is theirs. A side that deleted it has none. */
async function listVersions(root: string, path: string): Promise<Map<string, { mode: string; id: string }>> {
  const entries = await runGit(root, ['ls-files', '--unmerged', '-z', '--', exactPath(path)])
  const found = [...entries.matchAll(/(\d+) (\w+) ([23])\t[^\0]*\0/g)]
  return new Map(found.map(([, mode, id, stage]) => [stage!, { mode: mode!, id: id! }]))
}
const isSubmodule = (version: { mode: string } | undefined) => version?.mode === '160000'
/** Tells if the file on the disk is neither a side's version nor what git wrote: somebody has edited it since the conflict. */
async function isEdited(root: string, path: string, stages: Iterable<string>): Promise<boolean> {
  const found = await lstat(join(root, path)).catch(() => null)
  if (!found) return false
  const compare = ['diff', '--name-only', '--diff-filter=u', '--ignore-submodules=dirty']
  // AUTO_MERGE has the text with git's markers. An older git doesn't record it, and fails.
  for (const version of [...[...stages].map(stage => `-${stage}`), 'AUTO_MERGE'])
    if ((await runGit(root, [...compare, version, '--', exactPath(path)]).catch(() => path)) === '')
      return false
  // Links and submodules have no filter.
  if (!found.isFile()) return true
  // Git LFS takes pointers with git's markers for a new content, so they are compared as they are.
  const merged = await runGit(root, ['rev-parse', '--verify', '--quiet', `AUTO_MERGE:${path}`]).catch(
    () => '',
  )
  return !merged || merged !== (await runGit(root, ['hash-object', '--no-filters', '--', path]))
}
/** Reads the common, our and their version of a file, and the one on disk, and finds the encoding of those that aren't in UTF-8. */
async function readVersions(root: string, path: string) {
  const versions = await Promise.all([
    readStage(root, path, 1),
    readStage(root, path, 2),
    readStage(root, path, 3),
    readOnDisk(join(root, path)),
  ])
  const texts = versions.flatMap(bytes => (bytes === 'tooLong' || !bytes || isBinary(bytes) ? [] : [bytes]))
  return { versions, encoding: await findEncoding(texts, { cwd: root, path }) }
}
const withLineFeeds = (text: string) => text.replaceAll('\r\n', '\n')

/**
 * Returns our, their and the common version of a file in conflict, all with plain line feeds. Null when the file has no conflict.
 */
export async function readConflictFile({ cwd, path }: OneFile): Promise<GitConflictFile | null> {
  const { root } = await requireRepository(cwd)
  const entry = await findConflict(root, path)
  if (!entry) return null
  const stages = await listVersions(root, path)
  const { encoding, versions } = await readVersions(root, path)
  // When the file on disk is too long, no version is shown: a person could take one side for the whole file.
  const texts = versions.map(bytes =>
    bytes === null || bytes === 'tooLong' || isBinary(bytes) ? null : decodeVersion(encoding, bytes),
  )
  const binary =
    [...stages.values()].some(isSubmodule) ||
    versions.some((bytes, i) => bytes !== null && texts[i] === null) ||
    (await isMergedWhole(root, path))
  const [baseText, oursText, theirsText, worktreeText] = texts.map(text =>
    binary || text === null || text === undefined ? null : withLineFeeds(text),
  ) as (string | null)[]
  return {
    path,
    status: entry.conflictStatus!,
    binary,
    ...((binary || stages.size < 2) && { isEdited: await isEdited(root, path, stages.keys()) }),
    baseText: baseText!,
    oursText: oursText!,
    theirsText: theirsText!,
    worktreeText: worktreeText === null ? null : withPlainMarkers(worktreeText!, oursText!, theirsText!),
  }
}

const isInside = (part: readonly string[], version: string | null) =>
  `\n${version ?? ''}\n`.includes(`\n${[...part, ''].join('\n')}`)
/**
 * Prepares the text of a file in conflict for the page. Removes the common ancestor, which `merge.conflictStyle=diff3` puts into
 * each conflict, because the page shows it separately. If a side contains a line like git's divider, such as below a heading, the
 * conflict gets longer markers.
 */
function withPlainMarkers(text: string, ours: string | null, theirs: string | null): string {
  let lines = text.split('\n')
  const isDivider = (line: string) => /^={7}$/.test(line)
  const size = lines.reduce((most, line) => (/^=*$/.test(line) ? Math.max(most, line.length) : most), 0) + 1
  for (let start = lines.length - 1; start >= 0; start--) {
    if (!/^<{7}(?!<)/.test(lines[start]!)) continue
    const end = lines.findIndex((line, i) => i > start && /^>{7}(?!>)/.test(line))
    if (end < 0) continue
    const dividers = lines.flatMap((line, i) => (i > start && i < end && isDivider(line) ? i : []))
    const ancestor = lines.findIndex((line, i) => i > start && i < end && /^\|{7}(?!\|)/.test(line))
    const oursEnd = (divider: number) => (ancestor > 0 && ancestor < divider ? ancestor : divider)
    const divider =
      dividers.find(
        i => isInside(lines.slice(start + 1, oursEnd(i)), ours) && isInside(lines.slice(i + 1, end), theirs),
      ) ?? dividers[0]
    if (divider === undefined) continue
    const conflict = [
      lines[start]!,
      ...lines.slice(start + 1, oursEnd(divider)),
      lines[divider]!,
      ...lines.slice(divider + 1, end),
      lines[end]!,
    ]
    if (conflict.filter(isDivider).length > 1)
      for (const at of [0, oursEnd(divider) - start, conflict.length - 1])
        conflict[at] = conflict[at]![0]!.repeat(size) + conflict[at]!.slice(7)
    // `splice` would take each line as an argument, and fail with more than some 120,000.
    lines = [...lines.slice(0, start), ...conflict, ...lines.slice(end + 1)]
  }
  return lines.join('\n')
}

/** Finds out if the resolved text equals one whole side. That side is then checked out from git, which keeps its line ends. */
function findSide(now: GitConflictFile, content: string): 'ours' | 'theirs' | null {
  const text = withLineFeeds(content)
  if (text === now.oursText) return 'ours'
  return text === now.theirsText ? 'theirs' : null
}

/**
 * Settles a conflict between two commits of a submodule. `git add` would take the commit that is checked out there. Its folder
 * follows only if the person's settings say so.
 */
async function takeSubmodule(
  root: string,
  path: string,
  wanted?: { mode: string; id: string },
): Promise<void> {
  if (wanted && !isSubmodule(wanted))
    throw new GitError(`One side has a file in place of the submodule ${path}. Settle that in a terminal.`)
  const entry = wanted ? ['--cacheinfo', `160000,${wanted.id},${path}`] : ['--force-remove', '--', path]
  await withSubmodules(root, () => runGit(root, ['update-index', ...entry]))
}

export async function resolveConflictFile(
  request: OneFile & { resolution: GitConflictResolution },
): Promise<GitWorktreeSnapshot> {
  const { cwd, path, resolution } = request
  const { root } = await requireRepository(cwd)
  const now = await readConflictFile({ cwd, path })
  if (!now) throw new GitError(`${path} has no conflict any more.`)
  const known = resolution.kind === 'manual' ? resolution.before : undefined
  if (known !== undefined && known !== now.worktreeText)
    throw new GitError(`${path} was changed since. Nothing was saved.`)
  const versions = await listVersions(root, path)
  if (resolution.kind === 'side' && [...versions.values()].some(isSubmodule)) {
    await takeSubmodule(root, path, versions.get(resolution.side === 'ours' ? '2' : '3'))
    return (await readWorktree({ cwd: root }))!
  }
  const file = join(root, path)
  // The conflicted path may be a symbolic link, and writing to it would change the link's target.
  if ((await lstat(file).catch(() => null))?.isSymbolicLink()) await removeFile(file)
  const side = resolution.kind === 'side' ? resolution.side : findSide(now, resolution.content)
  if (resolution.kind === 'manual' && !side) {
    const { encoding, versions } = await readVersions(root, path)
    const there = versions[3]
    if (there === 'tooLong') throw new GitError(`${path} is too long to be edited here.`)
    const before = there ?? Buffer.alloc(0)
    const own = (await findDiskEncoding({ cwd: root, path })) ?? (isUtf8(before) ? UTF_8 : encoding)
    const text = withLineEnds(resolution.content, own.decode(before))
    writeWholeFile(file, encodeEdited(before, own, text))
  } else {
    const version = await readStage(root, path, side === 'ours' ? 2 : 3)
    if (version) await runGit(root, ['checkout', `--${side}`, '--', exactPath(path)])
    // The file doesn't exist on the chosen side, so it is deleted.
    else await removeFile(file)
  }
  await addListed(root, ['add', '--all'], listPaths([path]))
  return (await readWorktree({ cwd: root }))!
}
