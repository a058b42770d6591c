import type { SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { SecretFilter } from '../hide-secrets.ts'
import {
  contentText,
  shortenOutput,
  shortenTitle,
  shownDiffs,
  toFindings,
  toJsonText,
  toLocations,
  toolImages,
  toolText,
} from './tool-texts.ts'
import { readClaudeWindows } from '../ai-usage/plan-limits.ts'

/** Removes the Markdown fences that some agents put around a tool's output. */
const unfence = (text: string): string => /^```\w*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text

/** How much each tool call adds to the length of a turn, besides its texts. So endless calls reach the turn's limit, too. */
const TOOL_LENGTH = 50
const MAX_ENTRIES = 200
const MAX_ENTRY = 2000
/** How long a command's output is collected before it is sent, because it comes in small pieces. */
const PRINT_MS = 150
const MAX_PRINTED = 200_000

function exitCodeOf({ rawOutput, content, _meta }: ToolCallUpdate, kind: string | null): number | undefined {
  const { exitCode, exit_code: code = exitCode } = (rawOutput ?? {}) as Record<string, unknown>
  const exit = _meta?.terminal_exit as { exit_code?: unknown } | undefined
  const told = [code, exit?.exit_code].find(found => typeof found === 'number')
  const [, inWords] = /^Exit code (\d+)$/m.exec(unfence(toolText(content)).slice(0, 30)) ?? []
  return told ?? (kind === 'execute' && inWords ? Number(inWords) : undefined)
}
function printedIn({ _meta }: ToolCallUpdate): string {
  const { data } = (_meta?.terminal_output_delta ?? _meta?.terminal_output ?? {}) as { data?: unknown }
  return typeof data === 'string' ? data : ''
}

type Stream = 'text' | 'reasoning'
interface Tool {
  /** Kind of the call. Remembered, because later updates don't repeat it. */
  kind: string | null
  isRunning: boolean
  /** How much of the turn's length belongs to this call. */
  length: number
  /** Output of the command so far. */
  printed: string
  /** The changes of files that the agent has named with the call. */
  change?: ToolCallUpdate['content']
  printTimer?: NodeJS.Timeout
}

/**
 * Translates an agent's updates into the events of a thread. The protocol has no sign for the end of a text, so any other update
 * ends it.
 */
export class UpdateTranslator {
  /** The text that is being streamed. `held` may be the beginning of a secret, so it isn't sent before more text follows. */
  private open: { kind: Stream; text: string; held: string; messageId: string | null } | undefined
  /** Id of the last message, if nothing has followed it in the transcript. Undefined otherwise. */
  private lastMessage: string | null | undefined
  private readonly tools = new Map<string, Tool>()
  runningTools = 0
  private written = 0

  constructor(
    private readonly tell: (event: AiSessionEvent) => void,
    private readonly secrets: SecretFilter,
    /** How much an agent may write in one turn. The rest is ignored. */
    private readonly maxWritten: number,
  ) {}

  finishText(): void {
    const { open } = this
    this.open = undefined
    if (open) this.tell({ kind: `${open.kind}-complete`, text: open.text + open.held })
  }
  get isOver(): boolean {
    return this.written > this.maxWritten
  }
  /** Ends everything that belongs to the last turn. */
  reset(): void {
    this.finishText()
    for (const { printTimer } of this.tools.values()) clearTimeout(printTimer)
    this.tools.clear()
    this.runningTools = 0
    this.lastMessage = undefined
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
      default:
        return this.note(update)
    }
  }
  /** Translates what comes between two turns, such as the end of a command that the last one has left running. */
  translateLate(update: SessionUpdate): void {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
        return
      case 'tool_call':
      case 'tool_call_update':
        if (isEnded(update)) this.completeTool(update, undefined)
        return
      default:
        return this.note(update)
    }
  }

  /** Shows a tool call for which the agent asks permission. Some agents haven't announced it before. */
  announce(call: ToolCallUpdate): void {
    if (!this.tools.has(call.toolCallId)) this.tool({ ...call, status: 'pending' })
  }
  /** Adds the changes of files to a request for permission. Some agents send them only with the call before. */
  withChange(call: ToolCallUpdate): ToolCallUpdate {
    const change = this.tools.get(call.toolCallId)?.change
    return change && !call.content?.length ? { ...call, content: change } : call
  }
  /** Marks a refused tool call as ended. It won't run, and some agents never report its end. */
  drop(toolId: string): void {
    const tool = this.tools.get(toolId)
    if (!tool?.isRunning) return
    tool.isRunning = false
    this.runningTools--
  }

  private note(update: SessionUpdate): void {
    switch (update.sessionUpdate) {
      case 'plan':
        return this.tell({
          kind: 'plan-update',
          entries: update.entries.slice(0, MAX_ENTRIES).map(({ content, priority, status }) => ({
            content: String(content ?? '').slice(0, MAX_ENTRY),
            ...(typeof priority === 'string' && { priority }),
            status: typeof status === 'string' ? status : 'pending',
          })),
        })
      case 'available_commands_update':
        return this.tell({
          kind: 'available-commands-update',
          availableCommands: update.availableCommands.map(({ name, description, input }) => ({
            name,
            description: shortenTitle(description),
            ...(input?.hint && { hint: input.hint }),
          })),
        })
      case 'usage_update': {
        const { used, size, cost } = update
        const isPriced = cost?.currency === 'USD'
        const planWindows = readClaudeWindows(update._meta)
        return this.tell({
          kind: 'usage-update',
          usedTokens: used,
          contextSize: size,
          ...(isPriced && { costUsd: cost.amount }),
          ...(planWindows && { planWindows }),
        })
      }
      case 'compaction_update':
        if (update.status !== 'completed') return
        this.finishText()
        return this.tell({ kind: 'context-compacted', eventId: update.compactionId, source: 'agent' })
      default:
    }
  }

  private stream(kind: Stream, text: string, messageId: string | null): void {
    if (!text) return
    this.written += text.length
    if (this.isOver) return
    if (this.open && (this.open.kind !== kind || this.open.messageId !== messageId)) this.finishText()
    // Pieces of the same message are joined. Two messages are shown as two paragraphs.
    const isNext = kind === 'text' && this.lastMessage !== undefined && this.lastMessage !== messageId
    this.lastMessage = kind === 'text' ? messageId : undefined
    this.open ??= { kind, text: '', held: isNext ? '\n\n' : '', messageId }
    const said = this.secrets.clean(this.open.held + text)
    const end = said.length - this.secrets.countOpen(said)
    this.open.held = said.slice(end)
    if (!end) return
    this.open.text += said.slice(0, end)
    this.tell({ kind: `${kind}-delta`, text: said.slice(0, end) })
  }

  private tool(update: ToolCallUpdate): void {
    this.finishText()
    const { toolCallId: toolId, title, name } = update
    const known = this.tools.get(toolId)
    const tool: Tool = known ?? { kind: null, isRunning: true, length: 0, printed: '' }
    if (!known) {
      this.tools.set(toolId, tool)
      this.lastMessage = undefined
      this.runningTools++
    }
    tool.kind = update.kind ?? tool.kind
    if (update.content?.some(({ type }) => type === 'diff')) tool.change = update.content
    const printed = printedIn(update)
    if (printed) tool.printed = (tool.printed + printed).slice(-MAX_PRINTED)
    if (printed && known && !update.status && !title) return this.print(toolId, tool)
    const details = detailsOf(update, tool.kind)
    const output = outputOf(update)
    const length = TOOL_LENGTH + output.length + (details.input?.length ?? 0)
    this.written += Math.max(0, length - tool.length)
    tool.length = Math.max(tool.length, length)
    if (this.isOver) return
    const ends = isEnded(update)
    // An update may come even after the call has ended, for example with the reason why it was refused.
    if (!ends || !known)
      this.tell({
        kind: 'tool-start',
        ...details,
        toolName: shortenTitle(name ?? (known ? '' : title || update.kind || 'tool')),
        ...(title && { displayName: shortenTitle(title) }),
        ...(output && { output }),
      })
    if (!ends) return
    if (tool.isRunning) this.runningTools--
    tool.isRunning = false
    delete tool.change
    this.completeTool(update, tool)
  }
  private completeTool(update: ToolCallUpdate, tool: Tool | undefined): void {
    clearTimeout(tool?.printTimer)
    this.tell({
      kind: 'tool-complete',
      ...detailsOf(update, tool?.kind),
      output: outputOf(update) || shortenOutput(tool?.printed ?? '') || null,
      success: update.status === 'completed',
    })
  }
  private print(toolId: string, tool: Tool): void {
    tool.printTimer ??= setTimeout(() => {
      delete tool.printTimer
      if (tool.isRunning)
        this.tell({ kind: 'tool-start', toolId, toolName: '', output: shortenOutput(tool.printed) })
    }, PRINT_MS).unref()
  }
}

const isEnded = ({ status }: ToolCallUpdate) => status === 'completed' || status === 'failed'
const outputOf = ({ content, rawOutput }: ToolCallUpdate): string =>
  shortenOutput(unfence(toolText(content))) || toJsonText(rawOutput)
function detailsOf(update: ToolCallUpdate, knownKind: string | null = null) {
  const { toolCallId: toolId, kind, content, locations, rawInput } = update
  const diffs = shownDiffs(content)
  const input = toJsonText(rawInput)
  const exitCode = exitCodeOf(update, knownKind)
  const images = toolImages(content)
  const findings = toFindings(rawInput)
  return {
    toolId,
    atMs: Date.now(),
    ...(input && { input }),
    ...(kind && { toolKind: kind }),
    ...(locations && { locations: toLocations(locations) }),
    ...(diffs.length && { diffs }),
    ...(images.length && { images }),
    ...(findings.length && { findings }),
    ...(exitCode !== undefined && { exitCode }),
  }
}
