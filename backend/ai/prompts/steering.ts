import { STOPPED } from '@shared/ai/held-prompts.ts'
import type { AiMode } from '@shared/ai-modes.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { hasPendingInput } from '@shared/ai/session-status.ts'
import type { AgentKnowledge } from './agent-knowledge.ts'
import { isCommand } from './build-prompt.ts'
import type { ThreadAgent } from '../thread-agent.ts'
import type { ThreadQueue } from './thread-queue.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { continueTurn } from '../transcript.ts'
import { keepUntold } from './untold-prompts.ts'

/**
 * Adds prompts to the running turn, as in the agent's own terminal. An agent that doesn't support that has to be interrupted instead.
 *
 * An added prompt is listed as being sent until the agent has come to it: when its tool call has ended, or when it begins to write.
 * Then the prompt moves into the transcript, above what the agent does next.
 */
export class Steering {
  private sending: Promise<void> | undefined
  private readonly taken = new Set<QueuedPrompt>()

  constructor(
    private readonly record: ThreadRecord,
    private readonly agent: ThreadAgent,
    private readonly queue: ThreadQueue,
    private readonly knowledge: AgentKnowledge,
    private readonly turn: { mode(): AiMode; isStopped(): boolean },
  ) {}

  /** Tells if the agent takes the next steering prompt within its turn. Otherwise, the turn has to be interrupted. */
  get isPossible(): boolean {
    const next = this.queue.nextSteer
    return this.agent.session?.takesSteering === true && (next?.mode ?? this.turn.mode()) === this.turn.mode()
  }
  /** Called whenever a steering prompt was written, or the agent has done something. */
  look(): void {
    const { session } = this.agent
    if (!session?.isInTurn) return
    if (session.isBetweenSteps) this.show()
    // While the agent asks the person something, it would get the prompt only after its turn.
    if (this.sending || !this.queue.nextSteer || !this.isPossible || hasPendingInput(this.record.view)) return
    const prompt = this.queue.takeSteer()
    if (!prompt) return
    const { availableCommands } = this.record.view
    // A command such as "/review" can't join a turn. In the agent's own terminal, it waits for the end of the turn, too.
    if (isCommand(prompt.modelText ?? prompt.text, availableCommands))
      return this.queue.giveBack({ ...prompt, kind: 'queue' })
    this.sending = this.send(prompt).finally(() => {
      this.sending = undefined
      this.look()
    })
  }
  private async send(prompt: QueuedPrompt): Promise<void> {
    const { agent, record } = this
    record.change(view => (view.dispatchingPrompts = [...view.dispatchingPrompts, prompt]))
    // Lets the person's answer to a request go first.
    await new Promise(setImmediate)
    try {
      const session = agent.session!
      const blocks = await this.knowledge.buildAlone(session, prompt, this.turn.mode())
      if (await session.steer(blocks)) this.taken.add(prompt)
    } catch (error) {
      console.warn('[ai] a prompt could not be added to the running turn:', error)
    }
    if (!this.taken.has(prompt)) this.giveBack(prompt, 'queue')
  }
  private giveBack(prompt: QueuedPrompt, kind: QueuedPrompt['kind']): void {
    this.record.change(
      view => (view.dispatchingPrompts = view.dispatchingPrompts.filter(one => one !== prompt)),
    )
    // After "Stop", the prompt waits until the person sends it.
    this.queue.giveBack({ ...prompt, kind, ...(this.turn.isStopped() && { dispatchError: STOPPED }) })
  }
  /** Called before an event of the agent is added to the transcript. */
  hear({ kind }: AiSessionEvent): void {
    // An agent that writes has read what was added, even if a command of it still runs: Codex goes on while it waits for one.
    if (kind === 'text-delta' || kind === 'reasoning-delta') this.show()
  }
  private show(): void {
    const { currentStreamingReasoningSegmentId: thought, currentStreamingTextSegmentId: text } =
      this.record.view
    if (!this.taken.size || thought || text) return
    for (const prompt of this.taken) {
      continueTurn(this.record, prompt)
      const { id: turnId } = this.record.view.turns.at(-1)!
      keepUntold(this.record, turnId, prompt)
    }
    this.taken.clear()
  }
  /** Called when the turn has ended. Prompts that the agent hasn't come to begin the next one. */
  async end(): Promise<void> {
    await this.sending
    for (const prompt of [...this.taken].toReversed()) this.giveBack(prompt, 'steer')
    this.taken.clear()
  }
}
