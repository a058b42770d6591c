import { createSupersedingReader, type ReadOutcome, type ReadRequest } from '../app/superseding-reader.ts'

const revisions = new Map<string, number>()
const revisionOf = (cwd: string) => revisions.get(cwd) ?? 0

/** Call after changing files in the folder. Reads of it that are running become outdated. */
export function markGitWorktreeChanged(cwd: string): void {
  revisions.set(cwd, revisionOf(cwd) + 1)
}

export interface CwdRevisionReader {
  run: <T>(key: unknown, cwd: string, request: ReadRequest<T>) => Promise<ReadOutcome<T>>
}

/** Runs reads like `createSupersedingReader`. If the folder changes during a read, the read is repeated instead of published. */
export function createCwdRevisionReader(): CwdRevisionReader {
  const reader = createSupersedingReader()
  /** The folder's revision at the latest read of each key. */
  const seen = new Map<string, { revision: number; isRepeated?: boolean }>()
  return {
    async run<T>(key: unknown, cwd: string, request: ReadRequest<T>): Promise<ReadOutcome<T>> {
      const id = JSON.stringify(key)
      for (;;) {
        const revision = revisionOf(cwd)
        const isCurrent = () => revisionOf(cwd) === revision
        let record = seen.get(id)
        if (record && record.revision !== revision) {
          reader.invalidate(key)
          record = undefined
        }
        const own: { revision: number; isRepeated?: boolean } = record ?? { revision }
        seen.set(id, own)
        try {
          const publish = (value: T) => isCurrent() && request.publish?.(value)
          const outcome = await reader.run<T>(key, { ...request, publish })
          if (isCurrent()) return outcome
          // The folder has changed during the read. If there is a newer call with the same key, that one counts. Otherwise, the
          // read is repeated once.
          own.isRepeated ||= seen.get(id) === own
          if (!own.isRepeated) return { status: 'superseded' }
        } finally {
          if (seen.get(id) === own) seen.delete(id)
        }
      }
    },
  }
}
