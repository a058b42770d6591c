import { needsPerson } from './held-prompts.ts'
import { pendingQuestionKey } from './questions.ts'
import type { AiSession, AiSessionStatus, AiSessionView, QueuedPrompt } from './session-records.ts'

type Pending = Pick<AiSession, 'pendingPermissions' | 'pendingQuestions' | 'pendingPlan'>

export const hasPendingInput = (session: Pending): boolean =>
  session.pendingPermissions.length > 0 || session.pendingQuestions.length > 0 || session.pendingPlan !== null
/** Whether the person hasn't answered it yet. */
export const isPendingInput = (
  { pendingPermissions, pendingPlan, pendingQuestions }: Pending,
  id: string,
): boolean =>
  pendingPermissions.some(({ requestId }) => requestId === id) ||
  pendingQuestions.some(question => pendingQuestionKey(question) === id) ||
  pendingPlan?.toolId === id
export const pendingInputStatus = (session: Pending): AiSessionStatus =>
  hasPendingInput(session) ? 'awaiting-input' : 'ready'
/** The first prompt that only the person can send. */
export const findUnsent = ({ queuedPrompts }: Pick<AiSession, 'queuedPrompts'>): QueuedPrompt | undefined =>
  queuedPrompts.find(needsPerson)
/** Whether the session waits for the person, also with a next step that can't begin without them. */
export const aiSessionNeedsInput = (
  session: Pending &
    Pick<AiSession, 'queuedPrompts'> &
    Partial<Pick<AiSessionView, 'nextStep' | 'pendingClientTool'>>,
): boolean =>
  hasPendingInput(session) ||
  session.nextStep?.blocked === true ||
  !!session.pendingClientTool?.question ||
  !!findUnsent(session)
export const hasPendingPlanReview = (session: Pending): boolean =>
  session.pendingPlan !== null || session.pendingPermissions.some(({ planApproval }) => planApproval)
export const isAssistantStreaming = ({ turns }: Pick<AiSession, 'turns'>): boolean =>
  turns.findLast(({ role }) => role === 'assistant')?.streaming === true
/** Whether a turn runs, so that a prompt must wait or steer. */
export const isSessionBusy = ({ status }: Pick<AiSession, 'status'>): boolean =>
  status === 'streaming' || status === 'submitted' || status === 'cancelling'
/** What lists mark a thread with of whose end the person hasn't seen yet: one that was cut short isn't done. */
export function unreadActivity({
  turns,
  unreadBadge,
}: Pick<AiSession, 'turns' | 'unreadBadge'>): 'completion' | 'error' | null {
  if (unreadBadge !== 'completion') return null
  return turns.findLast(({ role }) => role === 'assistant')?.stoppedByClosing ? 'error' : 'completion'
}

/** The status after one pending input was answered or became stale. */
export function statusAfterResolution(
  session: Pending & Pick<AiSession, 'turns'>,
  reason: string,
  planAccepted: boolean,
): AiSessionStatus {
  if (hasPendingInput(session)) return 'awaiting-input'
  if (planAccepted) return 'streaming'
  if (reason === 'stale') return 'ready'
  return isAssistantStreaming(session) ? 'streaming' : 'ready'
}
