import type { AiSessionPurpose, AiSessionView } from '@shared/ai/session-records.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'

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

type Rights = Pick<AiSessionView, 'agent' | 'mode' | 'permissionMode' | 'purpose'>

export const mayDoAll = ({ agent, mode, permissionMode }: Rights): boolean =>
  !agent && mode !== 'plan' && isFullAccessModeValue(permissionMode)

/** Tells if the agent of `thread` may do something without asking for which the agent of `caller` would have to ask. */
export function mayDoMore(thread: Rights, caller: Rights): boolean {
  if (isOfAssistant(thread) && !isOfAssistant(caller) && !mayDoAll(caller)) return true
  const isAlike =
    caller.mode !== 'plan' &&
    thread.agent?.id === caller.agent?.id &&
    thread.permissionMode === caller.permissionMode
  return !isAlike && !mayDoAll(caller) && (!!thread.agent || letsGoOn(thread.permissionMode))
}
