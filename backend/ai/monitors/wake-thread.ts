import { FROM_LONG_CHAIN } from '@shared/ai/held-prompts.ts'
import type { MonitorSource, MonitorWake } from '@shared/ai/monitors.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import { causeOf, longest } from '../../automations/chains.ts'
import { chainFrom, fromAgent } from '../from-agent.ts'
import { enqueue, toQueuedPrompt } from '../prompt-queue.ts'
import type { Thread } from '../thread.ts'
import type { Threads } from '../threads.ts'
import { chainOf } from '../turns.ts'

const WHAT: Record<MonitorWake['kind'], string> = {
  fired: 'Your monitor fired',
  expired: 'Your monitor expired without an event',
  failed: 'Your monitor failed',
  paused: 'Your monitor woke you too often and was ended',
}
const OVER_BUDGET = 'The budget for this agent is spent.'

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

/**
 * Sends the event of a monitor to its thread, as a prompt. If the budget is spent, the prompt stays in the queue until the person
 * sends it.
 */
export function wakeThread(
  threads: Threads,
  threadId: string,
  wake: MonitorWake,
  checkBudget: (agentId: string) => void,
): void {
  const thread = threads.find(threadId)
  if (!thread) return
  const details =
    wake.payload && Object.keys(wake.payload).length ? `\n\n${JSON.stringify(wake.payload)}` : ''
  const check = wake.condition ? `\n\nYou wanted to check: ${wake.condition}` : ''
  const isLast = wake.kind === 'fired' && wake.maxFires !== undefined && wake.status !== 'active'
  const what = `${WHAT[wake.kind]}${isLast ? ' for the last time' : ''}`
  const prompt = `${what}: ${wake.label}${check}${details}`
  const chain = chainTo(threads, thread, wake.source)
  const author = { kind: 'monitor' as const, label: wake.label, wakes: [wake] }
  const request = { prompt, displayText: `${WHAT[wake.kind]}: ${wake.label}`, recordHistory: false }
  try {
    checkBudget(thread.agent.account)
  } catch {
    const held = { ...toQueuedPrompt(request, () => []), author, dispatchError: OVER_BUDGET }
    // Of a monitor that fires repeatedly, only the latest event stays in the queue.
    const isOlder = ({ author: by, dispatchError }: QueuedPrompt) =>
      dispatchError === OVER_BUDGET && by?.kind === 'monitor' && by.wakes?.[0]?.monitorId === wake.monitorId
    thread.record.change(view => {
      view.queuedPrompts = enqueue(
        view.queuedPrompts.filter(prompt => !isOlder(prompt)),
        held,
      )
    })
    return
  }
  // An agent that is woken too often may be the cause itself, so the person decides if this wakes it once more.
  thread.send(request, fromAgent(author, chain, wake.kind === 'paused' ? FROM_LONG_CHAIN : undefined))
}
