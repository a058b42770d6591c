import { FROM_LESS_FREE, UNSAVED } from '@shared/ai/held-prompts.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { type isByPerson, writingThread } from '@shared/ai/turn-origins.ts'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import type { QueueAction } from '@shared/contract/ai.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import { dropPendingInput } from '../requests/pending-input.ts'
import {
  changeQueue,
  closePrompt,
  correctPrompt,
  enqueue,
  findNext,
  holdBack,
  joinSteers,
  pickForTurn,
  releaseAfterEdit,
  releaseHeld,
  type StoreFiles,
  waitsForBudget,
  type Origin,
} from './change-queue.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { LEAST_RIGHTS, mayDoMore, type Rights } from '../thread-rights.ts'
import { correctHistory, type TurnStart } from '../transcript.ts'
import type { WorkState } from '../work-state.ts'

export interface QueueHost {
  storeFiles: StoreFiles
  /** Returns what the agent of another thread may do now. Null if that thread was deleted. */
  findRights(threadId: string): Rights | null
}
/** The turns of the thread that has the queue. */
interface Turns {
  work: Pick<WorkState, 'isWorking' | 'mayBegin'>
  begin(prompt: QueuedPrompt, start: TurnStart): void
  /** Cancels the running turn, so that the next prompt is sent. */
  steer(): void
  /** Called when no prompt can be sent, so that the thread works on its goal again. */
  continueGoal(): void
  findSpentBudget(): AiUsageBudgetBlock | null
}

/**
 * The prompts that wait in a thread. Whether an automation's or another agent's prompt may begin is checked when it is sent, because
 * the person may have given the thread's agent more rights since the prompt was written.
 */
export class ThreadQueue {
  /** Prompts that were removed, for "Undo". Each with the id of the prompt that followed it. */
  private readonly removed = new Map<string, { prompt: QueuedPrompt; beforeId: string | null }>()

  constructor(
    private readonly record: ThreadRecord,
    private readonly host: QueueHost,
    private readonly turns: Turns,
  ) {}

  private get prompts(): readonly QueuedPrompt[] {
    return this.record.view.queuedPrompts
  }
  /** A new list is also sent to the pages. */
  private set prompts(next: readonly QueuedPrompt[]) {
    this.record.change(view => (view.queuedPrompts = [...next]))
  }
  /** True if a prompt waits that isn't held back for the person. */
  get isWaiting(): boolean {
    return this.prompts.some(({ dispatchError }) => !dispatchError)
  }

  add(prompt: QueuedPrompt, isNext?: boolean): void {
    this.prompts = enqueue(this.prompts, prompt, isNext)
  }
  /** Removes a prompt that couldn't be used. It can't be restored. */
  drop(prompt: QueuedPrompt): void {
    this.prompts = this.prompts.filter(one => one !== prompt)
  }
  hold(why: string): void {
    if (this.prompts.length) this.prompts = holdBack(this.prompts, why)
  }
  /** Releases prompts that were held back after a failure, Stop or a restart: all of them, or only the person's own. */
  release(isWanted?: typeof isByPerson): void {
    if (!this.prompts.some(({ dispatchError }) => dispatchError)) return
    this.prompts = releaseHeld(this.prompts, isWanted)
    this.judge()
  }
  /** Sends what a spent budget has held back. Called when budgets have changed or begun anew. */
  continuePaid(): void {
    if (this.prompts.some(waitsForBudget)) this.continue()
  }

  /**
   * Returns why only the person can send a prompt, or undefined if it can be sent. An agent mustn't have another one do what it
   * would have to ask for itself.
   */
  findRefusal({ author, isAgreed }: QueuedPrompt): string | undefined {
    const writer = writingThread(author)
    if (!writer || isAgreed) return undefined
    const { details, view } = this.record
    // Settings that the person has changed during a turn apply to the next one.
    const next = { details, view: { ...view, ...view.pendingSettings } }
    return mayDoMore(next, this.host.findRights(writer) ?? LEAST_RIGHTS) ? FROM_LESS_FREE : undefined
  }
  /** Holds back the prompts that only the person can send, and those that the budget doesn't allow now. */
  private judge(): void {
    if (!this.isWaiting && !this.prompts.some(waitsForBudget)) return
    const isSpent = this.turns.findSpentBudget() !== null
    this.prompts = this.prompts.map(prompt => {
      const { dispatchError: before, ...rest } = prompt
      const overBudget = isSpent && !prompt.mayExceedBudget ? BUDGET_SPENT : undefined
      const known = waitsForBudget(prompt) ? undefined : before
      const dispatchError = known ?? this.findRefusal(prompt) ?? overBudget
      if (dispatchError === before) return prompt
      return dispatchError ? { ...rest, dispatchError } : rest
    })
  }
  /** The next prompt, if it steers the running turn. */
  get nextSteer(): QueuedPrompt | undefined {
    const next = findNext(this.prompts)
    return next?.kind === 'steer' ? next : undefined
  }
  /** Removes the next steering prompt from the queue to add it to the running turn. Undefined if it has to wait for the person. */
  takeSteer(): QueuedPrompt | undefined {
    this.judge()
    const { nextSteer } = this
    if (nextSteer) this.drop(nextSteer)
    return nextSteer
  }
  /** Puts a prompt first that the running turn didn't take. */
  giveBack(prompt: QueuedPrompt): void {
    this.prompts = [prompt, ...this.prompts]
  }
  /** Cancels the running turn after one of its steps, if a steering prompt can be sent. */
  steerAfterStep(): void {
    if (!this.nextSteer) return
    this.judge()
    if (this.nextSteer) this.turns.steer()
  }
  /** Begins a turn with the next prompt that can be sent, if the thread is free. */
  continue(): void {
    if (!this.turns.work.mayBegin('thread')) return
    this.judge()
    const joined = joinSteers(this.prompts)
    if (joined !== this.prompts) this.prompts = joined
    const prompt = findNext(this.prompts)
    if (prompt) return this.turns.begin(prompt, { queueKind: prompt.kind, recordHistory: false })
    if (this.isWaiting) this.hold(UNSAVED)
    this.turns.continueGoal()
  }

  /** Changes the queue for the person, or for the agent that `from` names. */
  change(action: QueueAction, from?: Origin): void {
    if (action.kind === 'restore') return this.restore(action.id)
    const { prompts } = this
    const at = prompts.findIndex(({ id }) => id === action.id)
    if (action.kind === 'remove' && at >= 0)
      this.removed.set(action.id, {
        prompt: closePrompt(prompts[at]!),
        beforeId: prompts[at + 1]?.id ?? null,
      })
    const isSent = action.kind === 'steer' || action.kind === 'resend'
    const spent = isSent ? this.turns.findSpentBudget() : null
    if (spent?.action === 'block') throw new Error(BUDGET_SPENT)
    const waiting = isSent ? releaseHeld(prompts) : prompts
    const queue = changeQueue(waiting, action, this.host.storeFiles, from)
    const chosen = queue.find(({ id }) => id === action.id)
    if (chosen && spent) chosen.mayExceedBudget = true
    this.record.change(view => {
      view.queuedPrompts = queue
      if (chosen && !isSent) correctHistory(view, prompts[at]!, chosen)
    })
    if (!isSent && action.kind !== 'move') this.continueAfterEdit()
    if (!chosen || !isSent) return
    // Without a running turn, "steer" just sends the prompt, in place of answers to an ended agent's questions.
    if (!this.turns.work.isWorking) {
      dropPendingInput(this.record)
      const next = pickForTurn(queue, chosen.id)
      this.prompts = next.queue
      this.turns.begin(next.prompt, { queueKind: 'queue', recordHistory: false })
    }
    // The person sends a queued prompt now, so it interrupts the running turn.
    else if (action.kind === 'steer') this.turns.steer()
  }
  private restore(id: string): void {
    const { beforeId, prompt } = this.removed.get(id) ?? {}
    if (!prompt) throw new Error('This prompt is gone.')
    this.removed.delete(id)
    // Without a running turn, the restored prompt would be sent at once.
    const waiting = this.turns.work.isWorking ? [prompt] : holdBack([prompt], 'You had taken it back.')
    const move = { kind: 'move', id, beforeId: beforeId ?? null } as const
    this.prompts = changeQueue([...this.prompts, ...waiting], move, () => [])
    this.continueAfterEdit()
  }
  /** Stores the draft of a prompt that is being edited. Null cancels the edit. Meanwhile, the prompt keeps its place. */
  correct(id: string, correction: string | null): void {
    this.prompts = correctPrompt(this.prompts, id, correction)
    if (correction === null) this.continueAfterEdit()
  }
  /**
   * Ends the editing of a prompt because its page was closed. The prompt stays in editing if the person had changed its text, or
   * if it is held back.
   */
  close(id: string): void {
    const prompt = this.prompts.find(one => one.id === id)
    if (prompt?.correction === '' && !prompt.dispatchError) this.correct(id, null)
  }
  private continueAfterEdit(): void {
    if (!this.prompts.some(({ dispatchError }) => dispatchError === UNSAVED)) return
    this.prompts = releaseAfterEdit(this.prompts)
    this.continue()
  }
}
