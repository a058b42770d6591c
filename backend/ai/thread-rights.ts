import type { AiSessionPurpose, AiSessionView } from '@shared/ai/session-records.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { ThreadRecord } from './thread-record.ts'

/**
 * Permission modes in which every agent asks the person first. Other modes have different names for each agent, so they count as
 * less strict.
 */
const ASKING = new Set(['default', 'agent-default', 'plan', 'read-only'])

export const letsGoOn = (permissionMode: string | null | undefined): boolean =>
  !!permissionMode && !ASKING.has(permissionMode)

/** Tells if a thread belongs to Orvo's assistant, which can control the whole app. */
export const isOfAssistant = ({ purpose }: { purpose?: AiSessionPurpose }): boolean =>
  purpose === 'orvo' || purpose === 'orvoCompanion'

/** Prefix of the ids of threads in which the assistant works for another agent. The rest is the id of that agent's thread. */
export const COMPANION = 'orvo-companion:'
/** Returns the thread in which the person sees what an agent asks. For the assistant, it is that of the agent it works for. */
export const findServed = (threadId: string): string =>
  threadId.startsWith(COMPANION) ? threadId.slice(COMPANION.length) : threadId

type Rights = Pick<AiSessionView, 'agent' | 'mode' | 'permissionMode' | 'purpose'>
/** The rights of an agent that asks the person before everything. */
export const LEAST_RIGHTS: Rights = { agent: null, mode: 'agent', permissionMode: null, purpose: 'default' }

export const mayDoAll = ({ agent, mode, permissionMode }: Rights): boolean =>
  !agent && mode !== 'plan' && isFullAccessModeValue(permissionMode)

/** Tells if the agent of a thread may do something without asking for which the agent of `caller` would have to ask. */
export function mayDoMore(
  { details, view }: Pick<ThreadRecord, 'details' | 'view'>,
  caller: Rights,
): boolean {
  if (mayDoAll(caller)) return false
  if (isOfAssistant(view) && !isOfAssistant(caller)) return true
  // "Always allow" was meant for the agent of that thread, and not for others that work through it.
  if (details.allowedForGood || details.allowedAgents) return true
  const isAlike =
    caller.mode !== 'plan' &&
    view.agent?.id === caller.agent?.id &&
    view.permissionMode === caller.permissionMode
  return !isAlike && (!!view.agent || letsGoOn(view.permissionMode))
}
