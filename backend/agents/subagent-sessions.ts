import { type SessionUpdate, StateUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSubagent } from '@shared/ai/session-records.ts'
import type { SecretFilter } from '../hide-secrets.ts'
import { contentText } from './tool-texts.ts'
import { UpdateTranslator } from './translate-updates.ts'

type SubagentUpdate = Extract<SessionUpdate, { sessionUpdate: 'subagent_update' }>

/** A message between sub-agents. It may come in pieces, also before the agent names its sender. */
interface Message {
  text: string
  sender?: string | null
  isAnnounced: boolean
}
interface Subagent {
  translator: UpdateTranslator
  isRunning: boolean
  canCancel: boolean
  messages: Map<string, Message>
  /** Id of the message that is being written. Its last letters may be the beginning of a secret, so they wait for the next ones. */
  writing?: string
}

/** Returns a sub-agent's state. Undefined if it hasn't changed. A sub-agent without a known state counts as idle. */
function toState(state: SubagentUpdate['state']): AiSubagent['state'] | undefined {
  if (state === undefined) return undefined
  if (state && StateUpdate.isRunning(state)) return { kind: 'running' }
  if (state && StateUpdate.isRequiresAction(state)) return { kind: 'requiresAction' }
  const stopReason = state && StateUpdate.isIdle(state) ? state.stopReason : null
  return { kind: 'idle', failed: stopReason === 'error', stopReason }
}

/** The sub-agents of an agent's session. Each has a session of its own, whose updates come over the same connection. */
export class SubagentSessions {
  private readonly known = new Map<string, Subagent>()

  constructor(
    private readonly tell: (event: AiSessionEvent) => void,
    private readonly secrets: SecretFilter,
    private readonly maxWritten: number,
  ) {}

  has(sessionId: unknown): boolean {
    return this.known.has(sessionId as string)
  }
  translator(sessionId: string): UpdateTranslator | undefined {
    return this.known.get(sessionId)?.translator
  }
  get isRunning(): boolean {
    return [...this.known.values()].some(({ isRunning }) => isRunning)
  }
  /** Returns the running sub-agents that can be cancelled one by one. */
  listCancellable(): string[] {
    return [...this.known].flatMap(([id, { canCancel, isRunning }]) => (canCancel && isRunning ? [id] : []))
  }

  /** Notes that an agent has a new sub-agent, or what has changed about one. */
  note(news: Omit<SubagentUpdate, 'sessionUpdate'>): void {
    const { capabilities, description, sessionId, state, title } = news
    const subagent = this.add(sessionId)
    const now = toState(state)
    if (now) subagent.isRunning = now.kind !== 'idle'
    if (capabilities !== undefined) subagent.canCancel = !!capabilities?.cancel
    if (now?.kind === 'idle') {
      this.finishMessage(sessionId)
      subagent.translator.reset()
    }
    const { canCancel } = subagent
    this.tell({ kind: 'subagent', sessionId, title, description, canCancel, ...(now && { state: now }) })
  }
  add(sessionId: string): Subagent {
    const known = this.known.get(sessionId)
    if (known) return known
    const tell = (event: AiSessionEvent) => this.tell({ kind: 'subagent-update', sessionId, event })
    const translator = new UpdateTranslator(tell, this.secrets, this.maxWritten)
    const subagent: Subagent = { translator, isRunning: false, canCancel: false, messages: new Map() }
    this.known.set(sessionId, subagent)
    return subagent
  }

  /** Called when the agent's process has ended, and its sub-agents with it. */
  end(): void {
    const state = { state: 'idle', stopReason: 'cancelled' } as const
    for (const [sessionId, { isRunning }] of this.known) if (isRunning) this.note({ sessionId, state })
  }

  /** Handles an update from a sub-agent's own session. */
  hear(sessionId: string, update: SessionUpdate): void {
    const { messages, translator, writing } = this.known.get(sessionId)!
    const isNextPiece = update.sessionUpdate === 'session_message_chunk' && update.messageId === writing
    if (!isNextPiece) this.finishMessage(sessionId)
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
      case 'tool_call':
      case 'tool_call_update':
        return translator.translate(update)
      case 'session_message': {
        const { content, messageId, senderSessionId } = update
        const before = messages.get(messageId)
        const text =
          content === undefined ? (before?.text ?? '') : (content ?? []).map(contentText).join('\n\n')
        const sender = senderSessionId === undefined ? before?.sender : senderSessionId
        messages.set(messageId, { text, sender, isAnnounced: true })
        return this.show(sessionId, messageId, text)
      }
      case 'session_message_chunk': {
        const { content, messageId } = update
        const message = messages.get(messageId) ?? { text: '', isAnnounced: false }
        const text = message.text + contentText(content)
        messages.set(messageId, { ...message, text })
        this.known.get(sessionId)!.writing = messageId
        return this.show(sessionId, messageId, text.slice(0, text.length - this.secrets.countOpen(text)))
      }
      default:
    }
  }
  private finishMessage(sessionId: string): void {
    const subagent = this.known.get(sessionId)!
    const { messages, writing } = subagent
    subagent.writing = undefined
    if (writing) this.show(sessionId, writing, messages.get(writing)!.text)
  }
  /** Shows a message to a sub-agent. Messages that it sends are shown at the agent that gets them. */
  private show(sessionId: string, messageId: string, shown: string): void {
    const { messages, translator } = this.known.get(sessionId)!
    const { isAnnounced, sender } = messages.get(messageId)!
    if (!isAnnounced || sender === sessionId) return
    translator.finishText()
    const message = { messageId, text: this.secrets.clean(shown), ...(sender && { peerSessionId: sender }) }
    this.tell({ kind: 'subagent-update', sessionId, event: { kind: 'session-message', ...message } })
  }
}
