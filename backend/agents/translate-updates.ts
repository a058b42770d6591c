import type { ContentBlock, SessionUpdate, ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { FileDiff } from '@shared/ai/session-records.ts'
import { shortenDiff } from './shorten-diff.ts'

/** Views go to the page again and again: what a tool printed is kept from both its ends. */
const MAX_OUTPUT = 48_000

/** What a tool call counts beside texts. */
const TOOL_LENGTH = 500

export function shortenOutput(text: string): string {
  if (text.length <= MAX_OUTPUT) return text
  const left = text.length - MAX_OUTPUT
  return `${text.slice(0, MAX_OUTPUT / 4)}\n… ${left} characters left out …\n${text.slice((-MAX_OUTPUT * 3) / 4)}`
}

function contentText(content: ContentBlock): string {
  if (content.type === 'text') return String(content.text)
  if (content.type === 'resource_link') return content.uri
  return content.type === 'resource' && 'text' in content.resource ? content.resource.text : ''
}
export const toolText = (content: readonly ToolCallContent[] | null | undefined): string =>
  (content ?? []).flatMap(part => (part.type === 'content' ? [contentText(part.content)] : [])).join('\n')
export const toolDiffs = (content: readonly ToolCallContent[] | null | undefined): FileDiff[] =>
  (content ?? []).flatMap(part =>
    part.type === 'diff' ? [{ path: part.path, oldText: part.oldText ?? null, newText: part.newText }] : [],
  )
export function toJsonText(value: unknown): string {
  if (value === undefined || value === null) return ''
  return shortenOutput(typeof value === 'string' ? value : JSON.stringify(value))
}

function exitCodeOf(rawOutput: unknown): number | undefined {
  const { exitCode, exit_code: code = exitCode } = (rawOutput ?? {}) as Record<string, unknown>
  return typeof code === 'number' ? code : undefined
}
function outputOf({ content, rawOutput }: ToolCallUpdate): string {
  return shortenOutput(toolText(content)) || toJsonText(rawOutput)
}

type Stream = 'text' | 'reasoning'

/** Turns what an agent tells of its work into our events. The protocol doesn't say where a text ends; the next thing does. */
export class UpdateTranslator {
  private open: { kind: Stream; text: string; messageId: string | null } | undefined
  private readonly tools = new Set<string>()
  /** About how much was written since the turn began. */
  written = 0

  constructor(private readonly tell: (event: AiSessionEvent) => void) {}

  /** Ends the text that is being written. */
  finishText(): void {
    if (this.open) this.tell({ kind: `${this.open.kind}-complete`, text: this.open.text })
    this.open = undefined
  }
  /** Tools that have begun and not ended. */
  get runningTools(): number {
    return this.tools.size
  }
  /** A turn has ended; nothing that it began goes on. */
  reset(): void {
    this.finishText()
    this.tools.clear()
    this.written = 0
  }

  translate(update: SessionUpdate): void {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        return this.stream('text', contentText(update.content), update.messageId ?? null)
      case 'agent_thought_chunk':
        return this.stream('reasoning', contentText(update.content), update.messageId ?? null)
      case 'tool_call':
      case 'tool_call_update':
        return this.tool(update)
      case 'plan':
        return this.tell({
          kind: 'plan-update',
          entries: update.entries.map(({ content, priority, status }) => ({ content, priority, status })),
        })
      case 'available_commands_update':
        return this.tell({
          kind: 'available-commands-update',
          availableCommands: update.availableCommands.map(({ name, description, input }) => ({
            name,
            description,
            ...(input?.hint && { hint: input.hint }),
          })),
        })
      case 'usage_update': {
        const { used, size, cost } = update
        const isPriced = cost?.currency === 'USD'
        return this.tell({
          kind: 'usage-update',
          usedTokens: used,
          contextSize: size,
          ...(isPriced && { costUsd: cost.amount }),
        })
      }
      case 'compaction_update':
        if (update.status !== 'completed') return
        this.finishText()
        return this.tell({ kind: 'context-compacted', eventId: update.compactionId, source: 'agent' })
    }
  }

  private stream(kind: Stream, text: string, messageId: string | null): void {
    if (!text) return
    if (this.open && (this.open.kind !== kind || this.open.messageId !== messageId)) this.finishText()
    this.open ??= { kind, text: '', messageId }
    this.open.text += text
    this.written += text.length
    this.tell({ kind: `${kind}-delta`, text })
  }

  private tool(update: ToolCallUpdate): void {
    this.finishText()
    const { toolCallId: toolId, title, name, kind, status, content, locations, rawInput, rawOutput } = update
    const diffs = toolDiffs(content)
    const input = toJsonText(rawInput)
    const output = outputOf(update)
    const exitCode = exitCodeOf(rawOutput)
    const details = {
      toolId,
      atMs: Date.now(),
      ...(input && { input }),
      ...(kind && { toolKind: kind }),
      ...(locations && { locations: locations.map(({ path, line }) => ({ path, line: line ?? null })) }),
      ...(diffs.length && { diffs: diffs.map(shortenDiff) }),
      ...(exitCode !== undefined && { exitCode }),
    }
    const isEnded = status === 'completed' || status === 'failed'
    const isKnown = this.tools.has(toolId)
    if (!isKnown) this.written += TOOL_LENGTH
    if (!isEnded || !isKnown) {
      this.tools.add(toolId)
      this.tell({
        kind: 'tool-start',
        ...details,
        toolName: name ?? (isKnown ? '' : title || 'tool'),
        ...(title && { displayName: title }),
        ...(output && { output }),
      })
    }
    if (!isEnded) return
    this.tools.delete(toolId)
    this.tell({ kind: 'tool-complete', ...details, output: output || null, success: status === 'completed' })
  }
}
