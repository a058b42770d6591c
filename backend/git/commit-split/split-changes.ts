import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import type { GitCommitSplitChunk } from '@shared/contract/commit-split.ts'
import type { GitDiffFile } from '@shared/contract/git.ts'
import { runCommit, skipHooks } from '../changes.ts'
import { DIFF_OPTIONS, LIST_FILES, parseDiffFiles } from '../reads/diff-files.ts'
import { readOperation } from '../operation.ts'
import { findCommit, type Repository, requireCommit, requireRepository } from '../repository.ts'
import { GitError, runGit, runGitBytes } from '../run-git.ts'
import { captureState } from '../worktrees/worktree-merge.ts'
import { readGitStatus } from '../worktrees/worktree-changes.ts'

/** One character a byte: what is written has the bytes of the file, whatever they mean. */
const BYTES = 'latin1'

/** The changes of a checkout at one moment, between two commits. */
export interface SplitSource {
  cwd: string
  base: string
  sha: string
}
export interface SplitChanges {
  files: GitDiffFile[]
  chunks: GitCommitSplitChunk[]
}

/** The next commit would end a merge or a rebase, with a part of its changes. */
async function refuseDuringOperation({ gitDir, root }: Repository): Promise<void> {
  const { entries } = await readGitStatus({ root }, 'normal')
  if (entries.some(({ conflictStatus }) => conflictStatus)) throw new GitError('Resolve the conflicts first.')
  if (await readOperation(gitDir, []))
    throw new GitError('A merge or another operation is under way. Finish it first.')
}

export async function captureChanges({ cwd }: { cwd: string }): Promise<{ base: string; sha: string }> {
  const repository = await requireRepository(cwd)
  const { root } = repository
  const base = await findCommit(root, 'HEAD')
  if (!base) throw new GitError('There is no commit yet. Make the first one by hand.')
  await refuseDuringOperation(repository)
  const sha = await captureState(root)
  if (sha === base) throw new GitError('There are no changes to split.')
  return { base, sha }
}

/** Git throws away what no name leads to. */
const HELD = 'refs/worktree/orvo-split/'
/** Keeps these captured states of a checkout, and no others. */
export async function holdCaptured({ cwd, shas }: { cwd: string; shas: string[] }): Promise<null> {
  const { root } = await requireRepository(cwd)
  const held = (await runGit(root, ['for-each-ref', '--format=%(refname)', HELD])).split('\n').filter(Boolean)
  const wanted = shas.map(sha => HELD + sha)
  const changes = [
    ...shas.filter(sha => !held.includes(HELD + sha)).map(sha => `create ${HELD}${sha} ${sha}`),
    ...held.filter(name => !wanted.includes(name)).map(name => `delete ${name}`),
  ]
  if (changes.length)
    await runGit(root, ['update-ref', '--stdin'], { input: changes.map(line => `${line}\n`).join('') })
  return null
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/gm
const range = (start = '0', count = '1') => ({ start: Number(start), count: Number(count) })

/** The hunks of every file that was only edited, by path. All else is changed as a whole. */
async function readHunks(root: string, { base, sha }: SplitSource): Promise<Map<string, RegExpMatchArray[]>> {
  const edited = ['--diff-filter=M', base, sha, '--']
  const files = parseDiffFiles(await runGit(root, ['diff', ...LIST_FILES, ...edited]))
  const patch = await runGitBytes(root, ['diff', ...DIFF_OPTIONS, '--patch', '--unified=0', ...edited])
  // Lines of files begin with a sign, so this is always a head.
  const sections = patch.toString(BYTES).split(/^(?=diff --git )/m)
  return new Map(
    files.map(({ path }, i) => {
      const section = sections[i] ?? ''
      const hunks = [...section.matchAll(HUNK)]
      const head = section.slice(0, hunks[0]?.index)
      return [path, /^old mode |^index \S+ 160000$/m.test(head) ? [] : hunks]
    }),
  )
}

/** Everything that changed, in the parts that may go into different commits. The same parts have the same ids each time. */
export async function readSplitChanges(source: SplitSource): Promise<SplitChanges> {
  const { root } = await requireRepository(source.cwd)
  const [list, hunksByPath, entries] = await Promise.all([
    runGit(root, ['diff', ...LIST_FILES, source.base, source.sha, '--']),
    readHunks(root, source),
    readEntries(root, source),
  ])
  // A repository of its own that isn't known here would become a mere reference.
  const isOther = ({ kind, path }: GitDiffFile) => kind === 'added' && entries.get(path)?.startsWith('160000')
  const files = parseDiffFiles(list).filter(file => !isOther(file))
  const chunks = files.flatMap((file): Omit<GitCommitSplitChunk, 'id'>[] => {
    const { additions, deletions, path, previousPath } = file
    const hunks = hunksByPath.get(path) ?? []
    if (!hunks.length) {
      const whole = { oldRange: { start: 1, count: deletions }, newRange: { start: 1, count: additions } }
      return [{ path, previousPath, kind: 'file', additions, deletions, ...whole }]
    }
    return hunks.map(([, oldStart, oldCount, newStart, newCount]) => {
      const [oldRange, newRange] = [range(oldStart, oldCount), range(newStart, newCount)]
      const counts = { additions: newRange.count, deletions: oldRange.count }
      return { path, previousPath, kind: 'hunk', ...counts, oldRange, newRange }
    })
  })
  return { files, chunks: chunks.map((chunk, i) => ({ id: `c${i + 1}`, ...chunk })) }
}

/** The patch of one file, as an agent reads it. */
export async function readSplitPatch({ path, ...source }: SplitSource & { path: string }): Promise<string> {
  const { root } = await requireRepository(source.cwd)
  const { files } = await readSplitChanges(source)
  const file = files.find(known => known.path === path)
  if (!file) throw new GitError(`${path} has not changed.`)
  const paths = [path, ...(file.previousPath ? [file.previousPath] : [])].map(name => `:(literal)${name}`)
  return await runGit(root, ['diff', ...DIFF_OPTIONS, '--patch', source.base, source.sha, '--', ...paths])
}

const splitWhole = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
/** Where a range begins in a list of lines; an empty one stands behind the line that git names. */
const placeOf = ({ start, count }: GitCommitSplitChunk['oldRange']) => (count ? start - 1 : start)

/** The old file with some of its changes. */
export function takeHunks(
  oldText: string,
  newText: string,
  hunks: readonly Pick<GitCommitSplitChunk, 'oldRange' | 'newRange'>[],
): string {
  const [oldLines, newLines] = [splitWhole(oldText), splitWhole(newText)]
  let text = ''
  let at = 0
  for (const { oldRange, newRange } of hunks.toSorted((a, b) => placeOf(a.oldRange) - placeOf(b.oldRange))) {
    const [from, to] = [placeOf(oldRange), placeOf(newRange)]
    text += oldLines.slice(at, from).join('') + newLines.slice(to, to + newRange.count).join('')
    at = from + oldRange.count
  }
  return text + oldLines.slice(at).join('')
}

/** What the new state has at each changed path, as `update-index` takes it; a mode of zeros where nothing is left. */
async function readEntries(root: string, { base, sha }: SplitSource): Promise<Map<string, string>> {
  const options = ['--raw', '--no-abbrev', '-z', ...DIFF_OPTIONS, '--no-renames']
  const items = (await runGit(root, ['diff', ...options, base, sha, '--'])).split('\0')
  const entries = new Map<string, string>()
  for (let i = 0; i + 1 < items.length; i += 2) {
    const [, mode, , id] = items[i]!.split(' ')
    entries.set(items[i + 1]!, `${mode} ${id}`)
  }
  return entries
}
/** Writes a file with some of its changes, and gives its id. */
async function writePart(
  root: string,
  { base, sha }: SplitSource,
  hunks: readonly GitCommitSplitChunk[],
): Promise<string> {
  const { path } = hunks[0]!
  const [oldBytes, newBytes] = await Promise.all(
    [base, sha].map(commit => runGitBytes(root, ['cat-file', 'blob', `${commit}:${path}`])),
  )
  const text = takeHunks(oldBytes!.toString(BYTES), newBytes!.toString(BYTES), hunks)
  return (await runGit(root, ['hash-object', '-w', '--stdin'], { input: Buffer.from(text, BYTES) })).trim()
}
/** Fills an index with the old state and those changes, and gives its tree. */
async function stageChunks(
  root: string,
  source: SplitSource,
  { chunks, entries }: { chunks: readonly GitCommitSplitChunk[]; entries: ReadonlyMap<string, string> },
  taken: ReadonlySet<string>,
  env: Record<string, string>,
): Promise<string> {
  const lines: string[] = []
  for (const path of new Set(chunks.filter(({ id }) => taken.has(id)).map(chunk => chunk.path))) {
    const all = chunks.filter(chunk => chunk.path === path)
    const some = all.filter(({ id }) => taken.has(id))
    const entry = entries.get(path)!
    const { previousPath } = some[0]!
    if (previousPath && entries.has(previousPath)) lines.push(`${entries.get(previousPath)}\t${previousPath}`)
    const part = some.length < all.length && (await writePart(root, source, some))
    lines.push(`${part ? `${entry.split(' ')[0]} ${part}` : entry}\t${path}`)
  }
  await runGit(root, ['read-tree', source.base], { env })
  const input = lines.map(line => `${line}\0`).join('')
  await runGit(root, ['update-index', '-z', '--index-info'], { input, env })
  return (await runGit(root, ['write-tree'], { env })).trim()
}

/** Puts what hooks made of earlier commits into the index; they and the next commit can't both decide about a file. */
async function keepRewritten(
  root: string,
  staged: { before: string; now: string },
  env: Record<string, string>,
): Promise<void> {
  const listChanged = async (from: string, to: string) =>
    (await runGit(root, ['diff', '--name-only', '--no-renames', '-z', from, to])).split('\0').filter(Boolean)
  const rewritten = await listChanged(staged.before, 'HEAD')
  if (!rewritten.length) return
  const own = new Set(await listChanged(staged.before, staged.now))
  const disputed = rewritten.filter(path => own.has(path))
  if (disputed.length)
    throw new GitError(
      `A hook changed ${disputed.join(', ')} in an earlier commit, so the next one no longer fits. Undo the commits and create them without hooks, or discard the plan and commit the rest.`,
    )
  const paths = ['--pathspec-from-file=-', '--pathspec-file-nul']
  const input = rewritten.join('\0')
  await runGit(root, ['--literal-pathspecs', 'reset', '--quiet', 'HEAD', ...paths], { input, env })
}

export interface ApplySplit extends SplitSource {
  /** Those that were created before are at the beginning. */
  commits: { message: string; chunkIds: string[] }[]
  createdShas: string[]
  noVerify: boolean
}
/**
 * Creates the commits one after the other, out of what was captured: whatever changed since stays uncommitted, and no file
 * is touched. Answers with what was created, also when one of them fails.
 */
export async function applySplit({
  commits,
  createdShas,
  noVerify,
  ...source
}: ApplySplit): Promise<{ createdShas: string[]; error: string | null }> {
  const repository = await requireRepository(source.cwd)
  const { root } = repository
  await refuseDuringOperation(repository)
  if ((await requireCommit(root, 'HEAD')) !== (createdShas.at(-1) ?? source.base))
    throw new GitError('HEAD moved since this plan was made. Make a new one.')
  const { chunks } = await readSplitChanges(source)
  const changes = { chunks, entries: await readEntries(root, source) }
  const created = [...createdShas]
  const index = join(tmpdir(), `orvo-index-${randomUUID()}`)
  const env = { GIT_INDEX_FILE: index }
  const stageFirst = (count: number) =>
    stageChunks(
      root,
      source,
      changes,
      new Set(commits.slice(0, count).flatMap(({ chunkIds }) => chunkIds)),
      env,
    )
  const writeTree = async (of = {}) => (await runGit(root, ['write-tree'], { env: of })).trim()
  const stage = (tree: string) => runGit(root, ['read-tree', '--reset', tree])
  try {
    let before = await stageFirst(created.length)
    let staged = await writeTree()
    for (const { message } of commits.slice(created.length)) {
      const now = await stageFirst(created.length + 1)
      await keepRewritten(root, { before, now }, env)
      before = now
      // What is staged is compared with the new commit as soon as there is one, even if we are killed then.
      await stage(await writeTree(env))
      try {
        await runCommit(root, skipHooks(noVerify), message, env)
      } catch (error) {
        await stage(staged)
        throw error
      }
      created.push(await requireCommit(root, 'HEAD'))
      // A hook may have added to it.
      await runGit(root, ['reset', '--quiet'])
      staged = 'HEAD'
    }
    return { createdShas: created, error: null }
  } catch (error) {
    return { createdShas: created, error: (error as Error).message }
  } finally {
    await rm(index, { force: true })
  }
}

/** For when nobody could say any more which of the commits were created: those that stand on the base in their order. */
export async function findCreatedCommits({
  cwd,
  base,
  commits,
}: Pick<ApplySplit, 'cwd' | 'base' | 'commits'>): Promise<string[]> {
  const { root } = await requireRepository(cwd)
  const list = await runGit(root, [
    'log',
    '--no-show-signature',
    '--reverse',
    '--format=%H %s',
    `${base}..HEAD`,
  ])
  const found = list.split('\n').filter(Boolean)
  // Hooks may add to a subject.
  const isOther = (line: string, i: number) => {
    const subject = commits[i]?.message.trim().split(/\s*\n/)[0]
    return subject === undefined || !line.includes(subject)
  }
  const end = found.findIndex(isOther)
  return found.slice(0, end < 0 ? undefined : end).map(line => line.split(' ')[0]!)
}

/** Takes the created commits back; what they held is uncommitted again. */
export async function undoSplit(split: { cwd: string; base: string; createdShas: string[] }): Promise<null> {
  const repository = await requireRepository(split.cwd)
  const { root } = repository
  // The reset would end a merge and mix its changes with the person's own.
  await refuseDuringOperation(repository)
  if ((await requireCommit(root, 'HEAD')) !== split.createdShas.at(-1))
    throw new GitError('Something was committed since. Take that back first.')
  await runGit(root, ['reset', '--quiet', split.base])
  return null
}

export async function checkSplit({ base, cwd, sha }: SplitSource): Promise<{
  headMoved: boolean
  worktreeChanged: boolean
}> {
  const { root } = await requireRepository(cwd)
  const now = await captureState(root)
  const treeOf = async (commit: string) => (await runGit(root, ['rev-parse', `${commit}^{tree}`])).trim()
  return {
    headMoved: (await findCommit(root, 'HEAD')) !== base,
    worktreeChanged: (await treeOf(now)) !== (await treeOf(sha)),
  }
}
