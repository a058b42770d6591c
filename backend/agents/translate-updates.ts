import type { SessionUpdate, ToolCallUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { SecretFilter } from './hide-secrets.ts'
import {
  contentText,
  shortenOutput,
  shortenTitle,
  shownDiffs,
  toJsonText,
  toLocations,
  toolImages,
  toolText,
} from './tool-texts.ts'
import { readClaudeWindows } from '../ai-usage/plan-limits.ts'

/** Some agents put what a tool printed between Markdown fences; it is shown as printed text anyway. */
const unfence = (text: string): string => /^```\w*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text

/** What a tool call counts beside its texts. */
const TOOL_LENGTH = 50
const MAX_ENTRIES = 200
const MAX_ENTRY = 2000
/** What a command prints comes in small pieces; the page gets it a few times a second. */
const PRINT_MS = 150
const MAX_PRINTED = 200_000
/** An agent that says something after its turn says it within this time. */
const LATE_MS = 250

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
  /** Later news of a call leave out what it is. */
  kind: string | null
  isRunning: boolean
  /** How much of it counts as written. */
  length: number
  /** What its command printed so far. */
  printed: string
  /** What it is going to change in files. */
  change?: ToolCallUpdate['content']
  printTimer?: NodeJS.Timeout
}

/** Turns what an agent tells of its work into our events. The protocol doesn't say where a text ends; the next thing does. */
export class UpdateTranslator {
  /** `held` may be the beginning of a secret, so it waits for what follows. */
  private open: { kind: Stream; text: string; held: string; messageId: string | null } | undefined
  /** The message that the transcript ends with, as long as nothing else follows it. */
  private lastMessage: string | null | undefined
  private readonly tools = new Map<string, Tool>()
  /** Tools that have begun and not ended. */
  runningTools = 0
  private written = 0
  private late = ''
  private lateTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly tell: (event: AiSessionEvent) => void,
    private readonly secrets: SecretFilter,
    /** More text than this in one turn isn't taken. */
    private readonly maxWritten: number,
  ) {}

  /** Ends the text that is being written. */
  finishText(): void {
    const { open } = this
    this.open = undefined
    if (open) this.tell({ kind: `${open.kind}-complete`, text: open.text + open.held })
  }
  get isOver(): boolean {
    return this.written > this.maxWritten
  }
  /** A turn begins; what came too late for the one before isn't part of its answer. */
  begin(): void {
    clearTimeout(this.lateTimer)
    this.late = ''
  }
  /** A turn has ended; nothing that it began goes on. */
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
  /** What an agent says while nobody asked it stands with its last answer, whole. */
  translateLate(update: SessionUpdate): void {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk': {
        const text = contentText(update.content)
        if (this.late.length > this.maxWritten) return
        this.late += text
        clearTimeout(this.lateTimer)
        this.lateTimer = setTimeout(() => {
          const said = this.late
          this.late = ''
          if (said.trim()) this.tell({ kind: 'text-complete', text: this.secrets.clean(said) })
        }, LATE_MS).unref()
        return
      }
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

  /** Some agents speak of a call only as they ask for it. */
  announce(call: ToolCallUpdate): void {
    if (!this.tools.has(call.toolCallId)) this.tool({ ...call, status: 'pending' })
  }
  /** And others say only before what it would change. */
  withChange(call: ToolCallUpdate): ToolCallUpdate {
    const change = this.tools.get(call.toolCallId)?.change
    return change && !call.content?.length ? { ...call, content: change } : call
  }
  /** A call won't run; some agents never speak of it again. */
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
    // Texts in a row read as one, but two messages are two paragraphs.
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
    // News may come after the end, such as why a call was refused.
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
  return {
    toolId,
    atMs: Date.now(),
    ...(input && { input }),
    ...(kind && { toolKind: kind }),
    ...(locations && { locations: toLocations(locations) }),
    ...(diffs.length && { diffs }),
    ...(images.length && { images }),
    ...(exitCode !== undefined && { exitCode }),
  }
}
