import { shallowReactive } from 'vue'
import type { InboxItem, UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import type { InboxResolutionReason } from '@/model/inbox/resolutions.ts'

/** One part of the application that wants the person at times. */
export interface InboxSource {
  /** With what the keys of its items begin. */
  prefixes: readonly string[]
  /** A new list only when something in it has changed. Who needs the time asks for it here: it moves when something comes due. */
  items: (nowMs: () => number) => readonly UndatedInboxItem[]
  /** False while nobody knows whether the item with this key is still there. */
  isLoaded: (key: string) => boolean
  /** What is loaded, where that isn't the same for all of its items. */
  loadedParts?: () => readonly unknown[]
  /** Why an item went away, or became another one. */
  explain?: (item: InboxItem, replacement: InboxItem | undefined) => InboxResolutionReason
}

const sources = shallowReactive<InboxSource[]>([])

/** For areas whose code comes late: from then on the inbox shows what they tell. Once for each area. */
export function offerInboxSource(source: InboxSource): void {
  sources.push(source)
}
export function offeredInboxSources(): readonly InboxSource[] {
  return sources
}
