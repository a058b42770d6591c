import type { AppState } from '@/model/app/app-state.ts'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import { agentDisplayName } from '@shared/agent-ids.ts'
import { budgetBlockedMessage, parseBudgetBlockedError } from '@/model/ai/budget/budget-block.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { CommandPayload, CommandResult } from '@shared/contract/index.ts'
import { type Ref, shallowRef } from 'vue'
import { onAppStateReset } from '../../app/state-reset.ts'

/** When a budget is spent, asks whether to send a prompt anyway. Shows one question at a time. */
export interface BudgetAskQueue {
  pending: Ref<AiUsageBudgetBlock | null>
  ask: (block: AiUsageBudgetBlock) => Promise<boolean>
  respond: (sendAnyway: boolean) => void
  cancelAll: () => void
}

const queues = new WeakMap<AppState, BudgetAskQueue>()

export function budgetAskQueueFor(state: AppState): BudgetAskQueue {
  const known = queues.get(state)
  if (known) return known
  const questions: { block: AiUsageBudgetBlock; answer: (sendAnyway: boolean) => void }[] = []
  const pending = shallowRef<AiUsageBudgetBlock | null>(null)
  const queue: BudgetAskQueue = {
    pending,
    ask: block =>
      new Promise(answer => {
        questions.push({ block, answer })
        pending.value ??= block
      }),
    respond(sendAnyway) {
      const first = questions.shift()
      pending.value = questions[0]?.block ?? null
      first?.answer(sendAnyway)
    },
    cancelAll() {
      while (questions.length) queue.respond(false)
    },
  }
  queues.set(state, queue)
  onAppStateReset(state, queue.cancelAll, { detached: true })
  return queue
}

/** Sends a prompt that the user has just submitted. If a budget is spent, asks whether to send it anyway. */
export async function askOverBudget<T>(
  state: AppState,
  send: (more: { budgetOverride?: true }) => Promise<T>,
): Promise<T> {
  try {
    return await send({})
  } catch (error) {
    const block = parseBudgetBlockedError(error)
    if (block?.action !== 'askFirst' || !(await budgetAskQueueFor(state).ask(block))) throw error
    return await send({ budgetOverride: true })
  }
}
/** Like `askOverBudget`, but rejects with a readable message if the budget blocks the prompt. */
export async function askOverBudgetInWords<T>(
  state: AppState,
  send: (more: { budgetOverride?: true }) => Promise<T>,
): Promise<T> {
  try {
    return await askOverBudget(state, send)
  } catch (error) {
    const block = parseBudgetBlockedError(error)
    if (!block) throw error
    const name = agentDisplayName(block.providerId, state.availableAgents)
    throw new Error(budgetBlockedMessage(block, name), { cause: error })
  }
}
/**
 * Sends a prompt. If a budget is spent, the user is only asked with `interactive`, which means that they have just submitted the
 * prompt.
 */
export async function sendSessionPromptWithBudgetCheck(
  state: AppState,
  payload: CommandPayload<'send_ai_session_prompt'>,
  interactive = false,
): Promise<CommandResult<'send_ai_session_prompt'>> {
  return interactive
    ? await askOverBudget(state, more => invokeBackend('send_ai_session_prompt', { ...payload, ...more }))
    : await invokeBackend('send_ai_session_prompt', payload)
}
