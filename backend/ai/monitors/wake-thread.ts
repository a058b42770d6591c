import { FROM_LONG_CHAIN, WOKEN_OFTEN } from '@shared/ai/held-prompts.ts'
import type { MonitorSource, MonitorWake } from '@shared/ai/monitors.ts'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import type { TurnAuthor } from '@shared/ai/turn-origins.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import { causeOf, longest, newChain } from '../../chains.ts'
import { chainFrom, fromAgent } from '../prompts/from-agent.ts'
import { enqueue, toQueuedPrompt } from '../prompts/change-queue.ts'
import type { Thread } from '../thread.ts'
import type { Threads } from '../threads.ts'
import { chainBehind, chainOf } from '../read-view.ts'

const WHAT: Record<MonitorWake['kind'], string> = {
  fired: 'Your monitor fired',
  expired: 'Your monitor expired without an event',
  failed: 'Your monitor failed',
  paused: 'Your monitor woke you too often and was ended',
}
/**
 * How often monitors wake an agent without a word from the person. The agent may cause the events itself, or set a new monitor each
 * time it is woken.
 */
const MAX_WAKES = 30
/** Title of the event that waits in the queue while the monitors of a thread are paused. */
const PAUSED = `Monitors paused after ${MAX_WAKES} wakes without a word from you`

/** Counts how often monitors have woken an agent, or are about to, since the person last wrote or sent something there. */
function countWakes({ queuedPrompts, turns }: AiSessionView): number {
  const prompts = [
    ...turns.filter(({ role }) => role === 'user'),
    ...queuedPrompts.filter(({ dispatchError }) => !dispatchError),
  ]
  const own = prompts.findLastIndex(prompt => !chainBehind(prompt))
  return prompts.slice(own + 1).filter(({ author }) => author?.kind === 'monitor').length
}

/** Returns the automations and agents that led to an event for which a thread has waited. */
function chainTo(threads: Threads, { record }: Thread, source: MonitorSource): AutomationChain | undefined {
  const own = chainOf(record.view)
  if (source.type === 'automation') return longest([own, causeOf(source.automationId ?? '')])
  const watched = 'threadId' in source ? threads.find(source.threadId) : null
  if (!watched) return own
  const chain = chainOf(watched.record.view)
  // An agent that was set off by this one has made the chain longer already. Any other sets this one off.
  return (chain?.depth ?? 0) > (own?.depth ?? 0) ? chain : chainFrom(watched.record)
}

/** Returns why an event doesn't wake its agent, if that is so. */
function findRefusal(
  threads: Threads,
  { agent, record, work }: Thread,
  author: TurnAuthor,
): string | undefined {
  if (threads.host.findSpentBudget(agent.account)) return BUDGET_SPENT
  return work.findStop(author) ?? (countWakes(record.view) >= MAX_WAKES ? WOKEN_OFTEN : undefined)
}

/**
 * Sends a monitor's event to its thread as a prompt. The prompt stays in the queue until the person sends it if the budget is
 * spent, the person has stopped the thread, or monitors have prompted the agent too often in a row.
 */
export function wakeThread(threads: Threads, threadId: string, wake: MonitorWake): void {
  const thread = threads.find(threadId)
  if (!thread) return
  const details =
    wake.payload && Object.keys(wake.payload).length ? `\n\n${JSON.stringify(wake.payload)}` : ''
  const check = wake.condition ? `\n\nYou wanted to check: ${wake.condition}` : ''
  const isLast = wake.kind === 'fired' && wake.maxFires !== undefined && wake.status !== 'active'
  const what = `${WHAT[wake.kind]}${isLast ? ' for the last time' : ''}`
  const prompt = `${what}: ${wake.label}${check}${details}`
  const author = { kind: 'monitor' as const, label: wake.label, wakes: [wake] }
  const refusal = findRefusal(threads, thread, author)
  const shown = refusal === WOKEN_OFTEN ? PAUSED : WHAT[wake.kind]
  const request = { prompt, displayText: `${shown}: ${wake.label}`, recordHistory: false }
  if (refusal) {
    const held = { ...toQueuedPrompt(request, () => []), author, dispatchError: refusal }
    // Of a monitor that fires repeatedly, only the latest event stays in the queue.
    const isOlder = ({ author: by, dispatchError }: QueuedPrompt) =>
      dispatchError === refusal && by?.kind === 'monitor' && by.wakes?.[0]?.monitorId === wake.monitorId
    thread.record.change(view => {
      view.queuedPrompts = enqueue(
        view.queuedPrompts.filter(prompt => !isOlder(prompt)),
        held,
      )
    })
    return
  }
  // If nothing else has led to the event, a new chain begins. Without any, the prompt would count as the person's own.
  const before = chainTo(threads, thread, wake.source)
  const chain = before?.depth ? before : newChain()
  // An agent whose monitor was paused may cause the events itself, so the person decides if this wakes it once more.
  thread.send(request, fromAgent(author, chain, wake.kind === 'paused' ? FROM_LONG_CHAIN : undefined))
}
