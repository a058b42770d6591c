import { FROM_LONG_CHAIN } from '@shared/ai/held-prompts.ts'
import type { TurnAuthor } from '@shared/ai/turn-origins.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import { isTooLong, lengthen } from '../../chains.ts'
import type { Origin } from './change-queue.ts'
import { chainOf, threadTitle } from '../read-view.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { isOfAssistant } from '../thread-rights.ts'

/** Returns the chain for everything that a thread's agent starts now. */
export const chainFrom = ({ details, view }: ThreadRecord): AutomationChain =>
  lengthen(chainOf(view), { name: threadTitle(view, details) })

/** Describes where a prompt comes from that no person has written. At the end of a long chain, it waits for the person. */
export function fromAgent(
  author: Extract<TurnAuthor, { chain?: AutomationChain }>,
  chain: AutomationChain | undefined,
  refusal = isTooLong(chain) ? FROM_LONG_CHAIN : undefined,
): Origin {
  return { author: { ...author, chain }, ...(refusal && { dispatchError: refusal }) }
}
/** Describes a prompt that the agent of another thread has written. */
export function fromThread(record: ThreadRecord): Origin {
  const { details, view } = record
  const { threadId, projectRootPath, provider: agentId } = view
  const chain = chainFrom(record)
  if (isOfAssistant(view)) return fromAgent({ kind: 'orvo', threadId, onBehalfOfUser: !chainOf(view) }, chain)
  const title = threadTitle(view, details)
  return fromAgent({ kind: 'thread', threadId, title, projectRootPath, agentId }, chain)
}
