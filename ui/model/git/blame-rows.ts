import type { GitBlame } from '@shared/contract/git.ts'

export interface GitBlameRow {
  key: string
  line: GitBlame['lines'][number]
  /** First line of a run of lines that come from the same commit. */
  hunkStart: boolean
  tintIndex: number
}

/** The tint of a commit's lines. It depends only on the commit, which therefore has the same colour in every file. */
function blameTintIndex(sha: string): number {
  let value = 0
  for (let i = 0; i < sha.length; i++) value = (value * 31 + sha.charCodeAt(i)) % 2_147_483_647
  return value % 8
}
export function buildBlameRows({ lines, hunks }: GitBlame): GitBlameRow[] {
  const starts = new Set(hunks.map(({ startLine }) => startLine))
  const tints = new Map<string, number>()
  return lines.map(line => {
    const tintIndex = tints.get(line.sha) ?? blameTintIndex(line.sha)
    tints.set(line.sha, tintIndex)
    return { key: `${line.lineNumber}:${line.sha}`, line, hunkStart: starts.has(line.lineNumber), tintIndex }
  })
}
