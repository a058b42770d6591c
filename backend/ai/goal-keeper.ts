import { randomUUID } from 'node:crypto'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import type { ThreadGoal } from '@shared/ai/session-records.ts'
import { callAt } from '../call-at.ts'
import { whenConnected } from '../when-connected.ts'
import { goalInstructions, goalReminder, judgeGoal, retryGoal } from './thread-goal.ts'
import type { ThreadRecord } from './thread-record.ts'

const STATUS = { pause: 'paused', resume: 'active', end: 'ended' } as const

/** Keeps an agent at work on the thread's goal. After each turn, it prompts the agent to continue until the goal is reached. */
export class GoalKeeper {
  private cancelRetry = () => {}

  constructor(
    private readonly record: ThreadRecord,
    private readonly maxRetries: () => number,
    private readonly ask: (text: string, notes: string) => void,
    /** Tells if the agent has ended its turn only to wait for something in the background. */
    private readonly isWaiting: () => boolean,
  ) {}

  private get active(): ThreadGoal | null {
    const { goal } = this.record.view
    return goal?.status === 'active' ? goal : null
  }
  private set(goal: ThreadGoal): void {
    this.cancelRetry()
    this.record.change(view => (view.goal = goal))
  }

  /** Starts a goal, and returns the notes for the agent's first prompt. Null if this operation has started its goal already. */
  start(operationId: string, objective: string, budgetAgreedUntilMs?: number): string | null {
    const { details } = this.record
    if (details.goalOperationId === operationId) return null
    details.goalOperationId = operationId
    this.set({ id: randomUUID(), objective, status: 'active', retryCount: 0, budgetAgreedUntilMs })
    return goalInstructions(objective)
  }
  change(goalId: string, verb: keyof typeof STATUS, budgetAgreedUntilMs?: number): void {
    const { goal } = this.record.view
    if (goal?.id !== goalId) throw new Error('This goal was replaced by another one.')
    const { nextRetryAtMs: _, detail: __, turnCount: ___, waits: ____, ...rest } = goal
    this.set({ ...rest, status: STATUS[verb], ...(budgetAgreedUntilMs && { budgetAgreedUntilMs }) })
    if (verb === 'resume') this.remind()
  }
  isAgreed({ action, resetsAtMs }: AiUsageBudgetBlock): boolean {
    return action !== 'block' && resetsAtMs <= (this.active?.budgetAgreedUntilMs ?? 0)
  }
  pause(why?: string): void {
    if (this.active) this.set({ ...this.active, status: 'paused', ...(why && { detail: why }) })
  }

  continue(): void {
    const { goal, turns } = this.record.view
    if (goal?.status !== 'active' && goal?.status !== 'blocked') return
    const answer = turns.findLast(({ role }) => role === 'assistant')
    const next = judgeGoal(goal, answer, this.isWaiting())
    // An agent that was blocked may still reach the goal, for example by itself when a background command has ended.
    if (goal.status === 'blocked' && next.status !== 'completed') return
    this.record.details.goalTurnId = answer?.id
    this.set(next)
    if (next.status === 'blocked' || next.status === 'paused') this.askPerson(next)
    if (!next.waits) this.remind()
  }
  /** Lists the thread under those that wait for the person. */
  private askPerson({ detail, objective }: ThreadGoal): void {
    const step = {
      id: randomUUID(),
      blocked: true,
      recap: `Goal: ${objective}`,
      ask: detail || 'It needs you.',
    }
    this.record.change(view => (view.nextStep ??= step))
  }
  /** Called when a background command has ended while the agent waits. Returns false if it works on no goal. */
  wake(): boolean {
    if (!this.active) return false
    this.remind()
    return true
  }
  retry(error: string): void {
    if (!this.active) return
    const next = retryGoal(this.active, error, this.maxRetries(), Date.now())
    this.set(next)
    if (next.nextRetryAtMs) this.cancelRetry = callAt(next.nextRetryAtMs, () => void this.retryOnline(next))
  }
  private async retryOnline({ nextRetryAtMs }: ThreadGoal): Promise<void> {
    await whenConnected()
    // The person may have resumed the goal meanwhile.
    if (this.active?.nextRetryAtMs === nextRetryAtMs) this.remind()
  }
  private remind(): void {
    if (this.active) this.ask(goalReminder(this.active), goalInstructions(this.active.objective))
  }
}
