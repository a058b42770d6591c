/*
 * Turns occurrences from extensions into inbox items, in the order they come. The notification
 * rules give each occurrence a mode; "off" drops it, and any other mode is stored in the item. An
 * item's key names its source, so occurrences from one source share it, while `occurrence` joins
 * the occurrence id and its sequence.
 */
import type {
  ExtensionInboxOccurrence,
  ExtensionNotificationMode,
  ExtensionNotificationRuleSet,
} from '@shared/extensions/inbox.ts'
import type { InboxItem } from '../inbox/inbox-item.ts'

/** Notification rules of extensions, by project id or "global". */
export type ExtensionRules = Readonly<Record<string, readonly ExtensionNotificationRuleSet[]>>
export const GLOBAL_RULES = 'global'

export function extensionSourceKey({
  installationId,
  projectId,
  sourceId,
}: ExtensionInboxOccurrence): string {
  // Installation `a` with source `s` and no project gives `ext:a:global:s`.
  return `ext:${installationId}:${projectId ?? 'global'}:${sourceId}`
}

/** How the person is notified: by the project's rule, else the global one, else depending on the urgency. */
function extensionNotificationMode(
  { eventKind, installationId, projectId, urgency }: ExtensionInboxOccurrence,
  rules: ExtensionRules,
): Exclude<ExtensionNotificationMode, 'inherit'> {
  const entryIn = (scope: string) =>
    rules[scope]
      ?.find(set => set.installationId === installationId)
      ?.entries.find(entry => entry.eventKind === eventKind)
  // A project's entry is read through `project` and the global one through `global`. "inherit" or
  // a missing entry passes the choice on: if the project says "inherit" and the global rule says
  // "off", the result is "off". If both inherit, the urgency decides.
  const own = projectId === null ? undefined : entryIn(projectId)?.project
  const chosen = own && own !== 'inherit' ? own : entryIn(GLOBAL_RULES)?.global
  if (chosen && chosen !== 'inherit') return chosen
  return urgency === 'needsYou' ? 'notify' : 'inbox'
}

export function buildExtensionInboxItems(
  occurrences: readonly ExtensionInboxOccurrence[],
  rules: ExtensionRules,
): InboxItem[] {
  return occurrences.flatMap((one): InboxItem[] => {
    const mode = extensionNotificationMode(one, rules)
    if (mode === 'off') return []
    const { extensionId, installationId, paneId, projectId } = one
    return [
      {
        key: extensionSourceKey(one),
        occurrence: `${one.occurrenceId}@${one.sequence}`,
        kind: 'extension',
        bucket: one.urgency,
        projectId,
        title: one.title,
        subtitle: [one.extensionName, one.eventLabel, one.subtitle].filter(Boolean).join(' · '),
        source: { kind: 'extension', installationId, extensionId, paneId: paneId ?? '', projectId },
        atMs: one.atMs,
        notificationMode: mode,
      },
    ]
  })
}
