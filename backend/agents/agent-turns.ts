import type { SessionUpdate, StopReason } from '@agentclientprotocol/sdk'
import { AgentRefusal } from './agent-connection.ts'
import { contentText } from './tool-texts.ts'
import type { TurnUsage } from './turn-usage.ts'

/** The protocol's code for an error of the agent itself. */
const INTERNAL_ERROR = -32603
/**
 * After a silence of this length, work that an agent began by itself counts as done. Only silence can tell that if the agent
 * doesn't report it. Not while a tool runs or a question is open.
 */
const REST_MS = 10_000
/** The silence for agents that usually report the end of such work. They may think for long without a word. */
const LONG_REST_MS = 60_000
/** The silence after such work was stopped or has failed. It is shorter than the time after which a stopped agent is ended. */
const STOPPED_MS = 3000

export interface TurnEnd {
  reason: StopReason
  usage: TurnUsage | null
  /** True if the agent hasn't reported the end, but fell silent. */
  isGuessed?: true
}

/** A turn that the agent has ended as usual, although it reported a failure. */
export class FailedTurn extends AgentRefusal {
  constructor(
    reason: string,
    /** Tokens that the turn has used until it failed. They have to be paid all the same. */
    readonly usage: TurnUsage | null,
  ) {
    super(INTERNAL_ERROR, reason)
  }
}

/** Tells if an update begins new work. Others only add to earlier work, such as the output of a command. */
function isWork(update: SessionUpdate): boolean {
  const { sessionUpdate: kind } = update
  if (kind === 'tool_call') return true
  return (
    (kind === 'agent_message_chunk' || kind === 'agent_thought_chunk') && contentText(update.content) !== ''
  )
}
/** Returns the status that Codex adds to the session's title: "active", "idle", or "systemError" for a turn that has failed. */
function codexStatus({ _meta }: SessionUpdate): unknown {
  const { codex } = (_meta ?? {}) as { codex?: { threadStatus?: { type?: unknown } } }
  return codex?.threadStatus?.type
}
/**
 * Tells if an agent reports that its work is done. The protocol has no message for that, but Claude Code adds the work's origin to
 * its cost, and Codex has a status. In the draft of the next version, it is a state of the session.
 */
function isRest(update: SessionUpdate & { state?: unknown }): boolean {
  return !!update._meta?.['_claude/origin'] || codexStatus(update) === 'idle' || update.state === 'idle'
}

/**
 * Divides an agent's work into turns: one for each prompt, and one whenever it goes on by itself, for example when a background
 * command has ended. Work that comes between two turns waits for the next one.
 */
export class AgentTurns {
  isOpen = false
  private waiting: (() => void)[] = []
  /** Ends the turn that the agent has begun by itself. */
  private own: { end(end: TurnEnd): void; fail(error: Error): void } | undefined
  private hasBegun = false
  private reportsRest = false
  private isStopped = false
  private silence: NodeJS.Timeout | undefined
  /** Text of Codex since it reported that the turn has failed. Undefined as long as it hasn't. */
  private failure: string | undefined

  constructor(
    /** Asks for a turn, because the agent works without one. */
    private readonly ask: (() => void) | undefined,
    private readonly isBusy: () => boolean,
  ) {}

  /** True if the agent has begun something for which there was no turn yet. */
  get isWaiting(): boolean {
    return this.waiting.length > 0
  }
  /** Handles an update: at once, or as soon as a turn begins to which it can belong. */
  take(update: SessionUpdate, handle: () => void): void {
    // A text before the first turn is a greeting, for which no turn has to begin.
    const isGreeting = !this.hasBegun && update.sessionUpdate !== 'tool_call'
    if (this.isWaiting || (isWork(update) && !isGreeting)) this.within(handle)
    else handle()
  }
  /** Does something that belongs to a turn: at once, or as soon as one begins. */
  within(work: () => void): void {
    if (this.isOpen || !this.ask) return work()
    this.waiting.push(work)
    this.ask()
  }
  async run(work: () => Promise<TurnEnd>): Promise<TurnEnd> {
    this.isOpen = this.hasBegun = true
    this.isStopped = false
    this.failure = undefined
    const end = work()
    // If a held-back update throws, nothing waits for the end any more.
    end.catch(() => {})
    try {
      for (const begun of this.waiting.splice(0)) begun()
      return this.requireSuccess(await end)
    } finally {
      this.isOpen = false
      this.own = undefined
      clearTimeout(this.silence)
    }
  }
  /** Throws if Codex has failed. Without a network, or with a spent limit, it only says so and then ends as if it was done. */
  private requireSuccess(end: TurnEnd): TurnEnd {
    if (end.reason === 'end_turn' && this.failure !== undefined)
      throw new FailedTurn(this.failure.trim() || 'it gave no reason', end.usage)
    return end
  }
  /** Waits until the agent has done what it began by itself. */
  goOn(): Promise<TurnEnd> {
    return new Promise((end, fail) => {
      this.own = { end, fail }
      this.awaitSilence()
    })
  }
  hear(update: SessionUpdate): void {
    const status = codexStatus(update)
    if (status === 'systemError') this.failure = ''
    else if (status === 'active') this.failure = undefined
    if (this.failure !== undefined && update.sessionUpdate === 'agent_message_chunk')
      this.failure += contentText(update.content)
    const rests = isRest(update)
    this.reportsRest ||= rests
    if (rests) this.own?.end({ reason: 'end_turn', usage: null })
    else this.awaitSilence()
  }
  /** Called for everything that shows that the agent or one of its sub-agents still works. */
  awaitSilence(): void {
    clearTimeout(this.silence)
    if (!this.own) return
    const usual = this.reportsRest ? LONG_REST_MS : REST_MS
    const rest = () => {
      if (this.isBusy()) this.awaitSilence()
      else this.own?.end({ reason: 'end_turn', usage: null, isGuessed: true })
    }
    const isOver = this.isStopped || this.failure !== undefined
    this.silence = setTimeout(rest, isOver ? STOPPED_MS : usual)
  }
  stop(): void {
    this.isStopped = true
    this.awaitSilence()
  }
  /** Called when the agent's process has ended. */
  fail(error: Error): void {
    this.own?.fail(error)
  }
}
