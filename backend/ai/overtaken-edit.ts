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
 * Finds a file that was changed or deleted after an agent asked to edit it. Some agents write the whole file as they had read it,
 * which would undo the change. A file with the old content doesn't count: switching branches back and forth rewrites it.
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
/** Null for binary and missing files. */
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
  /** The file's content when the agent read it. */
  read: string
  /** The content with only this edit applied. */
  written: string
  /** The whole new content, from an agent that writes the file anew from an older reading. */
  whole: string | null
  /** The content with this edit and the changes made meanwhile. */
  joined?: string
}
function toEdit(path: string, diffs: readonly FileDiff[]): Edit | null {
  const now = readText(path)
  if (now === null || diffs.some(({ oldText }) => !oldText)) return null
  const [{ newText, oldText }, ...others] = diffs as [FileDiff]
  // If `oldText` isn't in the file, the file had changed before the agent asked: `oldText` is the whole file as the agent read
  // it.
  const read = now.includes(oldText!) ? now : oldText!
  const written = diffs.reduce((text, diff) => text.replace(diff.oldText!, () => diff.newText), read)
  return { path, read, written, whole: others.length ? null : newText }
}
function joinWith(now: string | null, { read, written }: Edit): string | null {
  return now === null ? null : joinChanges(read, now, written)
}

interface Work {
  by: WaitingEdits
  toolId: string
  edits: readonly Edit[]
  ended: Promise<void>
  end: () => void
}
/** Running edits of all threads. An edit to the same file waits for them. */
const atWork = new Set<Work>()
/** Longest wait for another edit: some agents never report that a call has ended. */
const MAX_WORK_MS = 5000

/**
 * Edits that wait for the person's permission. Changes made to the same files meanwhile are merged, so that the edit doesn't undo
 * them.
 */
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
      // Without a repository there is no branch to compare: `git init` would look like a branch change.
      const branch = findHead(this.folder()).text ? findBranch(this.folder()) : undefined
      this.calls.set(toolId, { edits, branch, at: Date.now() })
    }
  }
  /** Explains to the person why the edit would do something else now than when the agent asked. */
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
  /** A file with changes that the edit would undo, including those that other running edits are about to make. */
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
  /** Resolves once no other agent is writing to the call's files. */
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
  /** Ends one call, or all calls of this thread when its turn is over. */
  endWork(toolId?: string): void {
    for (const work of atWork) {
      if (work.by !== this || (toolId !== undefined && work.toolId !== toolId)) continue
      atWork.delete(work)
      work.end()
    }
  }
  /** The agent's own calls don't count: it may start none until all are allowed, so waiting for them would deadlock. */
  private othersAtWork(edits: readonly Edit[]): Work[] {
    const isSame = (one: Edit) => edits.some(({ path }) => path === one.path)
    return [...atWork].filter(work => work.by !== this && work.edits.some(isSame))
  }
  /** Restores the merged changes if the agent overwrote them. An agent that read the current file has kept them. */
  private putBack(edit: Edit): void {
    const { joined, path, whole, written } = edit
    delete edit.joined
    if (joined === undefined) return
    const now = readText(path)
    if (now !== joined && (now === written || now === whole)) writeFileSync(path, joined)
  }
}
