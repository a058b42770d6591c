import { pendingQuestionKey, questionKey } from '@shared/ai/questions.ts'
import type {
  AiSessionView,
  PendingInputKind,
  PendingPermission,
  PermissionOption,
} from '@shared/ai/session-records.ts'
import type { PendingAnswer } from '../agents/pending-requests.ts'

/**
 * The person's answer to a question whose agent has ended since, for example because Orvo quit. A new agent gets it as a prompt.
 */
export interface RecoveredAnswer {
  kind: PendingInputKind
  shown: string
  told: string
  /**
   * The permission that the person gave, and the chosen option, which may have been "always allow". The new agent isn't asked for
   * it again.
   */
  allowed?: { permission: PendingPermission; by: PermissionOption | undefined }
}

/**
 * Tells if two requests for permission are the same, so that the answer to one can be used for the other. Compares their whole
 * text.
 */
export function asksTheSame(one: PendingPermission, other: PendingPermission): boolean {
  const wordsOf = ({ detail, planApproval, toolContent, toolKind, toolTitle }: PendingPermission) =>
    JSON.stringify([toolKind, toolTitle, toolContent, detail, planApproval])
  return wordsOf(one) === wordsOf(other)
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
    ? { kind: 'plan', shown: 'Approved the plan', told: 'The plan is approved. Carry it out.' }
    : { kind: 'plan', shown: 'Keep planning', told: 'Keep planning and change nothing yet.' }
}
