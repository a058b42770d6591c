/*
 * Builds the inbox's part of the store from smaller pieces and joins their operations into one
 * object. The items come first, the list model reads them, and the detail pane and the navigation
 * build on both, so the order of creation matters. Alongside, the store's shared counts follow the
 * visible items, and removing a project deletes its triage records.
 */
import { watch } from 'vue'
import { inboxCounts } from '@/model/inbox/triage-filters.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import type { Velmora } from '../store-slices.ts'
import { createInboxDetail, type InboxDetail } from './detail-pane.ts'
import { createInboxItems, type InboxItems } from './inbox-items.ts'
import { createInboxNavigation, type InboxNavigation } from './inbox-navigation.ts'
import { createInboxTriage, type InboxTriage } from './inbox-triage.ts'
import { keepInboxInStep } from './inbox-upkeep.ts'
import { changeTriage } from './triage.ts'
import { createInboxListModel, type InboxListModel } from './list-model.ts'

export interface Inbox extends InboxItems, InboxTriage, InboxListModel, InboxDetail, InboxNavigation {}

function createInbox(state: AppState, store: Velmora): StoreArea<Inbox> {
  const items = createInboxItems(store)
  const list = createInboxListModel(store, items)
  const detail = createInboxDetail(store, items, list)
  keepInboxInStep(store, items)
  watch(
    () => inboxCounts(items.inboxVisibleItems.value),
    ({ needsYou, updates }) => {
      // Writes only when a number differs. A new object with equal numbers would still notify
      // whatever depends on the counts.
      const before = store.inboxCounts.value
      if (before.needsYou !== needsYou || before.updates !== updates)
        store.inboxCounts.value = { needsYou, updates }
    },
    { immediate: true },
  )
  return {
    operations: {
      ...items,
      ...createInboxTriage(store, items),
      ...list,
      ...detail,
      ...createInboxNavigation(store, items, list, detail),
    },
    followProject({ kind, projectId }) {
      const { inbox } = state
      if (kind !== 'removed' || !inbox) return
      // A removed project's pull requests are never reported as gone, so their records are deleted here.
      const isOfProject = (key: string) => key.startsWith(`pr:${projectId}#`)
      // Copies a record without the project's keys. For project `web`, `pr:web#12` is dropped, but
      // `pr:web2#12` stays because the `#` ends the id.
      const without = <T>(record: Readonly<Record<string, T>>) =>
        Object.fromEntries(Object.entries(record).filter(([key]) => !isOfProject(key)))
      // The selection is cleared only if it points to one of the deleted pull requests.
      changeTriage(state, {
        seen: without(inbox.seen),
        done: without(inbox.done),
        snoozed: without(inbox.snoozed),
        firstSeen: without(inbox.firstSeen),
        selected: inbox.selected && isOfProject(inbox.selected) ? null : inbox.selected,
      })
    },
  }
}

export const useInbox = lateArea(createInbox)
