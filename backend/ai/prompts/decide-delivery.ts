import { FAILED } from '@shared/ai/held-prompts.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import type { ThreadState } from '../work-state.ts'

export interface Arrival {
  policy: AiPromptRequest['queuePolicy']
  /** True if an agent or another thread wrote the prompt, and not the person. */
  isFromOthers: boolean
  /** Why the sender wants the prompt to wait for the person. */
  refusal: string | undefined
  state: ThreadState
  hasFailed: boolean
  isBudgetSpent: boolean
  /** True if the queue has prompts that aren't held back for the person. */
  hasQueue: boolean
}

export type Delivery =
  /** The prompt begins a new turn at once. */
  | 'begin'
  /** The prompt is added to the end of the queue. The queue's oldest prompt begins a turn. */
  | 'queue'
  /** The running turn is cancelled. The prompt is sent next. */
  | 'interrupt'
  /** The prompt stays in the queue until the running turn has ended, or the person has answered. */
  | 'wait'
  /** The prompt stays in the queue until the person sends it. The text says why. */
  | { heldBy: string }

export function decideDelivery(arrival: Arrival): Delivery {
  const { hasFailed, isFromOthers, policy, refusal, state } = arrival
  if (refusal) return { heldBy: refusal }
  // Prompts by agents wait when the budget is spent, because only the person can decide to exceed it.
  if (state !== 'works' && isFromOthers && arrival.isBudgetSpent) return { heldBy: BUDGET_SPENT }
  // A prompt only has a policy if it was written while a turn ran. That turn has failed since, so the person may want to change
  // the prompt.
  if (policy && hasFailed) return { heldBy: FAILED }
  if (state === 'works') return policy === 'interrupt' ? 'interrupt' : 'wait'
  if (state === 'asks') return isFromOthers || policy === 'queue' ? 'wait' : 'begin'
  return arrival.hasQueue ? 'queue' : 'begin'
}
