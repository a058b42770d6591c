import { statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { FileDiff, PendingPermission } from '@shared/ai/session-records.ts'
import { toRealPath } from '@system/places.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { findBranch, findHead } from '../../git/branch-of-folder.ts'
import { isSwitchedSince, nameNow } from '../../git/own-switches.ts'
import { readPlainFileSync } from '../../read-plain-file.ts'
import { writeWholeFile } from '../../write-whole-file.ts'
import { mergeTexts, undoesChanges } from './merge-texts.ts'
import { EDITS, READS } from './turn-record.ts'

/**
 * Finds a file that was changed or deleted after an agent asked for permission to edit it. Some agents write the whole file as
 * they had read it, and so undo that change. A file that was written again with the same content doesn't count, because switching
 * branches back and forth does that.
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
/** Reads a text file. Null if it is binary or doesn't exist. */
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
  /** Content of the file when the agent read it. */
  read: string
  /** Content of the file if only this edit is applied. */
  written: string
  /** The whole new content, if the agent replaces the file as a whole. It may be based on an older version. */
  whole: string | null
  /** Content with this edit and with all changes made since. */
  joined?: string
}
function toEdit(path: string, diffs: readonly FileDiff[]): Edit | null {
  const now = readText(path)
  if (now === null || diffs.some(({ oldText }) => !oldText)) return null
  const [{ newText, oldText }, ...others] = diffs as [FileDiff]
  // If the file doesn't contain `oldText`, it had changed before the agent asked. `oldText` is then the whole file as the agent
  // read it.
  const read = now.includes(oldText!) ? now : oldText!
  const written = diffs.reduce((text, diff) => text.replace(diff.oldText!, () => diff.newText), read)
  return { path, read, written, whole: others.length ? null : newText }
}
function joinWith(now: string | null, { read, written }: Edit): string | undefined {
  return now === null ? undefined : mergeTexts(read, now, written)
}

interface Work {
  by: WaitingEdits
  toolId: string
  edits: readonly Edit[]
  ended: Promise<void>
  end: () => void
}
/** Edits that are being written, by the agents of all threads. Another edit of the same file waits until they are done. */
const atWork = new Set<Work>()
/** Longest wait for another agent's edit, because some agents never report that a call has ended. */
const MAX_WORK_MS = 5000
/** Number of files per thread whose texts are remembered as the agent has seen them. */
const MAX_SEEN = 100

interface WaitingCall {
  edits: Edit[]
  branch?: string
  at: number
  /** A file that the agent would replace without changes that it hadn't seen when it asked. */
  blind?: string
}

/**
 * Edits that wait for the person's permission. Changes that are made to the same files meanwhile are merged into the edited text,
 * so that allowing the edit doesn't undo them. Changes that the agent hadn't seen before it asked can't be merged safely: the person
 * is told of them.
 */
export class WaitingEdits {
  private readonly calls = new Map<string, WaitingCall>()
  /** Reports about tool calls that haven't ended. Copilot reports diffs before it asks for permission, and not again. */
  private readonly reported = new Map<string, Pick<ToolFiles, 'kind' | 'diffs'>>()
  /** Texts of files when the agent has read or written them last. The latest one is the last. */
  private readonly seen = new Map<string, string>()

  constructor(private readonly folder: () => string) {}

  note({ diffs, ended, failed, kind, paths, toolId, waits }: ToolFiles): void {
    // OpenCode writes a file through Orvo and then again by itself. Only the end of its tool call tells that both are done.
    if (toolId.startsWith(WRITE_PREFIX)) return
    // Later events of a call leave out what earlier ones contained.
    const before = this.reported.get(toolId)
    const call = { kind: kind ?? before?.kind ?? null, diffs: diffs.length ? diffs : (before?.diffs ?? []) }
    // Some agents name a file that they read only before they do.
    if (call.kind === 'read') for (const path of paths) this.noteSeen(path)
    if (ended) {
      // A command may have changed or shown any file, so what the agent knows now is uncertain.
      if (![...EDITS, ...READS].includes(call.kind ?? '')) this.seen.clear()
      if (!failed) for (const { path } of call.diffs) this.noteSeen(path)
      const done = [...this.calls.values()].flatMap(({ edits }) => edits)
      const own = this.calls.get(toolId)?.edits ?? []
      for (const edit of new Set([...done.filter(({ path }) => paths.includes(path)), ...own]))
        this.putBack(edit)
      this.calls.delete(toolId)
      this.reported.delete(toolId)
      this.endWork(toolId)
      return
    }
    const known = call.diffs
    this.reported.set(toolId, call)
    if (waits) {
      const edits = [...new Set(known.map(({ path }) => path))].flatMap(path => {
        const full = resolveInside(this.folder(), path)
        const edit =
          full &&
          toEdit(
            full,
            known.filter(diff => diff.path === path),
          )
        return edit || []
      })
      // Without a repository there is no branch to compare: `git init` would look like a branch change.
      const branch = findHead(this.folder()).text ? findBranch(this.folder()) : undefined
      const blind = known.find(diff => this.isBlind(diff))?.path
      this.calls.set(toolId, { edits, branch, at: Date.now(), blind })
    }
  }
  /** Returns the path by which a file is remembered, whatever link or spelling the agent has used. */
  private find(path: string): string | null {
    const full = resolveInside(this.folder(), path)
    return full && toRealPath(full)
  }
  private noteSeen(path: string): void {
    const full = this.find(path)
    const text = full && readText(full)
    if (!full || text === null) return
    this.seen.delete(full)
    this.seen.set(full, text)
    if (this.seen.size > MAX_SEEN) this.seen.delete(this.seen.keys().next().value!)
  }
  /**
   * Tells if an agent replaces a whole file without changes that were made since it has seen that file. Gemini and OpenCode don't
   * notice this themselves.
   */
  private isBlind({ newText, oldText, path }: FileDiff): boolean {
    const full = this.find(path)
    const [seen, now] = full ? [this.seen.get(full), readText(full)] : []
    const isWhole = !oldText || oldText === now
    return isWhole && seen !== undefined && !!now && undoesChanges(seen, now, newText)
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
      file && `${basename(file)} was changed after the agent read it. Allowing this may undo that.`,
    ]
    return news.filter(Boolean).join(' ') || null
  }
  /** Finds a file with changes that the edit would undo. Includes changes that other agents are about to write. */
  private findOvertaken({ detail, toolCallId = '', ...asked }: PendingPermission): string | null {
    const { blind, edits = [] } = this.calls.get(toolCallId) ?? {}
    if (blind) return blind
    const coming = this.othersAtWork(edits).flatMap(work => work.edits)
    const lost = edits.find(edit =>
      coming.some(
        ({ joined, path, written }) => path === edit.path && joinWith(joined ?? written, edit) === undefined,
      ),
    )
    if (lost) return lost.path
    const joinable = edits.filter(edit => joinWith(readText(edit.path), edit) !== undefined)
    const isKept = ({ path }: FileDiff) =>
      joinable.some(edit => edit.path === resolveInside(this.folder(), path))
    const others = detail && { ...detail, diffs: detail.diffs.filter(diff => !isKept(diff)) }
    return findOvertakenFile({ ...asked, detail: others }, this.folder())
  }
  /** Called when an edit is allowed. Waits until no other agent is writing to the same files. */
  async allow(toolId: string): Promise<void> {
    const edits = this.calls.get(toolId)?.edits ?? []
    if (!edits.length) return
    const others = this.othersAtWork(edits).map(({ ended }) => ended)
    let end = () => {}
    const ended = new Promise<void>(done => (end = done))
    atWork.add({ by: this, toolId, edits, ended, end })
    if (others.length) await Promise.race([Promise.all(others), sleep(MAX_WORK_MS)])
    for (const edit of edits) edit.joined = joinWith(readText(edit.path), edit)
  }
  /** Called when a turn is over. Some agents never report that a tool call has ended. */
  endTurn(): void {
    for (const { edits } of this.calls.values()) for (const edit of edits) this.putBack(edit)
    this.reported.clear()
    this.endWork()
  }
  /** Marks an edit as written. Without `toolId`, marks all edits of this thread. */
  private endWork(toolId?: string): void {
    for (const work of atWork) {
      if (work.by !== this || (toolId !== undefined && work.toolId !== toolId)) continue
      atWork.delete(work)
      work.end()
    }
  }
  /**
   * Finds edits of the same files by other agents. The agent's own edits are left out: it may write none before all are allowed,
   * so waiting for them would never end.
   */
  private othersAtWork(edits: readonly Edit[]): Work[] {
    const isSame = (one: Edit) => edits.some(({ path }) => path === one.path)
    return [...atWork].filter(work => work.by !== this && work.edits.some(isSame))
  }
  /**
   * Writes the merged text if the agent's edit has undone other changes. If the agent read the current file before writing, it
   * has kept them, and nothing is done.
   */
  private putBack(edit: Edit): void {
    const { joined, path, whole, written } = edit
    delete edit.joined
    if (joined === undefined) return
    const now = readText(path)
    if (now !== joined && (now === written || now === whole)) writeWholeFile(path, joined)
  }
}
