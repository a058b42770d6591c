import { randomUUID } from 'node:crypto'
import { mkdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import type { ReadTextFileRequest, ToolCallUpdate, WriteTextFileRequest } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { explainFile } from '../explain-file.ts'
import { explainFolder } from '../explain-folder.ts'
import { AgentRefusal } from './agent-connection.ts'
import { findEncoding } from '../git/reads/encodings.ts'
import { encodeEdited } from '../git/reads/text-form.ts'
import { isBinary } from '../git/worktrees/worktree-changes.ts'
import { isInGitFolder, requireInRepository, resolveInside } from '../resolve-inside.ts'
import { writeWholeFile } from '../write-whole-file.ts'
import { toolDiffs } from './tool-texts.ts'

const INVALID_PARAMS = -32602
const NOT_FOUND = -32002

/** Turns an error about a file into one that the agent understands and can explain to the person. */
function toFileRefusal(path: string, error: unknown): AgentRefusal {
  const { code = '', message } = error as NodeJS.ErrnoException
  return new AgentRefusal(code === 'ENOENT' ? NOT_FOUND : INVALID_PARAMS, explainFile(error, path) ?? message)
}

/** Ids of tool calls begin with this if an agent writes a file through Orvo (`fs/write_text_file`). */
export const WRITE_PREFIX = 'write:'

/** The files that a tool call is about. Reported as soon as the agent names them, which may be before it writes. */
export interface ToolFiles {
  toolId: string
  kind: string | null
  paths: string[]
  diffs: FileDiff[]
  ended: boolean
  failed?: boolean
  /** True while the call waits for the person's permission. */
  waits?: boolean
}

export function toolFiles(update: ToolCallUpdate): ToolFiles {
  const { toolCallId, kind, status, content, locations, rawInput } = update
  // OpenCode reports a whole file only as the input of its tool.
  const { content: text, filePath } = Object(rawInput) as Record<string, unknown>
  const isWhole = kind === 'edit' && typeof text === 'string' && typeof filePath === 'string'
  const told = toolDiffs(content)
  const diffs = !told.length && isWhole ? [{ path: filePath, oldText: null, newText: text }] : told
  return {
    toolId: toolCallId,
    kind: kind ?? null,
    paths: [...(locations ?? []), ...diffs].map(({ path }) => path),
    diffs,
    ended: status === 'completed' || status === 'failed',
    failed: status === 'failed',
  }
}

/**
 * Throws if the path is a named pipe, socket or device. Opening a pipe waits until another program opens it, too, and a few that
 * wait block all file operations of the backend. Folders pass, because the system's own error for them is clearer.
 */
async function checkRegular(path: string): Promise<void> {
  const found = await stat(path).catch(() => null)
  if (found && !found.isFile() && !found.isDirectory()) throw new Error(`${path} is no file.`)
}
const encodingOf = (path: string, bytes: Buffer) =>
  findEncoding(isBinary(bytes) ? [] : [bytes], { cwd: dirname(path), path: basename(path) })
async function readRegular(path: string): Promise<string> {
  await checkRegular(path)
  const bytes = await readFile(path)
  return (await encodingOf(path, bytes)).decode(bytes)
}
/**
 * Encodes an agent's text in the encoding that the file has. Fails if the agent has read the file in another one, and so has
 * "\ufffd" in place of letters.
 */
async function encodeAsBefore(path: string, text: string): Promise<Uint8Array> {
  const before = await readFile(path).catch(() => Buffer.alloc(0))
  return encodeEdited(before, await encodingOf(path, before), text)
}

interface Refusal {
  displayName: string
  toolKind: 'edit' | 'read'
  output: string
  /** Missing if the write was tried, and failed. */
  outcome?: 'declined'
}
/** Reads and writes files for an agent, but only within the folder in which it works. */
export class AgentFiles {
  constructor(
    private readonly folder: string,
    private readonly tell: (event: AiSessionEvent) => void,
    private readonly note: (files: ToolFiles) => void,
  ) {}

  async read({ path, line, limit }: ReadTextFileRequest): Promise<{ content: string }> {
    const full = this.inside(path, 'read')
    const read = async () => {
      // The agent may have begun its turn before a branch brought a link to this place.
      requireInRepository(this.folder)
      return await readRegular(full)
    }
    const content = await read().catch((error: unknown) => {
      throw toFileRefusal(path, error)
    })
    if (!line && !limit) return { content }
    const start = Math.max(0, (line ?? 1) - 1)
    const lines = content.split('\n').slice(start, limit ? start + limit : undefined)
    return { content: lines.join('\n') }
  }
  async write({ path, content }: WriteTextFileRequest): Promise<object> {
    const full = this.inside(path, 'written')
    const files = { toolId: WRITE_PREFIX + randomUUID(), kind: 'edit', paths: [full] }
    this.note({ ...files, diffs: [], ended: false })
    try {
      // If the agent's folder was a worktree that has been removed, it isn't created again, because git wouldn't know it.
      const fault = explainFolder(this.folder)
      if (fault) throw new Error(fault)
      await mkdir(dirname(full), { recursive: true })
      await checkRegular(full)
      writeWholeFile(full, await encodeAsBefore(full, content))
    } catch (error) {
      const refusal = toFileRefusal(path, error)
      this.show({
        displayName: `Not written: ${basename(path)}`,
        toolKind: 'edit',
        output: refusal.message,
      })
      throw refusal
    }
    this.note({ ...files, diffs: [{ path: full, oldText: null, newText: content }], ended: true })
    return {}
  }

  /** Returns the full path of a file. If the agent may not use the file, shows that in the thread and throws. */
  private inside(path: string, verb: 'read' | 'written'): string {
    const full = resolveInside(this.folder, path)
    // Nothing may be written to git's own folder. Its configuration and hooks can name programs, which even `git status` would
    // run.
    const isGits = full !== null && verb === 'written' && isInGitFolder(this.folder, full)
    if (full && !isGits) return full
    const message = isGits
      ? `${path} belongs to Git, which may run what is written there.`
      : `${path} lies outside the folder of this thread (${this.folder}).`
    const remedy = isGits ? 'Use the git command.' : 'To work on it, open a thread in its folder.'
    this.show({
      displayName: `Refused: ${path}`,
      toolKind: verb === 'written' ? 'edit' : 'read',
      output: `${message} Nothing was ${verb}. ${remedy}`,
      outcome: 'declined',
    })
    throw new AgentRefusal(INVALID_PARAMS, message)
  }
  /** Shows in the thread what wasn't done. Some agents leave out the reason: Gemini reports only "[object Object]". */
  private show({ displayName, toolKind, output, outcome }: Refusal): void {
    const call = { toolId: randomUUID(), toolKind, atMs: Date.now() }
    this.tell({ kind: 'tool-start', ...call, toolName: 'file', displayName })
    this.tell({ kind: 'tool-complete', ...call, output, success: false, outcome })
  }
}
