import { relative, sep } from 'node:path'
import { runGitBytes } from '../../git/run-git.ts'
import type { Database } from '../../storage/database.ts'
import { digestOf, MAX_KEPT, NO_FILE, readFileState } from './file-state.ts'

/** Returns the digest of a file as the current commit has it. Without a commit, that of a missing file. */
export async function digestCommitted(cwd: string, path: string): Promise<string> {
  const name = relative(cwd, path).replaceAll(sep, '/')
  const args = ['cat-file', '--filters', `HEAD:./${name}`]
  return await runGitBytes(cwd, args, { maxOutput: MAX_KEPT }).then(digestOf, () => NO_FILE)
}

/**
 * Lists those of the given files whose uncommitted changes weren't all made by the agents of these threads. The agents' edits must
 * lead from the committed content to the present one without a gap. A file for which that can't be told is listed, too.
 */
export async function findSharedFiles(
  { sql }: Database,
  cwd: string,
  threadIds: readonly string[],
  paths: readonly string[],
): Promise<string[]> {
  const shared: string[] = []
  for (const path of paths) {
    const reached = new Set([await digestCommitted(cwd, path)])
    const edits = sql
      .prepare(
        `SELECT state ->> '$.was' AS was, after, state ->> '$.mixed' AS mixed FROM ai_file
         WHERE path = ? AND thread IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
      )
      .all(path, JSON.stringify(threadIds)) as { was: string | null; after: string | null; mixed: number }[]
    for (const { after, mixed, was } of edits)
      if (was !== null && after !== null && !mixed && reached.has(was)) reached.add(after)
    if (!reached.has(readFileState(path)?.digest ?? '')) shared.push(path)
  }
  return shared
}
