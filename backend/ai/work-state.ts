import { STOPPED } from '@shared/ai/held-prompts.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import type { AgentRunOutcome } from '@shared/ai/thread-work.ts'
import type { TurnAuthor } from '@shared/ai/turn-origins.ts'
import { turnText, worksInBackground } from './read-view.ts'
import type { ThreadRecord } from './thread-record.ts'

export type ThreadState =
  /** A turn is running. Its agent may have asked the person something. */
  | 'works'
  /** The agent has ended its turn only to wait for its own background command, for a monitor or for an agent that it called. */
  | 'waits'
  /** A question from before Orvo was restarted is still open. */
  | 'asks'
  /** The person has stopped the thread, and has done nothing in it since. */
  | 'stopped'
  /** An agent or a time limit has stopped the thread. */
  | 'halted'
  | 'rests'

export type Starter =
  | 'person'
  /** The thread's queue, or its goal. */
  | 'thread'
  /** The thread's agent goes on by itself, for example because its background command has ended. */
  | 'agent'
  /** Agents of other threads, and monitors. */
  | 'others'

const MAY_BEGIN: Record<ThreadState, readonly Starter[]> = {
  works: [],
  waits: ['person', 'thread', 'agent', 'others'],
  asks: ['person', 'agent'],
  stopped: ['person'],
  halted: ['person', 'thread', 'others'],
  rests: ['person', 'thread', 'agent', 'others'],
}

/**
 * Told to agents whose end is awaited. Only the agent knows if it waits for a background command: a build ends, but a server runs
 * for ever.
 */
export const WAITING_NOTE =
  'If you can only wait for something that runs in the background, such as a build or another agent, end your answer with the ' +
  'line "WAITING": you are told when that has ended.'
export function saysItWaits({ turns }: AiSessionView): boolean {
  const answer = turns.findLast(({ role }) => role === 'assistant')
  // Some agents set the line in bold, or name the goal in it. A word at the end of a sentence belongs to the answer itself.
  return (
    !!answer &&
    !answer.stopped &&
    /^\W*(?:GOAL )?WAITING\W*$/.test(turnText(answer).trimEnd().split('\n').at(-1)!)
  )
}

interface Around {
  isAgentRunning(): boolean
  hasMonitors(): boolean
}

/** Tells what a thread does, and who may begin a turn in it. All that starts agents or awaits their work asks here. */
export class WorkState {
  private turn: Promise<void> | undefined
  /** Why the running turn was cancelled: the thread was stopped, or the person sent a steering prompt. */
  cut: 'stop' | 'steer' | undefined
  private readonly watchers = new Set<() => void>()

  constructor(
    private readonly record: ThreadRecord,
    private readonly around: Around,
  ) {}

  get state(): ThreadState {
    const { details, view } = this.record
    if (this.turn) return 'works'
    if (details.stopped) return details.stopped === 'byOthers' ? 'halted' : 'stopped'
    if (hasPendingInput(view)) return 'asks'
    // Some agents don't report their sub-agents, so a running agent is believed that it waits for one.
    const canBeWoken = this.hasBackgroundWork || this.around.isAgentRunning()
    return saysItWaits(view) && canBeWoken ? 'waits' : 'rests'
  }
  get isWorking(): boolean {
    return this.turn !== undefined
  }
  /** True while something is known to run that may wake the agent. */
  get hasBackgroundWork(): boolean {
    const { view } = this.record
    return (
      worksInBackground(view) || view.agentRuns.some(({ outcome }) => !outcome) || this.around.hasMonitors()
    )
  }
  mayBegin(who: Starter): boolean {
    return MAY_BEGIN[this.state].includes(who)
  }
  /** Returns why a prompt has to wait for the person: they have stopped the thread, and somebody else has written the prompt. */
  findStop(author: TurnAuthor | undefined): string | undefined {
    const isForPerson = !author || author.kind === 'user' || (author.kind === 'orvo' && author.onBehalfOfUser)
    return this.record.details.stopped === true && !isForPerson ? STOPPED : undefined
  }

  /** Runs a turn, and then `next` with its result. */
  run<Result>(turn: () => Promise<Result>, next: (result: Result) => Promise<void>): void {
    this.cut = undefined
    this.turn = this.perform(turn, next)
    this.look()
  }
  private async perform<Result>(
    turn: () => Promise<Result>,
    next: (result: Result) => Promise<void>,
  ): Promise<void> {
    // Lets `turn` be set first, because the turn asks for the state.
    await Promise.resolve()
    const result = await turn().finally(() => (this.turn = this.cut = undefined))
    await next(result)
    this.look()
  }
  stop(isByPerson: boolean): void {
    this.record.details.stopped = isByPerson || this.record.details.stopped === true ? true : 'byOthers'
    this.look()
  }
  /** Called when the person does something in the thread, or a prompt begins a turn there. */
  release(): void {
    delete this.record.details.stopped
  }

  async whenIdle(): Promise<void> {
    await this.turn
  }
  /** Resolves when the agent has done all that it was told, and also doesn't wait for anything. */
  async whenOver(): Promise<Exclude<AgentRunOutcome, 'timedOut'>> {
    for (let { state } = this; state === 'works' || state === 'waits'; { state } = this)
      await (this.turn ?? new Promise<void>(resolve => this.watchers.add(resolve)))
    return this.outcome
  }
  /** Called when something has changed that decides if the agent still waits. */
  look(): void {
    for (const look of this.watchers) look()
    this.watchers.clear()
  }
  get outcome(): Exclude<AgentRunOutcome, 'timedOut'> {
    const { details, view } = this.record
    const answer = view.turns.findLast(({ role }) => role === 'assistant')
    // An agent that can't be woken any more leaves its work unfinished, unless the person is asked how it goes on.
    if (details.stopped || answer?.stopped || (saysItWaits(view) && !view.nextStep?.blocked)) return 'stopped'
    return view.status === 'error' ? 'failed' : 'done'
  }
}
