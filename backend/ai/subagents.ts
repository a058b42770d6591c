import { createAiSession } from '@shared/ai/create-session.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { AiSession, AiToolCall, AiTurn } from '@shared/ai/session-records.ts'
import type { AiSubagent } from '@shared/ai/session-records.ts'
import type { ThreadRecord } from './thread-record.ts'
import { isPrompt } from './turns.ts'

/**
 * How long changes of sub-agents are collected before they are sent, because each time a sub-agent's whole transcript is sent.
 */
const TELL_MS = 400
const MAX_OUTPUT = 2000
const MAX_ITEMS = 200

interface Child {
  session: AiSession
  record: AiSubagent
  /** The sub-agent as the page gets it. Dropped with each change, and made anew when needed. */
  shown?: AiSubagent
}

/** Returns the title and the type of a sub-agent, which are in the tool call that started it. */
function describeCall(call: AiToolCall | undefined): Pick<AiSubagent, 'title' | 'description'> {
  try {
    const input = JSON.parse(call?.input ?? '') as Record<string, unknown>
    const text = (key: string) => (typeof input[key] === 'string' ? input[key] : null)
    return { title: text('description') ?? call?.displayName ?? null, description: text('subagent_type') }
  } catch {
    return { title: call?.displayName ?? call?.name ?? null }
  }
}
const shorten = (event: AiSessionEvent): AiSessionEvent =>
  'output' in event && typeof event.output === 'string' && event.output.length > MAX_OUTPUT
    ? { ...event, output: `${event.output.slice(0, MAX_OUTPUT)}…` }
    : event

/** Sub-agents that the thread's agent has started in the running turn. Each has a transcript of its own. */
export class Subagents {
  private readonly children = new Map<string, Child>()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly record: ThreadRecord) {}

  hear(sessionId: string, event: AiSessionEvent): void {
    const child = this.children.get(sessionId) ?? this.add(sessionId)
    reduceSessionEvent(child.session, shorten(event))
    delete child.shown
    this.tellLater()
  }
  private add(sessionId: string): Child {
    const { provider, cwd, turns } = this.record.view
    const session = createAiSession(provider, cwd, '', sessionId)
    const answer: AiTurn = { id: `sub-${sessionId}`, role: 'assistant', streaming: true, items: [] }
    session.turns = [answer]
    const items = turns.findLast(({ role }) => role === 'assistant')?.items ?? []
    const item = items.find(known => known.kind === 'tool' && known.call.id === sessionId)
    const now = Date.now()
    const record: AiSubagent = {
      sessionId,
      ...describeCall(item?.kind === 'tool' ? item.call : undefined),
      state: { kind: 'running' },
      canCancel: true,
      announcedAtMs: now,
      stateChangedAtMs: now,
      anchorTurnId: turns.findLast(isPrompt)?.id,
    }
    const child = { session, record }
    this.children.set(sessionId, child)
    return child
  }

  /** Agents can only cancel everything at once. So the step is interrupted, and the agent told to continue without this one. */
  askToStop(id: string): AiPromptRequest {
    const running = [...this.children.values()].filter(({ record }) => record.state?.kind === 'running')
    const stopped = running.find(({ record }) => record.sessionId === id)
    if (!stopped) throw new Error('This sub-agent has ended already.')
    const text = `Stop the sub-agent “${stopped.record.title ?? 'sub-agent'}” and go on without it.`
    const others =
      ' The other sub-agents had to be interrupted with it: let them go on where you still need them.'
    const prompt = running.length > 1 ? text + others : text
    return { prompt, displayText: text, queuePolicy: 'interrupt', recordHistory: false }
  }
  /** Marks a sub-agent as ended, because the tool call that started it has ended. */
  noteEnd(toolId: string, failed: boolean): void {
    this.settle(toolId, { kind: 'idle', failed })
  }
  /** Marks all sub-agents as ended, because the turn that started them is over. */
  end(isCut: boolean): void {
    for (const id of this.children.keys())
      this.settle(id, { kind: 'idle', ...(isCut && { stopReason: 'cancelled' }) })
    this.tell()
    this.children.clear()
  }
  private settle(id: string, state: NonNullable<AiSubagent['state']>): void {
    const child = this.children.get(id)
    if (child?.record.state?.kind !== 'running') return
    reduceSessionEvent(child.session, { kind: 'turn-complete', inputTokens: 0, outputTokens: 0, costUsd: 0 })
    child.record = { ...child.record, state, stateChangedAtMs: Date.now() }
    delete child.shown
    this.tellLater()
  }

  private tellLater(): void {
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
