import { listSelectOptions } from '@shared/ai/agent-options.ts'
import type { AiSessionPurpose, AiSessionView } from '@shared/ai/session-records.ts'
import { ASKS_FIRST, isFullAccessModeValue } from '@shared/ai-modes.ts'
import type { ThreadRecord } from './thread-record.ts'

/**
 * Permission modes in which every agent asks the person first. Other modes have different names for each agent, so they count as
 * less strict.
 */
const ASKING = new Set([ASKS_FIRST, 'default', 'agent-default', 'ask', 'plan', 'read-only'])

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

export type Rights = Pick<AiSessionView, 'agent' | 'configOptions' | 'mode' | 'permissionMode' | 'purpose'>
/** The rights of an agent that asks the person before everything. */
export const LEAST_RIGHTS: Rights = {
  agent: null,
  configOptions: [],
  mode: 'agent',
  permissionMode: null,
  purpose: 'default',
}

/** Tells if an agent asks for nothing in a permission mode. Null is its usual mode, which the person may have set in its own files. */
export function asksNothing(
  { configOptions }: Pick<Rights, 'configOptions'>,
  permissionMode: string | null,
): boolean {
  const option = configOptions.find(({ category }) => category === 'mode')
  const mode = permissionMode ?? option?.defaultValue ?? option?.currentValue
  const level = listSelectOptions(option).find(({ value }) => value === mode)
  return level?.autoAcceptPermissionMode ?? isFullAccessModeValue(String(mode))
}

export const mayDoAll = ({ agent, mode, permissionMode }: Rights): boolean =>
  !agent && mode !== 'plan' && isFullAccessModeValue(permissionMode)

/**
 * Returns the permission mode in which an agent works that another one has started. It asks the person, unless the other agent may
 * do the same without asking. The person's permission for that is valid in the folder of that agent only, and not for plans. Full
 * access is never passed on.
 */
export function modeForOther(caller: Rights, isElsewhere: boolean): string | null {
  const { mode, permissionMode } = caller
  const asks = isElsewhere || mode === 'plan' || asksNothing(caller, permissionMode)
  return asks ? ASKS_FIRST : permissionMode
}

/** Tells if the agent of a thread may do something without asking for which the agent of `caller` would have to ask. */
export function mayDoMore(
  { details, view }: Pick<ThreadRecord, 'details' | 'view'>,
  caller: Rights,
): boolean {
  if (mayDoAll(caller)) return false
  if (isOfAssistant(view) && !isOfAssistant(caller)) return true
  // "Always allow" was meant for the agent of that thread, and not for others that work through it.
  if (details.allowedForGood || details.allowedAgents) return true
  const { permissionMode } = view
  const isFree = asksNothing(view, permissionMode)
  const isAlike =
    caller.mode !== 'plan' &&
    view.agent?.id === caller.agent?.id &&
    permissionMode === caller.permissionMode &&
    isFree === asksNothing(caller, permissionMode)
  return !isAlike && (!!view.agent || isFree || letsGoOn(permissionMode))
}
