import { statSync, writeFileSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FileDiff, PendingPermission } from '@shared/ai/session-records.ts'
import type { ToolFiles } from '../agents/agent-files.ts'
import { resolveInside } from '../agents/resolve-inside.ts'
import { findBranch, findHead } from '../git/branch-of-folder.ts'
import { isSwitchedSince, nameNow } from '../git/own-switches.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import { joinChanges } from './join-changes.ts'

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
      return (
        size !== Buffer.byteLength(oldText ?? '') || readPlainFileSync(file, size)?.toString() !== oldText
      )
    } catch {
      return !!oldText
    }
  })
  return overtaken?.path ?? null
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
function joinWith(now: string | null, { read, written }: Edit): string | null {
  return now === null ? null : joinChanges(read, now, written)
}

/** A call that was allowed and is at work. */
interface Work {
  by: WaitingEdits
  toolId: string
  edits: readonly Edit[]
  ended: Promise<void>
  end: () => void
}
/** Of all threads: who may write into the same file begins after them. */
const atWork = new Set<Work>()
/** Some agents never tell that a call has ended. */
const MAX_WORK_MS = 5000

/** Edits for which an agent waits: what others write into the same file until they are allowed isn't undone by them. */
export class WaitingEdits {
  private readonly calls = new Map<string, { edits: Edit[]; branch?: string; at: number }>()

  constructor(private readonly folder: () => string) {}

  note({ diffs, ended, paths, toolId, waits }: ToolFiles): void {
    if (ended) {
      const done = [...this.calls.values()].flatMap(({ edits }) => edits)
      const own = this.calls.get(toolId)?.edits ?? []
      for (const edit of new Set([...done.filter(({ path }) => paths.includes(path)), ...own]))
        this.putBack(edit)
      this.calls.delete(toolId)
      this.endWork(toolId)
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
      // A repository that is begun meanwhile leaves the files as they are.
      const branch = findHead(this.folder()).text ? findBranch(this.folder()) : undefined
      this.calls.set(toolId, { edits, branch, at: Date.now() })
    }
  }
  /** Why an edit would do something else by now than the person was asked for, in words for them. */
  findNews(asked: PendingPermission): string | null {
    const { at = 0, branch: before } = this.calls.get(asked.toolCallId ?? '') ?? {}
    const branch = findBranch(this.folder())
    const isElsewhere =
      !!asked.detail?.diffs.length &&
      before !== undefined &&
      branch !== nameNow(this.folder(), before, at) &&
      !isSwitchedSince(this.folder(), at)
    const file = this.findOvertaken(asked)
    const news = [
      isElsewhere && `The branch was changed from ${before || 'none'} to ${branch || 'none'} since.`,
      file && `${basename(file)} was changed since. Allowing this may undo that.`,
    ]
    return news.filter(Boolean).join(' ') || null
  }
  /** A file that holds changes which the edit would undo, or is about to. */
  private findOvertaken({ detail, toolCallId = '', ...asked }: PendingPermission): string | null {
    const edits = this.calls.get(toolCallId)?.edits ?? []
    const coming = this.othersAtWork(edits).flatMap(work => work.edits)
    const lost = edits.find(edit =>
      coming.some(
        ({ joined, path, written }) => path === edit.path && joinWith(joined ?? written, edit) === null,
      ),
    )
    if (lost) return lost.path
    const joinable = edits.filter(edit => joinWith(readText(edit.path), edit) !== null)
    const isKept = ({ path }: FileDiff) => joinable.some(edit => edit.path === resolve(this.folder(), path))
    const others = detail && { ...detail, diffs: detail.diffs.filter(diff => !isKept(diff)) }
    return findOvertakenFile({ ...asked, detail: others }, this.folder())
  }
  /** Settles when the call may begin, as no other agent is writing into its files. */
  async allow(toolId: string): Promise<void> {
    const edits = this.calls.get(toolId)?.edits ?? []
    if (!edits.length) return
    const others = this.othersAtWork(edits).map(({ ended }) => ended)
    let end = () => {}
    const ended = new Promise<void>(done => (end = done))
    atWork.add({ by: this, toolId, edits, ended, end })
    if (others.length) await Promise.race([Promise.all(others), sleep(MAX_WORK_MS)])
    for (const edit of edits) edit.joined = joinWith(readText(edit.path), edit) ?? undefined
  }
  /** Of one call, or of all when their turn is over. */
  endWork(toolId?: string): void {
    for (const work of atWork) {
      if (work.by !== this || (toolId !== undefined && work.toolId !== toolId)) continue
      atWork.delete(work)
      work.end()
    }
  }
  /** An agent sees to its own calls itself, and may begin none before it may begin all. */
  private othersAtWork(edits: readonly Edit[]): Work[] {
    const isSame = (one: Edit) => edits.some(({ path }) => path === one.path)
    return [...atWork].filter(work => work.by !== this && work.edits.some(isSame))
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
