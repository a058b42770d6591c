import type { AiTurn, ThreadGoal } from '@shared/ai/session-records.ts'
import { findLimitReset } from '@shared/ai/usage-limit.ts'
import { turnText } from './read-view.ts'
import { WAITING_NOTE } from './work-state.ts'

const REACHED = 'GOAL REACHED'
const BLOCKED = 'GOAL BLOCKED'
const MAX_DELAY_MS = 5 * 60_000
/**
 * Number of turns after which a goal is paused and the person is asked. An agent may take endless small steps, and each turn
 * costs money.
 */
const MAX_TURNS = 25

export const goalInstructions = (objective: string): string =>
  `Your goal in this conversation: ${objective}\n\nWork on it until it is reached; you will be asked to go on. ` +
  `Once it is reached and checked, end your answer with the line "${REACHED}". ` +
  `${WAITING_NOTE} ` +
  `If you can't go on without the person, end it with "${BLOCKED}" and say what you need.`
export const goalReminder = ({ objective }: ThreadGoal): string => `Go on with your goal: ${objective}`

/**
 * Returns the goal's new state after a completed turn. The agent ends its answer with a certain line when the goal is reached or
 * blocked, or when it waits. `isWaiting` is true if something that runs in the background will wake the agent.
 */
export function judgeGoal(goal: ThreadGoal, answer: AiTurn | undefined, isWaiting: boolean): ThreadGoal {
  const text = answer ? turnText(answer) : ''
  const { nextRetryAtMs: _, detail: __, waits: ___, ...rest } = goal
  if (text.trimEnd().endsWith(REACHED)) return { ...rest, status: 'completed', retryCount: 0 }
  const blocked = text.lastIndexOf(BLOCKED)
  if (blocked >= 0)
    return {
      ...rest,
      status: 'blocked',
      detail: text.slice(blocked + BLOCKED.length).replace(/^[\s:.]+/, ''),
    }
  if (isWaiting) return { ...rest, retryCount: 0, waits: true }
  // If the agent used no tool, it has stopped working. Without this check, an agent that only writes text would be prompted for
  // ever.
  if (!answer?.items.some(({ kind }) => kind === 'tool'))
    return { ...rest, status: 'blocked', detail: 'The agent stopped working on the goal.' }
  const turnCount = (goal.turnCount ?? 0) + 1
  const detail = `The agent has worked on this for ${turnCount} turns. Resume the goal to let it go on.`
  return { ...rest, retryCount: 0, turnCount, ...(turnCount >= MAX_TURNS && { status: 'paused', detail }) }
}

/**
 * Returns the goal's new state after a failed turn. The turn is tried again later. Once all retries are used up, the goal ends
 * with the error.
 */
export function retryGoal(goal: ThreadGoal, error: string, maxRetries: number, now: number): ThreadGoal {
  // A subscription that is used up comes back by itself, however long that takes, so the goal waits for it.
  const resetsAtMs = findLimitReset(error)
  if (resetsAtMs !== null && resetsAtMs > now) return { ...goal, nextRetryAtMs: resetsAtMs }
  const retryCount = (goal.retryCount ?? 0) + 1
  if (retryCount > maxRetries) return { ...goal, status: 'error', detail: error }
  return { ...goal, retryCount, nextRetryAtMs: now + Math.min(MAX_DELAY_MS, 1000 * 2 ** retryCount) }
}
