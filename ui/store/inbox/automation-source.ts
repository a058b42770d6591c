/*
 * Turns the automation notifications in the state into inbox items. The computed list is rebuilt
 * when the notifications or the known automations change. While the notifications are still null,
 * `items` gives an empty list, and only `isLoaded` tells this apart from having none.
 */
import type { AutomationNotification } from '@shared/automations/records.ts'
import { computed } from 'vue'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

/** The inbox items for what automations have reported. */
export function createAutomationSource({ state }: Pick<Velmora, 'state'>): InboxSource {
  function itemOf(notification: AutomationNotification): UndatedInboxItem[] {
    const { atMs, automationId, body, executionId, id, title, urgency } = notification
    const automation = state.data.automations.find(known => known.id === automationId)
    // A notification whose automation isn't in the state gives no item: `flatMap` drops the empty
    // array.
    if (!automation) return []
    return [
      {
        key: `automation:${id}`,
        occurrence: `${executionId} ${atMs}`,
        kind: 'automation',
        bucket: urgency === 'high' ? 'needsYou' : 'update',
        projectId: automation.projectId,
        title,
        subtitle: toPlainExcerpt(body, 160) || automation.name,
        source: { kind: 'automation', automationId, executionId },
        atMs,
      },
    ]
  }
  // `before` is the result of the previous run, and undefined on the first one.
  const items = computed<readonly UndatedInboxItem[]>(before =>
    keepEqualItems(before, (state.automationNotifications ?? []).flatMap(itemOf)),
  )
  return {
    prefixes: ['automation:'],
    items: () => items.value,
    isLoaded: () => state.automationNotifications !== null,
    explain: () => 'cleared',
  }
}
