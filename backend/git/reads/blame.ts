import { isUtf8 } from 'node:buffer'
import type { GitBlame, GitBlameCommit } from '@shared/contract/git.ts'
import { requireCommit, requireRepository } from '../repository.ts'
import { runGit, runGitBytes } from '../run-git.ts'
import { isBinary } from '../worktrees/worktree-changes.ts'
import { decodeVersion, findEncoding, type TextPlace } from './encodings.ts'
import { readWorktreeFile } from './file-texts.ts'

const MAX_LINES = 20_000

const toIsoTime = (seconds: string) => new Date(Number(seconds) * 1000).toISOString()

/** Parses the output of `git blame --porcelain`. Git describes each commit only at the first of its lines. */
function parseBlame(output: string): Pick<GitBlame, 'lines' | 'hunks' | 'commits'> {
  const lines: GitBlame['lines'] = []
  const hunks: GitBlame['hunks'] = []
  const commits: Record<string, GitBlameCommit> = {}
  let commit: GitBlameCommit | undefined
  let sha = ''
  let lineNumber = 0
  for (const line of output.split('\n')) {
    if (line.startsWith('\t')) {
      if (sha !== lines.at(-1)?.sha) hunks.push({ startLine: lineNumber })
      lines.push({ lineNumber, sha, text: line.slice(1) })
      continue
    }
    const head = /^([0-9a-f]{40,64}) \d+ (\d+)/.exec(line)
    if (head) {
      sha = head[1]!
      lineNumber = Number(head[2])
      // For uncommitted lines, git writes a commit id of zeros.
      commit = /^0+$/.test(sha)
        ? undefined
        : (commits[sha] ??= {
            sha,
            shortSha: sha.slice(0, 7),
            summary: '',
            author: '',
            authorTime: '',
            committerTime: '',
          })
      continue
    }
    if (!commit) continue
    const [name = ''] = line.split(' ', 1)
    const value = line.slice(name.length + 1)
    if (name === 'author') commit.author = value
    if (name === 'author-time') commit.authorTime = toIsoTime(value)
    if (name === 'committer-time') commit.committerTime = toIsoTime(value)
    if (name === 'summary') commit.summary = value
    if (name !== 'previous') continue
    commit.previousSha = value.split(' ', 1)[0]!
    commit.previousPath = unquote(value.slice(commit.previousSha.length + 1))
  }
  return { lines, hunks, commits }
}

/** Git quotes names with special characters like strings in C. */
export function unquote(name: string): string {
  if (!name.startsWith('"')) return name
  const bytes = name
    .slice(1, -1)
    .replace(/[^\x20-\x7e]+/g, text =>
      [...Buffer.from(text)].map(byte => `\\${byte.toString(8).padStart(3, '0')}`).join(''),
    )
    .match(/\\[0-7]{3}|\\.|[^\\]/g)
  const letters: Record<string, string> = { n: '\n', t: '\t', r: '\r', a: '\x07', b: '\b', f: '\f', v: '\v' }
  return Buffer.from(
    (bytes ?? []).map(part => {
      if (/^\\[0-7]{3}$/.test(part)) return parseInt(part.slice(1), 8)
      return (part.length > 1 ? (letters[part[1]!] ?? part[1]!) : part).charCodeAt(0)
    }),
  ).toString()
}

export interface ReadBlame {
  cwd: string
  path: string
  rev: string | null
  ignoreWhitespace: boolean
}
export async function readBlame({ cwd, path, rev, ignoreWhitespace }: ReadBlame): Promise<GitBlame> {
  const { root } = await requireRepository(cwd)
  let commit = rev && (await requireCommit(root, rev))
  const blame = () => {
    const options = ['--porcelain', `-L1,${MAX_LINES}`, ...(ignoreWhitespace ? ['-w'] : [])]
    return runGitBytes(root, ['blame', ...options, ...(commit ? [commit] : []), '--', path], {
      timeoutMs: 120_000,
    })
  }
  const output = await blame()
    .catch((error: Error) => {
      const isUnknown = /no such (path|ref)/.test(error.message)
      if (isUnknown && !commit) return null
      if (!isUnknown && !/cannot l?stat/i.test(error.message)) throw error
      // The file doesn't exist in this commit, because it was deleted. Blames the last commit that had it.
      commit = commit ? `${commit}^` : 'HEAD'
      return blame()
    })
    .catch((error: Error) => {
      // An empty file is no error, but `-L1` (start at line 1) fails for it.
      if (/has only 0 lines/.test(error.message)) return Buffer.alloc(0)
      throw error
    })
  if (!output) return await blameNewFile(cwd, path)
  const parsed = await decodeBlame(output, { cwd: root, path })
  const isCut = parsed.lines.length === MAX_LINES
  const totalLines = isCut ? await countLines(root, path, commit) : parsed.lines.length
  return { path, ...parsed, truncated: totalLines > parsed.lines.length, totalLines }
}

/** Decodes the lines in the file's own encoding. The names of authors are in UTF-8 in any case. */
async function decodeBlame(output: Buffer, place: TextPlace): Promise<ReturnType<typeof parseBlame>> {
  if (isBinary(output)) return parseBlame('')
  const parsed = parseBlame(output.toString())
  if (isUtf8(output)) return parsed
  // In Latin-1, each character stands for one byte.
  const { lines } = parseBlame(output.toString('latin1'))
  const bytes = Buffer.from(lines.map(({ text }) => text).join('\n'), 'latin1')
  const texts = decodeVersion(await findEncoding([bytes], place), bytes).split('\n')
  return { ...parsed, lines: parsed.lines.map((line, index) => ({ ...line, text: texts[index] ?? '' })) }
}

/** Git can't blame an untracked file, so all of its lines are shown as uncommitted. */
async function blameNewFile(cwd: string, path: string): Promise<GitBlame> {
  const { newText } = await readWorktreeFile({ cwd, path, staged: false })
  const texts = newText ? newText.replace(/\n$/, '').split('\n') : []
  const sha = '0'.repeat(40)
  const lines = texts.slice(0, MAX_LINES).map((text, i) => ({ lineNumber: i + 1, sha, text }))
  return {
    path,
    lines,
    hunks: lines.length ? [{ startLine: 1 }] : [],
    commits: {},
    truncated: texts.length > MAX_LINES,
    totalLines: texts.length,
  }
}

async function countLines(root: string, path: string, commit: string | null): Promise<number> {
  const empty = (await runGit(root, ['hash-object', '-t', 'tree', '--stdin'])).trim()
  const sides = [empty, ...(commit ? [commit] : [])]
  const output = await runGit(root, ['--literal-pathspecs', 'diff', '--numstat', ...sides, '--', path])
  return Number(/^\d+/.exec(output)?.[0] ?? MAX_LINES)
}
