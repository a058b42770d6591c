/*
 * Turns the disk news in the app state into inbox items, and tells separately whether the disk
 * status and the disk log have arrived.
 */
import { computed } from 'vue'
import { buildDiskInboxItems, DISK_LOW_KEY } from '@/model/inbox/disk-items.ts'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

export function createDiskSource({ state }: Pick<Velmora, 'state'>): InboxSource {
  const items = computed<readonly UndatedInboxItem[]>(before => {
    const news = state.diskInboxNews ? buildDiskInboxItems(state.diskInboxNews) : []
    // A null `atMs` is left out entirely, because `inbox-items.ts` only dates an item itself if
    // the field is undefined.
    return keepEqualItems(
      before,
      news.map(({ atMs, ...item }) => ({ ...item, ...(atMs !== null && { atMs }) })),
    )
  })
  const isStatusKnown = () => !!state.diskInboxNews?.diskStatus
  const isLogKnown = () => state.diskInboxNews?.diskLogLoaded === true
  return {
    prefixes: ['disk:'],
    items: () => items.value,
    isLoaded: key => (key === DISK_LOW_KEY ? isStatusKnown() : isLogKnown()),
    loadedParts: () => [isStatusKnown(), isLogKnown()],
  }
}
