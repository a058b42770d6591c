import { needsPerson } from './held-prompts.ts'
import { pendingQuestionKey } from './questions.ts'
import type { AiSession, AiSessionStatus, AiSessionView, QueuedPrompt } from './session-records.ts'

type Pending = Pick<AiSession, 'pendingPermissions' | 'pendingQuestions' | 'pendingPlan'>

export const hasPendingInput = (session: Pending): boolean =>
  session.pendingPermissions.length > 0 || session.pendingQuestions.length > 0 || session.pendingPlan !== null
/** Whether a request still waits for the person's answer. */
export const isPendingInput = (
  { pendingPermissions, pendingPlan, pendingQuestions }: Pending,
  id: string,
): boolean =>
  pendingPermissions.some(({ requestId }) => requestId === id) ||
  pendingQuestions.some(question => pendingQuestionKey(question) === id) ||
  pendingPlan?.toolId === id
export const pendingInputStatus = (session: Pending): AiSessionStatus =>
  hasPendingInput(session) ? 'awaiting-input' : 'ready'
/** The first queued prompt that only the person can send. */
export const findPromptNeedingPerson = ({
  queuedPrompts,
}: Pick<AiSession, 'queuedPrompts'>): QueuedPrompt | undefined => queuedPrompts.find(needsPerson)
/** Whether the session waits for the person, also because of a next step that is blocked. */
export const aiSessionNeedsInput = (
  session: Pending &
    Pick<AiSession, 'queuedPrompts'> &
    Partial<Pick<AiSessionView, 'nextStep' | 'pendingClientTool'>>,
): boolean =>
  hasPendingInput(session) ||
  session.nextStep?.blocked === true ||
  !!session.pendingClientTool?.question ||
  !!findPromptNeedingPerson(session)
export const hasPendingPlanReview = (session: Pending): boolean =>
  session.pendingPlan !== null || session.pendingPermissions.some(({ planApproval }) => planApproval)
export const isAssistantStreaming = ({ turns }: Pick<AiSession, 'turns'>): boolean =>
  turns.findLast(({ role }) => role === 'assistant')?.streaming === true
/** Whether a turn is running, so that a new prompt has to be queued or steer it. */
export const isSessionBusy = ({ status }: Pick<AiSession, 'status'>): boolean =>
  status === 'streaming' || status === 'submitted' || status === 'cancelling'
/** The mark of a thread whose last turn hasn't been seen yet. An interrupted turn counts as an error. */
export function unreadActivity({
  turns,
  unreadBadge,
}: Pick<AiSession, 'turns' | 'unreadBadge'>): 'completion' | 'error' | null {
  if (unreadBadge !== 'completion') return null
  return turns.findLast(({ role }) => role === 'assistant')?.stoppedByClosing ? 'error' : 'completion'
}

/** The session's status after a request was answered or became outdated. */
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
