/*
 * Converts stored turns into the messages that the transcript draws. `turnToUiMessage` chooses by
 * role: a system turn becomes a fixed notice, a user turn a prompt bubble or a received thread
 * message, and an assistant turn a list of parts in the order of its items. The part types form a
 * union told apart by `type`. The conversion keeps no state except a cache of tool parts, which
 * lets finished calls keep their part objects while the turn around them is converted again.
 */
import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type {
  AiToolCall,
  AiTurn,
  AiTurnItem,
  FileDiff,
  FileLocation,
  PlanEntry,
  TurnCompletionStats,
  TurnFileChanges,
} from '@shared/ai/session-records.ts'
import type { ToolFinding, TurnAuthor, TurnSource } from '@shared/ai/turn-origins.ts'
import type { AiMode } from '@shared/ai-modes.ts'
import { isEmptyToolValue, parseMaybeJson, toolCallErrorText } from './tool-values.ts'

export type SessionMessage = Extract<AiTurnItem, { kind: 'session-message' }>['message']

export interface TextPart {
  type: 'text' | 'reasoning'
  text: string
  /** Absent in prompts. */
  state?: 'streaming' | 'done'
}
export interface FilePart {
  type: 'file'
  mediaType: string
  filename: string
  url: string
}
/**
 * `state` tells which result fields to expect: `output-error` comes with `errorText` and no
 * `output`, while `input-available` may already carry partial output.
 */
export interface ToolPart {
  type: 'dynamic-tool'
  toolCallId: string
  toolName: string
  title?: string
  state: 'input-streaming' | 'input-available' | 'output-available' | 'output-error'
  input: unknown
  displayInput?: string
  output?: unknown
  errorText?: string
  findings?: ToolFinding[]
  images?: AiAttachment[]
  kind?: string
  locations: FileLocation[]
  diffs: FileDiff[]
  startedAtMs?: number
  completedAtMs?: number
  outcome?: 'declined' | 'cancelled'
  exitCode?: number
}
export interface SessionMessagePart {
  type: 'data-session-message'
  data: SessionMessage & { variant: MessageVariant; defaultOpen: boolean }
}
export interface PlanSnapshotPart {
  type: 'data-plan-snapshot'
  data: { entries: PlanEntry[] }
}
export interface AgentRunsPart {
  type: 'data-agent-runs'
  data: { runIds: string[] }
}
export type UiMessagePart =
  | TextPart
  | FilePart
  | ToolPart
  | SessionMessagePart
  | PlanSnapshotPart
  | AgentRunsPart

/** A prompt that is being sent, or waits for the running step to end. */
export interface PendingPrompt {
  queueId: string
  threadId: string
  state: 'sending' | 'next' | 'steering' | 'notSent' | 'unconfirmed'
  error?: string
}
/**
 * Which fields are set depends on the kind of message. A compaction notice has only `kind`, and a
 * prompt has no `turnId`.
 */
export interface UiMessageMetadata {
  kind?: 'context-compacted'
  turnId?: string
  author?: TurnAuthor
  timestampMs?: number
  copyText?: string
  completionStats?: TurnCompletionStats
  fileChanges?: TurnFileChanges
  stopped?: boolean
  stoppedByClosing?: boolean
  failed?: boolean
  /** Why the turn has failed. */
  error?: string
  attachments?: AiAttachment[]
  displaySegments?: PromptDisplaySegment[]
  source?: TurnSource
  queueKind?: 'queue' | 'steer'
  pendingPrompt?: PendingPrompt
  /** The backend hasn't confirmed the prompt yet. */
  isSending?: boolean
  /** The agent started this turn by itself. `wokenBy` is the background task whose end made it do so. */
  initiatedBy?: 'agent'
  wokenBy?: string
  startsAgentRun?: boolean
}
/** A turn as the transcript draws it. An unchanged turn keeps its message object, so that it isn't drawn again. */
export interface UiMessage {
  id: string
  role: 'user' | 'assistant' | 'system'
  parts: UiMessagePart[]
  metadata: UiMessageMetadata
  /** CSS classes for the parts of the chat message component. */
  ui?: Record<string, string>
  variant?: 'naked'
}
/** "child" is a session shown inside another session's transcript. */
export type MessageVariant = 'parent' | 'child'

const DISPLAY_NAMES: Record<string, string> = {
  command: 'Terminal',
  file_change: 'File Edit',
  Bash: 'Terminal',
  Read: 'Read File',
  Edit: 'Edit File',
  Write: 'Write File',
  Grep: 'Search',
  Glob: 'Find Files',
  AskUserQuestion: 'Question',
  ExitPlanMode: 'Exit Plan Mode',
}
export function toolDisplayName(name: string, given?: string | null): string {
  // An empty `given` counts as missing. `Object.hasOwn` keeps a tool called `constructor` from
  // finding an inherited property; unknown names are shown unchanged.
  return given || (Object.hasOwn(DISPLAY_NAMES, name) ? DISPLAY_NAMES[name]! : name)
}

export function toolCallInputValue(call: Pick<AiToolCall, 'displayInput' | 'input'>): unknown {
  // `displayInput` comes first and so wins over `input`, unless it is empty. The result is
  // undefined when both are empty.
  return [call.displayInput, call.input].map(parseMaybeJson).find(value => !isEmptyToolValue(value))
}

function toolResult({
  output,
  streaming,
  success,
}: AiToolCall): Pick<ToolPart, 'state' | 'output' | 'errorText'> {
  const isAbsent = output === null || output === undefined
  // Failure is tested before streaming, so a failed call shows its error even if it is still
  // marked as streaming.
  if (success === false) {
    const text = typeof output === 'string' ? output : JSON.stringify(output)
    return { state: 'output-error', errorText: isAbsent ? 'Tool call failed' : toolCallErrorText(text) }
  }
  // Output that arrives during streaming is passed on, but the state stays `input-available`
  // because the call isn't finished.
  if (streaming) return isAbsent ? { state: 'input-available' } : { state: 'input-available', output }
  // Without output, only `success` can tell that a call has ended: null leaves it pending, while
  // true leads to the line below and an empty output.
  if (isAbsent && !success) return { state: 'input-available' }
  return { state: 'output-available', output: output ?? '' }
}
export function toolCallToUiPart(call: AiToolCall): ToolPart {
  // Empty `findings` and `images` become undefined, whereas `locations` and `diffs` are always
  // lists, so readers need no check for them.
  return {
    type: 'dynamic-tool',
    toolCallId: call.id,
    toolName: call.name,
    title: call.displayName || undefined,
    input: toolCallInputValue(call),
    ...toolResult(call),
    findings: call.findings?.length ? call.findings : undefined,
    images: call.images?.length ? call.images : undefined,
    kind: call.kind ?? undefined,
    locations: call.locations ?? [],
    diffs: call.diffs ?? [],
    displayInput: call.displayInput ?? undefined,
    startedAtMs: call.startedAtMs,
    completedAtMs: call.completedAtMs,
    outcome: call.outcome,
    exitCode: call.terminalExitCode,
  }
}

/** The URL is empty when the attachment's content has to be loaded first. */
export function attachmentToFilePart({ dataBase64, mimeType, name, previewUrl }: AiAttachment): FilePart {
  const heldUrl = dataBase64 ? `data:${mimeType};base64,${dataBase64}` : ''
  return { type: 'file', mediaType: mimeType, filename: name, url: previewUrl ?? heldUrl }
}

/** Shows a message from another thread; null if this thread sent the message, because only the receiver's transcript shows it. */
function sessionMessagePart(
  message: SessionMessage,
  variant: MessageVariant,
  open: boolean,
): SessionMessagePart | null {
  if (variant === 'parent' && message.direction === 'sent') return null
  // The segment is copied as well, so the part doesn't share it with the stored turn.
  return {
    type: 'data-session-message',
    data: { ...message, segment: { ...message.segment }, variant, defaultOpen: open },
  }
}
/**
 * Empty text segments don't count, because they draw nothing.
 */
function hasLaterText(items: readonly AiTurnItem[], index: number): boolean {
  return items.slice(index + 1).some(item => item.kind === 'text' && item.segment.text !== '')
}

/** The whole text of a turn. Consecutive segments are joined as they are; text after a tool call begins a new paragraph. */
export function turnDisplayText({ items }: Pick<AiTurn, 'items'>): string {
  // The last chunk is the paragraph being written. The segments `Hel` and `lo`, a tool call and
  // then `World` give the chunks `Hello` and `World`.
  const chunks = ['']
  for (const item of items) {
    // Replaces the last chunk with its extended text. The next branch opens a new chunk only if
    // the last has text, so several tool calls in a row don't pile up empty ones.
    if (item.kind === 'text') chunks.push(chunks.pop()! + item.segment.text)
    else if (chunks.at(-1)) chunks.push('')
  }
  // Chunks of mere white space are dropped; the others keep their own leading and trailing space.
  return chunks.filter(chunk => chunk.trim()).join('\n\n')
}
export function turnAttachments({ items }: Pick<AiTurn, 'items'>): AiAttachment[] {
  return items.flatMap(item => (item.kind === 'attachment' ? [{ ...item.attachment }] : []))
}

export function userBubbleUi(mode: AiMode | undefined): Record<string, string> {
  // Every mode except `plan`, also a missing one, gets the agent style.
  return { content: `ai-user-bubble ai-user-bubble--${mode === 'plan' ? 'plan' : 'agent'}` }
}

function userMessage(turn: AiTurn): UiMessage {
  // Texts stay separate parts here, unlike in `assistantParts`. Kinds without a branch, such as
  // tool calls, are left out.
  const parts = turn.items.flatMap((item): UiMessagePart[] => {
    if (item.kind === 'text') return [{ type: 'text', text: item.segment.text }]
    if (item.kind === 'attachment') return [attachmentToFilePart(item.attachment)]
    return item.kind === 'agent-runs' ? [{ type: 'data-agent-runs', data: { runIds: item.runIds } }] : []
  })
  const attachments = turnAttachments(turn)
  // A turn with nothing to show gets one empty text part, so `parts` is never empty.
  return {
    id: turn.id,
    role: 'user',
    parts: parts.length ? parts : [{ type: 'text', text: '' }],
    metadata: {
      author: turn.author && { ...turn.author },
      timestampMs: turn.submittedAtMs,
      copyText: turnDisplayText(turn),
      attachments: attachments.length ? attachments : undefined,
      displaySegments: turn.displaySegments,
      source: turn.source,
      queueKind: turn.queueKind,
    },
    ui: userBubbleUi(turn.mode),
  }
}

/**
 * Builds the parts in item order. `closed` makes thread messages start collapsed even when no text
 * follows them.
 */
function assistantParts({ items }: AiTurn, variant: MessageVariant, closed: boolean): UiMessagePart[] {
  const parts: UiMessagePart[] = []
  /** The part that consecutive text segments are appended to. */
  let run: TextPart | null = null
  for (const [index, item] of items.entries()) {
    if (item.kind === 'text') {
      const { streaming, text } = item.segment
      // Skipped before `run` is touched: an empty segment neither creates a part nor splits the
      // text around it.
      if (!text) continue
      // `parts` and `run` hold the same object, so text appended later reaches the part that is
      // already in the list.
      if (!run) parts.push((run = { type: 'text', text: '', state: 'done' }))
      run.text += text
      // One streaming segment marks the whole joined part as streaming, and later segments don't
      // reset it.
      if (streaming) run.state = 'streaming'
      continue
    }
    // Any other item ends the joined text, even a thread message that yields no part. Text after
    // it starts a part of its own.
    run = null
    if (item.kind === 'reasoning') {
      const { streaming, text } = item.segment
      parts.push({ type: 'reasoning', text, state: streaming ? 'streaming' : 'done' })
    } else if (item.kind === 'tool') parts.push(toolPartOf(item.call))
    else if (item.kind === 'session-message') {
      // A thread message starts open only while no text follows it, so it collapses by default
      // once the answer goes on.
      const part = sessionMessagePart(item.message, variant, !closed && !hasLaterText(items, index))
      if (part) parts.push(part)
    } else if (item.kind === 'plan-snapshot')
      parts.push({ type: 'data-plan-snapshot', data: { entries: item.snapshot.entries } })
    else if (item.kind === 'agent-runs')
      parts.push({ type: 'data-agent-runs', data: { runIds: item.runIds } })
  }
  return parts
}
/** Caches parts by call, so that finished calls keep their identity while the turn streams. */
const toolParts = new WeakMap<AiToolCall, ToolPart>()
/**
 * The key is the call object itself. An update has to arrive as a new object, because a call
 * changed in place would keep its old part. Being weak, the map doesn't hold on to calls that are
 * no longer used.
 */
function toolPartOf(call: AiToolCall): ToolPart {
  const known = toolParts.get(call)
  if (known) return known
  const part = toolCallToUiPart(call)
  toolParts.set(call, part)
  return part
}

const COMPACTED_UI = {
  root: 'w-full',
  container: 'w-full',
  content: 'w-full bg-transparent p-0 ring-0',
}

/**
 * `closed` has an effect only on assistant turns.
 */
export function turnToUiMessage(turn: AiTurn, variant: MessageVariant, closed = false): UiMessage {
  if (turn.role === 'system')
    return {
      id: turn.id,
      role: 'system',
      parts: [{ type: 'text', text: 'Context automatically compacted' }],
      metadata: { kind: 'context-compacted' },
      variant: 'naked',
      ui: COMPACTED_UI,
    }
  if (turn.role === 'user') {
    // The variant is fixed to `child`, for which `sessionMessagePart` never returns null; the `!`
    // relies on that.
    const received = turn.items.flatMap(item =>
      item.kind === 'session-message' ? [sessionMessagePart(item.message, 'child', true)!] : [],
    )
    // With the child variant, a turn that holds thread messages shows only those; its other items
    // are left out.
    if (variant === 'parent' || !received.length) return userMessage(turn)
    return { id: turn.id, role: 'assistant', parts: received, metadata: { turnId: turn.id, copyText: '' } }
  }
  // False flags become undefined, so the metadata marks only what did happen. The timestamp is the
  // time of completion, while a prompt carries that of its submission.
  return {
    id: turn.id,
    role: 'assistant',
    parts: assistantParts(turn, variant, closed),
    metadata: {
      author: turn.author && { ...turn.author },
      turnId: turn.id,
      timestampMs: turn.completionStats?.completedAtMs,
      copyText: turnDisplayText(turn),
      completionStats: turn.completionStats,
      fileChanges: turn.fileChanges ?? undefined,
      stopped: turn.stopped || undefined,
      stoppedByClosing: turn.stoppedByClosing || undefined,
      failed: turn.failed || undefined,
      error: turn.error,
    },
  }
}
