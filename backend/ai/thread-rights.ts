import type { AiSessionView } from '@shared/ai/session-records.ts'
import { isFullAccessModeValue } from '@shared/ai-modes.ts'

/** In these modes an agent asks before it does anything; each agent has names of its own for the others. */
const ASKING = new Set(['default', 'agent-default', 'plan', 'read-only'])

export const letsGoOn = (permissionMode: string | null | undefined): boolean =>
  !!permissionMode && !ASKING.has(permissionMode)

type Rights = Pick<AiSessionView, 'agent' | 'mode' | 'permissionMode'>

/** Whether a thread's agent does everything without asking. */
export const mayDoAll = ({ agent, mode, permissionMode }: Rights): boolean =>
  !agent && mode !== 'plan' && isFullAccessModeValue(permissionMode)

/** Whether the agent of `thread` could do unasked what that of `caller` would have to ask for. */
export function mayDoMore(thread: Rights, caller: Rights): boolean {
  const isAlike =
    caller.mode !== 'plan' &&
    thread.agent?.id === caller.agent?.id &&
    thread.permissionMode === caller.permissionMode
  return !isAlike && !mayDoAll(caller) && (!!thread.agent || letsGoOn(thread.permissionMode))
}
