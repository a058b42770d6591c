import { pendingQuestionKey, questionKey } from '@shared/ai/questions.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type {
  AiSessionView,
  PendingInputKind,
  PendingPermission,
  PermissionOption,
} from '@shared/ai/session-records.ts'
import type { TurnSource } from '@shared/ai/turn-origins.ts'
import type { PendingAnswer } from '../../agents/pending-requests.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { findCall } from '../read-view.ts'

/** The answer to a request whose agent has ended, as a prompt for the agent that replaces it. */
export interface RecoveredAnswer {
  kind: PendingInputKind
  /** Text for the transcript. The agent gets `told`. */
  shown: string
  told: string
  /** The allowed permission and the chosen option, which may have been "always allow". */
  allowed?: { permission: PendingPermission; by: PermissionOption | undefined }
  source?: TurnSource
}
const APPROVED = { source: { kind: 'planFollowUp' } } as const

/** Repeats the person's answer when a restarted agent asks for the same permission again. */
export function repeatAnswer(
  { pendingPermissions }: AiSessionView,
  { requestId }: { requestId: string },
  before: RecoveredAnswer['allowed'],
): { optionId?: string } | undefined {
  const asked = pendingPermissions.find(known => known.requestId === requestId)
  // The whole text is compared, so that the answer to one request also fits the other.
  const wordsOf = ({ detail, planApproval, toolContent, toolKind, toolTitle }: PendingPermission) =>
    JSON.stringify([toolKind, toolTitle, toolContent, detail, planApproval])
  if (!before || !asked || wordsOf(before.permission) !== wordsOf(asked)) return undefined
  const same = asked.options.find(({ id, kind }) => id === before.by?.id && kind === before.by.kind)
  return same ? { optionId: same.id } : {}
}

export function answerRecovered(
  { pendingPermissions, pendingQuestions, pendingPlan }: AiSessionView,
  requestId: string,
  { action, optionId, answers }: PendingAnswer,
): RecoveredAnswer | null {
  const permission = pendingPermissions.find(known => known.requestId === requestId)
  if (permission) {
    const { toolTitle, options } = permission
    const by = options.find(({ id }) => id === optionId)
    const isAllowed = action === 'accept' && !by?.kind.startsWith('reject')
    const told = isAllowed ? 'It is allowed: go on from there.' : 'It is declined: go on without it.'
    return {
      kind: 'permission',
      shown: `${isAllowed ? 'Allowed' : 'Declined'}: ${toolTitle}`,
      told: `You were interrupted when you asked for permission: "${toolTitle}". ${told}`,
      ...(isAllowed && { allowed: { permission, by } }),
      ...(isAllowed && permission.planApproval && APPROVED),
    }
  }
  const question = pendingQuestions.find(known => pendingQuestionKey(known) === requestId)
  if (question) {
    const lines = question.questions.map(asked => {
      const answer = answers[questionKey(asked)]
      return `${asked.question} ${Array.isArray(answer) ? answer.join(', ') : (answer ?? 'no answer')}`
    })
    const shown = action === 'accept' ? lines.join('\n') : 'No answer.'
    return {
      kind: 'question',
      shown,
      told: `You were interrupted when you asked:\n${shown}\nGo on from there.`,
    }
  }
  if (pendingPlan?.toolId !== requestId) return null
  return action === 'accept'
    ? { kind: 'plan', shown: 'Approved the plan', told: 'The plan is approved. Carry it out.', ...APPROVED }
    : { kind: 'plan', shown: 'Keep planning', told: 'Keep planning and change nothing yet.' }
}

/** Some agents send the diff with the tool call, and not again with the permission request. */
export function withKnownChange(view: AiSessionView, event: AiSessionEvent): AiSessionEvent {
  if (event.kind !== 'permission-request' || !event.detail || event.detail.diffs.length) return event
  const diffs = findCall(view, event.toolCallId)?.diffs
  return diffs?.length ? { ...event, detail: { ...event.detail, diffs } } : event
}

export function recordAnswer(
  record: ThreadRecord,
  event: Extract<AiSessionEvent, { kind: 'pending-input-resolved' }>,
): void {
  const { inputKind, requestId, reason, resolvedBy = { kind: 'user' } } = event
  const permission = record.view.pendingPermissions.find(known => known.requestId === requestId)
  const toolId = permission?.toolCallId
  record.change(view => {
    const atMs = Date.now()
    view.lastPendingInputResolution = { inputKind, requestId, reason, resolvedBy, resolvedAtMs: atMs }
    view.unreadBadge = null
    if (reason === 'accepted' && permission?.planApproval)
      view.approvedPlan = { planText: permission.toolContent ?? '' }
    // Some agents send no end for a refused call.
    const refused = { output: null, success: false, outcome: 'declined', atMs } as const
    if (reason === 'rejected' && toolId)
      reduceSessionEvent(view, { kind: 'tool-complete', toolId, ...refused })
  })
}

/** A new prompt replaces the requests of an agent that ended with the app. */
export function dropPendingInput(record: ThreadRecord): void {
  record.change(view => {
    if (view.pendingPermissions.length) view.pendingPermissions = []
    if (view.pendingQuestions.length) view.pendingQuestions = []
    view.pendingPlan = null
  })
}
