import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import type { FileDiff, PendingPermission } from '@shared/ai/session-records.ts'
import type { ToolFiles } from '../agents/agent-files.ts'
import { resolveInside } from '../agents/resolve-inside.ts'
import { readPlainFileSync } from '../read-plain-file.ts'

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

const splitLines = (text: string) => text.split(/(?<=\n)/)
/** The lines between the first and the last one in which a text differs from what it was. */
function findChange(before: readonly string[], text: string) {
  const after = splitLines(text)
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let same = 0
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++
  return { start, end: before.length - same, lines: after.slice(start, after.length - same) }
}
/** Two changes of one text; null where they are to the same lines. What both add at one place stands there one after the other. */
export function joinChanges(before: string, one: string, other: string): string | null {
  if (one === other) return one
  const lines = splitLines(before)
  const changes = [one, other].map(text => findChange(lines, text))
  const [first, next] = changes.toSorted((a, b) => a.start - b.start || a.end - b.end)
  if (!first || !next || first.end > next.start) return null
  return [
    ...lines.slice(0, first.start),
    ...first.lines,
    ...lines.slice(first.end, next.start),
    ...next.lines,
    ...lines.slice(next.end),
  ].join('')
}

const MAX_BYTES = 2_000_000
/** Null for what is no text, or isn't there. */
function readText(path: string): string | null {
  try {
    const text = readPlainFileSync(path, MAX_BYTES)?.toString()
    return text === undefined || text.includes('\uFFFD') ? null : text
  } catch {
    return null
  }
}

interface Edit {
  path: string
  /** What the file held as the agent read it. */
  read: string
  /** What it would hold with the edit alone. */
  written: string
  /** All that an agent would leave of it that had read it even earlier. */
  whole: string | null
  /** With what somebody else has changed meanwhile. */
  joined?: string
}
function toEdit(path: string, diffs: readonly FileDiff[]): Edit | null {
  const now = readText(path)
  if (now === null || diffs.some(({ oldText }) => !oldText)) return null
  const [{ newText, oldText }, ...others] = diffs as [FileDiff]
  // It was changed already when the agent asked. Who names only a part doesn't write the rest.
  const read = now.includes(oldText!) ? now : oldText!
  const written = diffs.reduce((text, diff) => text.replace(diff.oldText!, () => diff.newText), read)
  return { path, read, written, whole: others.length ? null : newText }
}

/** Edits for which an agent waits: what others write into the same file until they are allowed isn't undone by them. */
export class WaitingEdits {
  private readonly calls = new Map<string, Edit[]>()

  constructor(private readonly folder: () => string) {}

  note({ diffs, ended, paths, toolId, waits }: ToolFiles): void {
    if (ended) {
      const done = [...this.calls.values()].flat().filter(({ path }) => paths.includes(path))
      for (const edit of new Set([...done, ...(this.calls.get(toolId) ?? [])])) this.putBack(edit)
      this.calls.delete(toolId)
    } else if (waits) {
      const edits = [...new Set(diffs.map(({ path }) => path))].flatMap(path => {
        const full = resolveInside(this.folder(), path)
        const edit =
          full &&
          toEdit(
            full,
            diffs.filter(diff => diff.path === path),
          )
        return edit || []
      })
      this.calls.set(toolId, edits)
    }
  }
  /** A file that holds changes which the edit would undo. */
  findOvertaken({ detail, toolCallId = '', ...asked }: PendingPermission): string | null {
    const joinable = (this.calls.get(toolCallId) ?? []).filter(edit => this.join(edit) !== null)
    const isKept = ({ path }: FileDiff) => joinable.some(edit => edit.path === resolve(this.folder(), path))
    const others = detail && { ...detail, diffs: detail.diffs.filter(diff => !isKept(diff)) }
    return findOvertakenFile({ ...asked, detail: others }, this.folder())
  }
  allow(toolId: string): void {
    for (const edit of this.calls.get(toolId) ?? []) edit.joined = this.join(edit) ?? undefined
  }
  private join({ path, read, written }: Edit): string | null {
    const now = readText(path)
    return now === null ? null : joinChanges(read, now, written)
  }
  /** Who works with the file as it is now has changed only their own lines. */
  private putBack(edit: Edit): void {
    const { joined, path, whole, written } = edit
    delete edit.joined
    if (joined === undefined) return
    const now = readText(path)
    if (now !== joined && (now === written || now === whole)) writeFileSync(path, joined)
  }
}
