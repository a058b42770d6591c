import type { SessionUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSubagent } from '@shared/ai/session-records.ts'
import type { SecretFilter } from './hide-secrets.ts'
import { contentText } from './tool-texts.ts'
import { UpdateTranslator } from './translate-updates.ts'

type SubagentUpdate = Extract<SessionUpdate, { sessionUpdate: 'subagent_update' }>

interface Subagent {
  translator: UpdateTranslator
  isRunning: boolean
  canCancel: boolean
  /** The messages that it got, by id. They may come in pieces. */
  messages: Map<string, string>
}

/** Returns a sub-agent's state. Undefined if the agent doesn't know it. */
function toState(state: SubagentUpdate['state']): AiSubagent['state'] | undefined {
  if (state?.state === 'running') return { kind: 'running' }
  if (state?.state === 'requires_action') return { kind: 'requiresAction' }
  if (state?.state !== 'idle') return undefined
  const { stopReason } = state as { stopReason?: string | null }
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
  note({ capabilities, description, sessionId, state, title }: SubagentUpdate): void {
    const subagent = this.add(sessionId)
    const now = toState(state)
    if (now) subagent.isRunning = now.kind !== 'idle'
    if (capabilities !== undefined) subagent.canCancel = !!capabilities?.cancel
    if (now?.kind === 'idle') subagent.translator.reset()
    const { canCancel } = subagent
    this.tell({ kind: 'subagent', sessionId, title, description, canCancel, ...(now && { state: now }) })
  }
  add(sessionId: string): Subagent {
    const known = this.known.get(sessionId)
    if (known) return known
    const tell = (event: AiSessionEvent) => this.tell({ kind: 'subagent-update', sessionId, event })
    const translator = new UpdateTranslator(tell, this.secrets, this.maxWritten)
    const subagent = { translator, isRunning: false, canCancel: false, messages: new Map<string, string>() }
    this.known.set(sessionId, subagent)
    return subagent
  }

  /** Handles an update from a sub-agent's own session. */
  hear(sessionId: string, update: SessionUpdate): void {
    const { messages, translator } = this.known.get(sessionId)!
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
      case 'agent_thought_chunk':
      case 'tool_call':
      case 'tool_call_update':
        return translator.translate(update)
      case 'session_message': {
        const { content, messageId, senderSessionId } = update
        if (senderSessionId === sessionId) return
        const text = content?.map(contentText).join('\n\n') ?? messages.get(messageId) ?? ''
        return this.receive(sessionId, messageId, text, senderSessionId)
      }
      case 'session_message_chunk': {
        const { content, messageId } = update
        const before = messages.get(messageId)
        if (before !== undefined) this.receive(sessionId, messageId, before + contentText(content))
        return
      }
      default:
    }
  }
  private receive(sessionId: string, messageId: string, text: string, peerSessionId?: string | null): void {
    const { messages, translator } = this.known.get(sessionId)!
    messages.set(messageId, text)
    translator.finishText()
    const message = { messageId, text: this.secrets.clean(text), ...(peerSessionId && { peerSessionId }) }
    this.tell({ kind: 'subagent-update', sessionId, event: { kind: 'session-message', ...message } })
  }
}
