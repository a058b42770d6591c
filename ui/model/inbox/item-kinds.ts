/** Whether the person has to act or is only informed. */
export type InboxBucket = 'needsYou' | 'update'

interface KindFacts {
  bucket: InboxBucket
  caption: string
  icon: string
}
/** The kinds of inbox items, in the order in which the list groups them. */
export const INBOX_KINDS = {
  diskSpaceLow: { bucket: 'needsYou', caption: 'Disk space', icon: 'lucide:hard-drive' },
  diskSpaceSweep: { bucket: 'update', caption: 'Cleanup result', icon: 'lucide:hard-drive' },
  diskSpaceFailure: { bucket: 'needsYou', caption: 'Cleanup failed', icon: 'lucide:triangle-alert' },
  extension: { bucket: 'update', caption: 'Extension', icon: 'lucide:puzzle' },
  usageLimit: { bucket: 'needsYou', caption: 'Usage limit', icon: 'lucide:gauge' },
  aiPermission: { bucket: 'needsYou', caption: 'Permission request', icon: 'lucide:shield' },
  aiQuestion: { bucket: 'needsYou', caption: 'Question', icon: 'lucide:message-circle-question-mark' },
  aiPlan: { bucket: 'needsYou', caption: 'Plan ready for review', icon: 'lucide:list-checks' },
  aiNextStep: { bucket: 'needsYou', caption: 'Next step', icon: 'lucide:message-circle-question-mark' },
  aiCompletion: { bucket: 'update', caption: 'Thread finished', icon: 'lucide:bot' },
  aiNotification: { bucket: 'update', caption: 'Agent notification', icon: 'lucide:bell' },
  prReviewRequested: { bucket: 'needsYou', caption: 'Review requested', icon: 'lucide:eye' },
  prChecksFailing: { bucket: 'update', caption: 'Checks failing', icon: 'lucide:circle-x' },
  prApproved: { bucket: 'update', caption: 'Approved', icon: 'lucide:circle-check' },
  prChangesRequested: {
    bucket: 'update',
    caption: 'Changes requested',
    icon: 'lucide:message-square-diff',
  },
  prMerged: { bucket: 'update', caption: 'Merged', icon: 'lucide:git-merge' },
  scriptFailed: { bucket: 'update', caption: 'Script exited', icon: 'lucide:terminal' },
  automation: { bucket: 'update', caption: 'Automation', icon: 'lucide:workflow' },
} as const satisfies Record<string, KindFacts>
/**
 * `as const` keeps the row names as literals, while `satisfies` still checks the facts of each
 * row. A new row therefore widens this union, and a table typed as a record over it, such as
 * `INBOX_KIND_LOOKS`, stops compiling until it has that row too.
 */
export type InboxItemKind = keyof typeof INBOX_KINDS

/** Notifications of agents that are older than this are no longer shown. */
export const INBOX_OCCURRENCE_WINDOW_MS = 72 * 3_600_000

/**
 * The order is a priority: of several pending requests, the pair that stands first here decides
 * the item's kind. A request kind without a pair, such as `agentCall`, never creates an item by
 * itself.
 */
const INBOX_PENDING_KINDS = [
  ['permission', 'aiPermission'],
  ['question', 'aiQuestion'],
  ['plan', 'aiPlan'],
  ['nextStep', 'aiNextStep'],
] as const
export type InboxPendingKind = (typeof INBOX_PENDING_KINDS)[number][0]

/**
 * Reads the pairs backwards. A kind without a pair, such as `aiCompletion`, gives 'question'
 * instead of an error, so callers that must tell them apart have to check the item's kind first.
 */
export function pendingKindOfInboxKind(kind: InboxItemKind): InboxPendingKind {
  return INBOX_PENDING_KINDS.find(([, inboxKind]) => inboxKind === kind)?.[0] ?? 'question'
}
export function inboxKindOfThread(thread: {
  pending: readonly { kind: string }[]
  unreadBadge: string | null
}): InboxItemKind | null {
  // The outer search runs over the pairs, not over the requests, so the time of arrival doesn't
  // matter: a question followed by a permission request gives `aiPermission`.
  const waiting = INBOX_PENDING_KINDS.find(([kind]) => thread.pending.some(pending => pending.kind === kind))
  // A pending request hides a finished turn. The completion counts only when nothing is waiting,
  // and null means that the thread has neither.
  return waiting?.[1] ?? (thread.unreadBadge === 'completion' ? 'aiCompletion' : null)
}
