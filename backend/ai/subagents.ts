import { createAiSession } from '@shared/ai/create-session.ts'
import { newMessageId, newSegmentId } from '@shared/ai/ids.ts'
import { cutTurn, reduceSessionEvent, withLastAssistantTurn } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSession, AiSubagent, AiTurnItem } from '@shared/ai/session-records.ts'
import { turnFileChanges } from '@shared/ai/turn-file-changes.ts'
import type { ThreadRecord } from './thread-record.ts'
import { isPrompt } from './read-view.ts'

/**
 * How long changes of sub-agents are collected before they are sent, because each time a sub-agent's whole transcript is sent.
 */
const TELL_MS = 400
const MAX_OUTPUT = 2000
const MAX_ITEMS = 200

type Message = Extract<AiSessionEvent, { kind: 'session-message' }>
interface Child {
  session: AiSession
  record: AiSubagent
  /** The sub-agent as the page gets it. Dropped with each change, and made anew when needed. */
  shown?: AiSubagent
}

const shorten = (event: AiSessionEvent): AiSessionEvent =>
  'output' in event && typeof event.output === 'string' && event.output.length > MAX_OUTPUT
    ? { ...event, output: `${event.output.slice(0, MAX_OUTPUT)}…` }
    : event
const toItem = ({ messageId, peerSessionId, text }: Omit<Message, 'kind'>): AiTurnItem => ({
  kind: 'session-message',
  message: {
    messageId,
    peerSessionId,
    direction: 'received',
    segment: { id: newSegmentId(), text, streaming: false },
  },
})

/** Sub-agents that the thread's agent has started. Each has a transcript of its own. */
export class Subagents {
  private readonly children = new Map<string, Child>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly record: ThreadRecord) {}

  hear(sessionId: string, event: AiSessionEvent): void {
    const child = this.children.get(sessionId) ?? this.add(sessionId)
    if (event.kind === 'session-message') this.receive(child.session, event)
    else reduceSessionEvent(child.session, shorten(event))
    this.changed(child)
  }
  /** Notes what the agent tells about a sub-agent. */
  note({ kind: _, state, ...news }: Extract<AiSessionEvent, { kind: 'subagent' }>): void {
    const child = this.children.get(news.sessionId) ?? this.add(news.sessionId)
    const { description = child.record.description, title = child.record.title } = news
    child.record = { ...child.record, ...news, description, title }
    if (state) this.change(child, state)
    this.changed(child)
  }
  private add(sessionId: string): Child {
    const { provider, cwd, subagents } = this.record.view
    // After a restart, the agent may give more work to a sub-agent from before.
    const before = subagents.find(known => known.sessionId === sessionId)
    const session = createAiSession(provider, cwd, '', sessionId)
    session.turns = [...(before?.transcript?.turns ?? [])]
    const times = { announcedAtMs: Date.now(), stateChangedAtMs: Date.now() }
    const child = { session, record: { title: null, canCancel: false, ...times, ...before, sessionId } }
    this.children.set(sessionId, child)
    return child
  }
  /** Shows what a sub-agent was asked. A message that comes in pieces is replaced by its longer text. */
  private receive(session: AiSession, message: Message): void {
    const isSame = (item: AiTurnItem) =>
      item.kind === 'session-message' && item.message.messageId === message.messageId
    withLastAssistantTurn(session, turn => {
      const known = turn.items.findIndex(isSame)
      return { ...turn, items: turn.items.toSpliced(known < 0 ? Infinity : known, 1, toItem(message)) }
    })
  }

  /** Called at the end of a turn. If the agent was stopped or has failed, its sub-agents were stopped, too. */
  end(isCut: boolean): void {
    if (isCut)
      for (const child of this.children.values())
        this.change(child, { kind: 'idle', stopReason: 'cancelled' })
    this.tell()
  }
  private change(child: Child, state: NonNullable<AiSubagent['state']>): void {
    const { record, session } = child
    const before = record.state?.kind ?? 'idle'
    if (before === state.kind) return
    const now = Date.now()
    child.record = { ...record, state, stateChangedAtMs: now }
    this.changed(child)
    if (before === 'idle') {
      const anchorTurnId = this.record.view.turns.findLast(isPrompt)?.id
      child.record = { ...child.record, announcedAtMs: now, anchorTurnId }
      session.turns.push({ id: newMessageId(), role: 'assistant', streaming: true, items: [] })
    }
    if (state.kind !== 'idle') return
    reduceSessionEvent(session, { kind: 'turn-complete', inputTokens: 0, outputTokens: 0, costUsd: 0 })
    withLastAssistantTurn(session, turn => {
      const ended = state.stopReason === 'cancelled' ? cutTurn(turn) : turn
      return { ...ended, fileChanges: turnFileChanges(ended) }
    })
    if (!state.failed && state.stopReason !== 'cancelled') this.report(child)
  }
  /** Shows in the thread what a sub-agent has found. That is what it wrote last. */
  private report({ record: { sessionId }, session }: Child): void {
    const { id, items } = session.turns.at(-1)!
    const said = items.findLast(item => item.kind === 'text')
    if (said?.kind !== 'text' || !said.segment.text.trim()) return
    const report = toItem({ messageId: `${id}-report`, peerSessionId: sessionId, text: said.segment.text })
    this.record.change(view =>
      withLastAssistantTurn(view, turn => {
        // Stands before the text that the agent is writing just now, and not in the middle of it.
        const last = turn.items.at(-1)
        const isWriting = last && 'segment' in last && last.segment.streaming
        const before = isWriting ? turn.items.findLastIndex(({ kind }) => kind !== last.kind) : Infinity
        return { ...turn, items: turn.items.toSpliced(before + 1, 0, report) }
      }),
    )
  }

  private changed(child: Child): void {
    delete child.shown
    this.timer ??= setTimeout(() => this.tell(), TELL_MS).unref()
  }
  private describe({ record, session }: Child): AiSubagent {
    const turns = session.turns.map(turn => ({ ...turn, items: turn.items.slice(-MAX_ITEMS) }))
    return { ...record, transcript: { turns, currentStreamingText: session.currentStreamingText } }
  }
  private tell(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (!this.children.size) return
    const now = [...this.children.values()].map(child => (child.shown ??= this.describe(child)))
    this.record.change(view => {
      const others = view.subagents.filter(({ sessionId }) => !this.children.has(sessionId))
      view.subagents = [...others, ...now]
    })
  }
}
