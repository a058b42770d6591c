import { readFileSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import type { PendingPermission } from '@shared/ai/session-records.ts'

/**
 * A file that was changed or taken away after an agent had asked to edit it: some write all of it anew, as they had read it.
 * One that is as they had read it was only written again, as by a branch that was left and taken up again.
 */
export function findOvertakenFile(
  { createdAtMs = Infinity, detail }: Pick<PendingPermission, 'createdAtMs' | 'detail'>,
  cwd: string,
): string | null {
  const overtaken = detail?.diffs.find(({ oldText, path }) => {
    try {
      const file = resolve(cwd, path)
      const { mtimeMs, size } = statSync(file)
      if (mtimeMs <= createdAtMs) return false
      return size !== Buffer.byteLength(oldText ?? '') || readFileSync(file, 'utf8') !== oldText
    } catch {
      return !!oldText
    }
  })
  return overtaken?.path ?? null
}
