import { shallowReactive } from 'vue'
import type { InboxItem, UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import type { InboxResolutionReason } from '@/model/inbox/resolutions.ts'

export interface InboxSource {
  prefixes: readonly string[]
  /**
   * Returns the same list unless an item has changed. Sources that depend on the time read it from `nowMs`, which is updated when
   * something is due.
   */
  items: (nowMs: () => number) => readonly UndatedInboxItem[]
  /** False until the data is loaded that tells whether the item still exists. */
  isLoaded: (key: string) => boolean
  /** The loaded parts, if they differ between items. */
  loadedParts?: () => readonly unknown[]
  /** Why an item disappeared or was replaced. */
  explain?: (item: InboxItem, replacement: InboxItem | undefined) => InboxResolutionReason
}

const sources = shallowReactive<InboxSource[]>([])

/** Adds the items of an area that is loaded later. Call once per area. */
export function offerInboxSource(source: InboxSource): void {
  sources.push(source)
}
export function offeredInboxSources(): readonly InboxSource[] {
  return sources
}
