import { shallowReactive } from 'vue'
import type { InboxItem, UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import type { InboxResolutionReason } from '@/model/inbox/resolutions.ts'

export interface InboxSource {
  prefixes: readonly string[]
  /**
   * Returns the source's items, and the same list unless one has changed. Items that depend on the time read it from `nowMs`,
   * which is updated when something is due.
   */
  items: (nowMs: () => number) => readonly UndatedInboxItem[]
  /** Whether the data is loaded that shows if the item still exists. Until then, a missing item isn't regarded as resolved. */
  isLoaded: (key: string) => boolean
  /** Returns which parts of the data are loaded. Only needed if they are loaded one by one. */
  loadedParts?: () => readonly unknown[]
  /** Returns why an item has disappeared or was replaced. */
  explain?: (item: InboxItem, replacement: InboxItem | undefined) => InboxResolutionReason
}

const sources = shallowReactive<InboxSource[]>([])

/** Adds a source of items. For areas that are loaded later; call it once per area. */
export function offerInboxSource(source: InboxSource): void {
  sources.push(source)
}
export function offeredInboxSources(): readonly InboxSource[] {
  return sources
}
