import { createSupersedingReader, type ReadOutcome, type ReadRequest } from '../app/superseding-reader.ts'

/** Counts the changes of each folder since the page was opened. */
const revisions = new Map<string, number>()
const revisionOf = (cwd: string) => revisions.get(cwd) ?? 0

/** What was read there before counts as old. */
export function markGitWorktreeChanged(cwd: string): void {
  revisions.set(cwd, revisionOf(cwd) + 1)
}

export interface CwdRevisionReader {
  run: <T>(key: unknown, cwd: string, request: ReadRequest<T>) => Promise<ReadOutcome<T>>
}

/** Reads as `createSupersedingReader` does; what was read before a change in its folder is read again, never published. */
export function createCwdRevisionReader(): CwdRevisionReader {
  const reader = createSupersedingReader()
  /** The revision that the latest caller of a key saw. */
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
          // Whoever asked again meanwhile gets the answer. Nobody may have, and then all who wait still want it.
          own.isRepeated ||= seen.get(id) === own
          if (!own.isRepeated) return { status: 'superseded' }
        } finally {
          if (seen.get(id) === own) seen.delete(id)
        }
      }
    },
  }
}
