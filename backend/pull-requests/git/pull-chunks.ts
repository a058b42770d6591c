import { createHash } from 'node:crypto'
import type { GitDiffFile } from '@shared/contract/git.ts'
import type { SemanticChunk } from '@shared/pull-requests/semantic-grouping.ts'
import {
  DIFF_OPTIONS,
  LIST_FILES,
  parseDiffFiles,
  splitHunks,
  splitPatch,
} from '../../git/reads/diff-files.ts'
import { requireRepository } from '../../git/repository.ts'
import { runGit } from '../../git/run-git.ts'

interface Range {
  cwd: string
  baseSha: string
  headSha: string
}
export interface PullChunks {
  files: GitDiffFile[]
  chunks: SemanticChunk[]
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/
const rangeOf = (start = '0', count = '1') => ({ start: Number(start), count: Number(count) })

/**
 * Splits the changes of a pull request into chunks, which an agent can group by subject. A chunk's id is a hash of its text, so
 * that it stays the same after a push.
 */
export async function readPullChunks({ cwd, baseSha, headSha }: Range): Promise<PullChunks> {
  const { root } = await requireRepository(cwd)
  const [list, patch] = await Promise.all([
    runGit(root, ['diff', ...LIST_FILES, baseSha, headSha, '--']),
    runGit(root, ['diff', ...DIFF_OPTIONS, '--unified=0', baseSha, headSha, '--']),
  ])
  const files = parseDiffFiles(list)
  const sections = splitPatch(patch)
  const seen = new Map<string, number>()
  const nameOf = (path: string, text: string) => {
    const name = createHash('sha1').update(`${path}\0${text}`).digest('hex').slice(0, 12)
    const count = (seen.get(name) ?? 0) + 1
    seen.set(name, count)
    return count > 1 ? `${name}-${count}` : name
  }
  const chunks = files.flatMap((file, i): SemanticChunk[] => {
    const { path, previousPath, kind, additions, deletions } = file
    const [head = '', ...hunks] = splitHunks(sections[i] ?? '')
    if (!hunks.length || kind !== 'modified')
      return [{ id: nameOf(path, head), path, previousPath, kind: 'file', additions, deletions }]
    return hunks.map(hunk => {
      const [, oldStart, oldCount, newStart, newCount] = HUNK.exec(hunk) ?? []
      const [oldRange, newRange] = [rangeOf(oldStart, oldCount), rangeOf(newStart, newCount)]
      const id = nameOf(path, hunk.slice(hunk.indexOf('\n')))
      const counts = { additions: newRange.count, deletions: oldRange.count }
      return { id, path, previousPath, kind: 'hunk', ...counts, oldRange, newRange }
    })
  })
  return { files, chunks }
}

export async function readPullFilePatch({
  cwd,
  baseSha,
  headSha,
  path,
}: Range & { path: string }): Promise<string> {
  const { root } = await requireRepository(cwd)
  const { files } = await readPullChunks({ cwd, baseSha, headSha })
  const file = files.find(known => known.path === path)
  if (!file) throw new Error(`${path} isn't changed by this pull request.`)
  const paths = [path, ...(file.previousPath ? [file.previousPath] : [])].map(name => `:(top,literal)${name}`)
  return await runGit(root, ['diff', ...DIFF_OPTIONS, baseSha, headSha, '--', ...paths])
}
