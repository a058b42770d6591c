import type {
  AiSessionView,
  AiSubagent,
  AiToolCall,
  AiTurn,
  QueuedPrompt,
} from '@shared/ai/session-records.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { ThreadDetails } from './thread-store.ts'

export function threadTitle(
  { label }: AiSessionView,
  { generatedTitle, firstPrompt }: ThreadDetails,
): string {
  // Leaves out "@orvo" at the beginning of the prompt.
  const asked = firstPrompt?.trim().replace(/^@orvo\s+/i, '')
  return generatedTitle?.trim() || asked?.split('\n')[0]!.slice(0, 80) || label
}

export const turnText = (turn: AiTurn): string =>
  turn.items.flatMap(item => (item.kind === 'text' ? [item.segment.text] : [])).join('\n\n')

/**
 * Tells if a turn is a prompt. The report of a called agent isn't, although it is sent like one: it belongs to the prompt that
 * led to the call.
 */
export const isPrompt = ({ author, role }: AiTurn): boolean => role === 'user' && author?.kind !== 'agent'
/** Whether another prompt is being answered by now. A goal's turns and the reports of called agents belong to the prompt before. */
export function hasMovedOn({ goal, turns }: AiSessionView, userTurnId: string): boolean {
  const at = turns.findIndex(({ id }) => id === userTurnId)
  return at >= 0 && goal?.status !== 'active' && turns.slice(at + 1).some(isPrompt)
}

/** A tool call of the thread's last turn. */
export function findCall({ turns }: AiSessionView, id: string | undefined): AiToolCall | undefined {
  const item = turns.at(-1)?.items.findLast(known => known.kind === 'tool' && known.call.id === id)
  return item?.kind === 'tool' ? item.call : undefined
}

/** The tool calls of the thread's last turn whose end the agent hasn't reported. */
export const listOpenCalls = ({ turns }: AiSessionView): AiToolCall[] =>
  (turns.at(-1)?.items ?? []).flatMap(item =>
    item.kind === 'tool' && item.call.success === null ? [item.call] : [],
  )

export const isAtWork = ({ state }: AiSubagent): boolean => !!state && state.kind !== 'idle'
/** Tells if a command or a sub-agent works in the background. Both end with the agent's process. */
export const worksInBackground = ({ backgroundTasks, subagents }: AiSessionView): boolean =>
  backgroundTasks.some(({ state }) => state === 'running') || subagents.some(isAtWork)

/** Returns the automations and agents that led to a prompt. Undefined if the person did. */
export function chainBehind({
  author,
  source,
}: Pick<QueuedPrompt, 'author' | 'source'>): AutomationChain | undefined {
  const origin = source ?? author
  return origin && 'chain' in origin ? origin.chain : undefined
}
/** Returns the automations and agents that led to a thread's latest turn. Undefined if the person did. */
export const chainOf = ({ turns }: Pick<AiSessionView, 'turns'>): AutomationChain | undefined =>
  chainBehind(turns.findLast(({ role }) => role === 'user') ?? {})
