import type { PlanContinuation, PlanContinuationRequest } from '@shared/contract/ai.ts'

const CARRY_OUT = 'The plan is approved. Carry it out.'
const PLAN_ON = 'The plan is not approved. Keep planning and change nothing yet.'

/** Returns the prompt and the mode with which a thread continues after the person has answered its agent's plan. */
export function preparePlanContinuation({
  mode,
  pending,
  action,
}: PlanContinuationRequest): PlanContinuation {
  let approved = false
  if (action.kind === 'nativePlan') approved = action.approved
  else if (action.kind === 'permissionOption' && pending.kind === 'permission') {
    const option = pending.pending.options.find(({ id }) => id === action.optionId)
    approved = option !== undefined && !option.kind.startsWith('reject')
  }
  return {
    approved,
    continuationPrompt: approved ? CARRY_OUT : PLAN_ON,
    ...(approved && mode === 'plan' && { settingsUpdate: { mode: 'agent' as const } }),
  }
}
