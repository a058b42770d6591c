import type { AiNextStep } from '@shared/ai/thread-work.ts'
import type { PageAiSession } from '../page-session.ts'
import { isLiveStatus } from './transcript-runs.ts'

export type AiNextStepAction = NonNullable<AiNextStep['actions']>[number]
const WORKTREE_ACTIONS = ['mergeWorktree', 'openPullRequest']

/** The actions offered as buttons. Worktree actions are left out when the thread has no worktree. */
export function availableNextStepActions(
  { actions = [] }: AiNextStep,
  hasWorktree: boolean,
): AiNextStepAction[] {
  return actions.filter(({ action }) => !action || (hasWorktree && WORKTREE_ACTIONS.includes(action)))
}
export function hasWorktreeAction(step: AiNextStep | null | undefined, hasWorktree: boolean): boolean {
  return !!step && availableNextStepActions(step, hasWorktree).some(({ action }) => action)
}
export function nextStepReply({ label, message }: AiNextStepAction): string {
  return message?.trim() || label.trim()
}

/** The agent's proposed next step; null while a turn runs, a request is pending or an error is shown. */
export function nextStepOf(
  session: PageAiSession | null | undefined,
  { compact, enabled }: { compact: boolean; enabled: boolean },
): AiNextStep | null {
  if (!session || compact || !enabled || session.revision === undefined) return null
  const { error, nextStep, pendingAgentCalls, pendingPermissions, pendingPlan, pendingQuestions, status } =
    session
  const isWaiting =
    !!pendingPlan || [pendingPermissions, pendingQuestions, pendingAgentCalls].some(list => list?.length)
  return isLiveStatus(status) || error || isWaiting || !nextStep?.ask ? null : nextStep
}
