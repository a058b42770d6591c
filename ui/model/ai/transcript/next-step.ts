import type { AiNextStep } from '@shared/ai/thread-work.ts'
import type { PageAiSession } from '../page-session.ts'
import { isLiveStatus } from './transcript-runs.ts'

export type AiNextStepAction = NonNullable<AiNextStep['actions']>[number]
const WORKTREE_ACTIONS = ['mergeWorktree', 'openPullRequest']

/** What can be done with one press. What acts on a worktree needs one. */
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

/** The proposal to show: only while nothing runs, waits or has failed. */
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
