import type { Database } from '../../storage/database.ts'
import { findCheckedOutCommit, readCommittedFile } from './committed-files.ts'
import { isAsBefore, NO_FILE } from './file-state.ts'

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
  const checkout = await findCheckedOutCommit(cwd)
  const shared: string[] = []
  for (const path of paths) {
    const reached = new Set([checkout ? (await readCommittedFile(checkout, path)).digest : NO_FILE])
    const edits = sql
      .prepare(
        `SELECT state ->> '$.was' AS was, after FROM ai_file
         WHERE path = ? AND thread IN (SELECT value FROM json_each(?)) AND after IS NOT NULL
           AND state ->> '$.mixed' IS NOT 1 AND state ->> '$.unclear' IS NOT 1 ORDER BY rowid`,
      )
      .all(path, JSON.stringify(threadIds)) as { was: string | null; after: string }[]
    for (const { after, was } of edits) if (was !== null && reached.has(was)) reached.add(after)
    if (![...reached].some(digest => isAsBefore(path, digest))) shared.push(path)
  }
  return shared
}
