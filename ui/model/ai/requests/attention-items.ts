/*
 * Turns everything an agent waits for into one ordered list of items for the person to answer. A
 * plan can arrive as a permission or separately; both become the same model, so the code that
 * shows it needs no second path. Options are sorted and marked on the way, and the ids of the
 * answered requests can be read back from an item.
 */
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type {
  PendingAgentCall,
  PendingPermission,
  PendingPlan,
  PendingQuestion,
  PermissionOption,
} from '@shared/ai/session-records.ts'

export interface DockAction {
  id: string
  label: string
  kind: 'allow' | 'deny' | 'neutral'
  /**
   * True for the first allowing option only. If a request has nothing but rejecting options, no
   * action is primary.
   */
  primary: boolean
  /** Tooltip that explains what the label doesn't say. */
  tip?: string
}
export interface PlanReviewModel {
  /**
   * Tells which ids the options carry: those of the permission's own options, or the fixed
   * `approve` and `keep-planning`.
   */
  source: 'permission' | 'plan'
  subagentSessionId?: string
  planText: string
  /** Commands that the approved plan may run without asking. */
  allowedPrompts: { tool: string; prompt: string }[]
  options: DockAction[]
  recovered: boolean
}
export type AttentionItem =
  | { kind: 'permission'; permission: PendingPermission }
  | { kind: 'plan'; model: PlanReviewModel; requestId?: string }
  | { kind: 'question'; questions: PendingQuestion[] }
  | { kind: 'agentCall'; call: PendingAgentCall }

const isReject = ({ kind }: PermissionOption) => kind === 'reject_once' || kind === 'reject_always'

/** Allowing options come first, so that the first key never denies by accident. */
export function orderPermissionOptions(options: readonly PermissionOption[]): DockAction[] {
  // Filtering twice keeps the given order within both groups, so a caller can choose the primary
  // action by moving an allowing option to the front.
  const allow = options.filter(option => !isReject(option))
  const deny = options.filter(isReject)
  return [
    ...allow.map(({ id, kind, title }, i) => ({
      id,
      label: title,
      kind: 'allow' as const,
      primary: i === 0,
      ...(kind === 'allow_always' && { tip: 'The agent remembers it. What it covers, the agent decides.' }),
    })),
    ...deny.map(({ id, title }) => ({ id, label: title, kind: 'deny' as const, primary: false })),
  ]
}

/**
 * Builds the model from the permission if that asks for approval of a plan, otherwise from the
 * separate plan. Null means that there is no plan to show.
 */
function planReviewModel({
  permission,
  plan,
}: {
  permission: PendingPermission | null
  plan: PendingPlan | null
}): PlanReviewModel | null {
  if (permission?.planApproval) {
    const { options, subagentSessionId, toolContent } = permission
    // Prefers a single approval over a lasting one, wherever it stands in the list. From
    // `reject_once`, `allow_always`, `allow_once` it picks the last, and the result is
    // `allow_once`, `allow_always`, `reject_once`. If all options reject, nothing is picked and
    // the order stays.
    const usual =
      options.find(({ kind }) => kind === 'allow_once') ??
      options.find(({ kind }) => !kind?.startsWith('reject'))
    return {
      source: 'permission',
      ...(subagentSessionId && { subagentSessionId }),
      planText: toolContent ?? '',
      allowedPrompts: [],
      options: orderPermissionOptions(usual ? [usual, ...options.filter(other => other !== usual)] : options),
      recovered: permission.recovered === true,
    }
  }
  if (!plan) return null
  return {
    source: 'plan',
    planText: plan.planText ?? '',
    allowedPrompts: (plan.allowedPrompts ?? []) as PlanReviewModel['allowedPrompts'],
    options: [
      { id: 'approve', label: 'Approve', kind: 'allow', primary: true },
      { id: 'keep-planning', label: 'Keep planning', kind: 'neutral', primary: false },
    ],
    recovered: plan.recovered === true,
  }
}

/**
 * Permissions come first in their given order, then the separate plan, one item for all questions,
 * and one item for each agent call.
 */
export function listAttentionItems(pending: {
  permissions: readonly PendingPermission[]
  plan: PendingPlan | null
  questions: readonly PendingQuestion[]
  agentCalls: readonly PendingAgentCall[]
}): AttentionItem[] {
  const items: AttentionItem[] = pending.permissions.map(permission => {
    // A permission that approves a plan becomes a plan item in place, and keeps its request id so
    // that the answer can reach it.
    const model = permission.planApproval ? planReviewModel({ permission, plan: null }) : null
    return model
      ? { kind: 'plan', model, requestId: permission.requestId }
      : { kind: 'permission', permission }
  })
  // A plan permission takes precedence, so the same plan isn't offered twice with different
  // actions.
  const own = items.some(({ kind }) => kind === 'plan')
    ? null
    : planReviewModel({ permission: null, plan: pending.plan })
  if (own) items.push({ kind: 'plan', model: own })
  // The array is copied, so the item doesn't share the caller's list. Without questions there is
  // no item, rather than an empty one.
  if (pending.questions.length) items.push({ kind: 'question', questions: [...pending.questions] })
  return [...items, ...pending.agentCalls.map(call => ({ kind: 'agentCall' as const, call }))]
}

/** Ids of the requests that an item answers. A plan that didn't come as a permission has none. */
export function attentionRequestIds(item: AttentionItem): string[] {
  switch (item.kind) {
    case 'permission':
      return [item.permission.requestId]
    case 'plan':
      return item.requestId === undefined ? [] : [item.requestId]
    case 'question':
      // One question item may answer several requests, so this can return more than one id.
      return item.questions.map(pendingQuestionKey)
    case 'agentCall':
      return [item.call.requestId]
  }
}
