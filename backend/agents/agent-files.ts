import { randomUUID } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { ReadTextFileRequest, ToolCallUpdate, WriteTextFileRequest } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { AgentRefusal } from './agent-connection.ts'
import { resolveInside } from './resolve-inside.ts'
import { toolDiffs } from './translate-updates.ts'

const INVALID_PARAMS = -32602

/** Begins the id under which a write that we do for the agent is told. */
export const WRITE_PREFIX = 'write:'

/** Files that a tool call names, as soon as it names them. */
export interface ToolFiles {
  toolId: string
  kind: string | null
  paths: string[]
  diffs: FileDiff[]
  ended: boolean
}

export function toolFiles({ toolCallId, kind, status, content, locations }: ToolCallUpdate): ToolFiles {
  const diffs = toolDiffs(content)
  return {
    toolId: toolCallId,
    kind: kind ?? null,
    paths: [...(locations ?? []), ...diffs].map(({ path }) => path),
    diffs,
    ended: status === 'completed' || status === 'failed',
  }
}

/** Reads and writes files for an agent, only within the folder it works in. */
export class AgentFiles {
  constructor(
    private readonly folder: string,
    private readonly tell: (event: AiSessionEvent) => void,
    private readonly note: (files: ToolFiles) => void,
  ) {}

  async read({ path, line, limit }: ReadTextFileRequest): Promise<{ content: string }> {
    const content = await readFile(this.inside(path, 'read'), 'utf8')
    if (!line && !limit) return { content }
    const start = Math.max(0, (line ?? 1) - 1)
    const lines = content.split('\n').slice(start, limit ? start + limit : undefined)
    return { content: lines.join('\n') }
  }
  async write({ path, content }: WriteTextFileRequest): Promise<object> {
    const full = this.inside(path, 'written')
    const files = { toolId: WRITE_PREFIX + randomUUID(), kind: 'edit', paths: [full], diffs: [] }
    this.note({ ...files, ended: false })
    await mkdir(dirname(full), { recursive: true })
    await writeFile(full, content)
    this.note({ ...files, ended: true })
    return {}
  }

  /** The full path; the agent and the person are told when it lies elsewhere. */
  private inside(path: string, verb: 'read' | 'written'): string {
    const full = resolveInside(this.folder, path)
    if (full) return full
    const message = `${path} lies outside the folder of this thread (${this.folder}).`
    const output = `${message} Nothing was ${verb}. To work on it, open a thread in its folder.`
    const toolKind = verb === 'written' ? 'edit' : 'read'
    const call = { toolId: randomUUID(), toolKind, atMs: Date.now() }
    this.tell({ kind: 'tool-start', ...call, toolName: 'file', displayName: `Refused: ${path}` })
    this.tell({ kind: 'tool-complete', ...call, output, success: false, outcome: 'declined' })
    throw new AgentRefusal(INVALID_PARAMS, message)
  }
}
