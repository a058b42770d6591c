/*
 * Turns the error text and counters of a failed turn into a title and detail for display.
 * `classifyTurnFailure` tests the causes in a fixed order and returns the first that fits, with
 * the generic kind as the last resort. The agent's errors are recognised by their prefix, from
 * which the reason or the agent's id is cut out.
 */
import { plainFailure } from '@shared/errors.ts'
import { type AiSessionEvent, OUT_OF_TURNS } from '@shared/ai/session-events.ts'

const UNAVAILABLE = /^agent-unavailable:([^:]*)/
const REASONS: Readonly<Record<string, string>> = {
  'registry-unreachable': 'The ACP registry could not be reached and no cached copy is available.',
  'unknown-agent': 'No agent with this id is available. It may have been removed from the registry.',
  'unsupported-platform': 'This agent has no build for your platform.',
  'not-enabled': 'This agent is not enabled. Turn it on in Settings › AI.',
  'binary-missing': 'This agent’s binary could not be installed.',
}
function agentUnavailableMessage(reason: string | null | undefined): string {
  return REASONS[reason ?? ''] ?? 'This agent is currently unavailable.'
}
/** The explanation inside the error's detail if it has one, else the general text for the reason. */
export function explainUnavailable(
  reason: string | null | undefined,
  detail: string | null | undefined,
): string {
  // `[^]+` also matches line breaks, so a detail of several lines is kept whole. `Agent "X" has no
  // build` becomes `It has no build`.
  const [, told] = /^Agent "[^"]*" ([^]+)$/.exec(detail ?? '') ?? []
  return told ? `It ${told}` : agentUnavailableMessage(reason)
}

/** Reads the agent's id from an error that asks for a sign-in. */
export function parseSignInError(error: string): { agentId: string; detail: string } | null {
  // The id ends at the first colon after the prefix; the detail may be empty or hold more colons.
  // `agent-auth-required:a1:Sign in: now` gives `a1` and `Sign in: now`.
  const [, agentId, detail] = /^agent-auth-required:([^:]+):([^]*)$/.exec(error) ?? []
  return agentId ? { agentId, detail: detail! } : null
}

export type TurnFailureKind = 'provider' | 'deniedTools' | 'outOfTurns' | 'generic'
export interface TurnFailure {
  kind: TurnFailureKind
  title: string
  detail: string | null
}

export function classifyTurnFailure(
  failure: { message?: string | null; deniedToolCalls?: number; doneReason?: string | null },
  texts: { deniedToolsDetail: string; outOfTurnsDetail: string; genericTitle: string },
): TurnFailure {
  const message = failure.message?.trim() ?? ''
  // A blank reason is falsy, so such a message goes on to the checks below.
  const reason = UNAVAILABLE.exec(message)?.[1]!.trim()
  if (reason) {
    const name = /Agent "([^"]+)"/.exec(message)?.[1] ?? 'The AI provider'
    const detail = explainUnavailable(reason, plainFailure(message).trim())
    return { kind: 'provider', title: `${name} is unavailable`, detail }
  }
  // One denied call isn't enough. This check comes before the turn limit, so a run with two
  // denials that also ran out of turns is reported as denied.
  if ((failure.deniedToolCalls ?? 0) >= 2)
    return {
      kind: 'deniedTools',
      title: 'The provider could not run read-only',
      detail: texts.deniedToolsDetail,
    }
  if (message === OUT_OF_TURNS || failure.doneReason?.replaceAll('_', '-') === 'max-turn-requests')
    return { kind: 'outOfTurns', title: 'The run ran out of turns', detail: texts.outOfTurnsDetail }
  return { kind: 'generic', title: texts.genericTitle, detail: message || null }
}

const WRITING_KINDS = ['edit', 'delete', 'move', 'execute', 'fetch', 'switch_mode']
type ToolCompletion = Extract<AiSessionEvent, { kind: 'tool-complete' }>
export function isDeniedToolFailure(
  event: AiSessionEvent,
  isExcluded: (event: ToolCompletion) => boolean,
): boolean {
  return (
    event.kind === 'tool-complete' &&
    event.success === false &&
    WRITING_KINDS.includes(event.toolKind ?? '') &&
    !isExcluded(event)
  )
}
