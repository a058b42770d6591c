import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { PendingPermission } from '@shared/ai/session-records.ts'

/** A file that was changed or taken away after an agent had asked to edit it: some write all of it anew, as they had read it. */
export function findOvertakenFile(
  { createdAtMs = Infinity, detail }: Pick<PendingPermission, 'createdAtMs' | 'detail'>,
  cwd: string,
): string | null {
  const overtaken = detail?.diffs.find(({ oldText, path }) => {
    try {
      return statSync(resolve(cwd, path)).mtimeMs > createdAtMs
    } catch {
      return !!oldText
    }
  })
  return overtaken?.path ?? null
}
