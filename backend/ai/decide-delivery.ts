import { FAILED } from '@shared/ai/held-prompts.ts'
import type { AiPromptRequest } from '@shared/ai/prompt-records.ts'
import { BUDGET_SPENT } from '../ai-usage/budgets.ts'

export interface Arrival {
  policy: AiPromptRequest['queuePolicy']
  /** Written by an agent or another thread, not by the person. */
  isFromOthers: boolean
  /** The prompt accepts the next step that the agent proposed. */
  isProposed: boolean
  /** Why the sender wants the prompt to wait for the person. */
  refusal: string | undefined
  isWorking: boolean
  hasFailed: boolean
  /** A question or a request for permission waits for the person. */
  asksPerson: boolean
  isBudgetSpent: boolean
  /** The queue has prompts that aren't held back for the person. */
  hasQueue: boolean
}

export type Delivery =
  /** A turn begins with the prompt. */
  | 'begin'
  /** The prompt joins the end of the queue, which continues with its oldest prompt. */
  | 'follow'
  /** The running turn is cancelled, and the prompt is sent next. */
  | 'interrupt'
  /** The prompt waits for the running turn, or for the person's answer. */
  | 'wait'
  /** The prompt waits until the person sends it. */
  | { heldBy: string }

export function decideDelivery(arrival: Arrival): Delivery {
  const { asksPerson, hasFailed, isFromOthers, isWorking, policy, refusal } = arrival
  if (refusal) return { heldBy: refusal }
  // Only the person can decide to spend more than the budget.
  if (!isWorking && isFromOthers && arrival.isBudgetSpent) return { heldBy: BUDGET_SPENT }
  // A policy shows that the prompt was written while a turn ran. That turn has failed since, and the person may think again.
  if (policy && hasFailed) return { heldBy: FAILED }
  if (isWorking) return policy === 'interrupt' ? 'interrupt' : 'wait'
  if (asksPerson) return isFromOthers || policy === 'queue' ? 'wait' : 'begin'
  return arrival.hasQueue && !isFromOthers && !arrival.isProposed ? 'follow' : 'begin'
}
