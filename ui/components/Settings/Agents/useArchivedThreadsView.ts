/*
 * Prepares the archived threads for a list with a project filter, a search and date headings.
 * Threads come from the store grouped by project; the filter picks groups, the search picks
 * threads, and the rest is grouped by date. Deleting takes two steps, with the ID of the thread in
 * question held in between, while restoring acts at once.
 */
import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { type DateGroup, groupByDate, matchesThreadQuery } from '@/model/settings/archived-threads.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { Velmora } from '@/store/store-slices.ts'

/**
 * Filter values that stand beside real project IDs: one for no filter, one for threads whose
 * project is missing.
 */
const ALL = '__all__'
const ORPHAN = '__orphan__'

export interface ArchivedThreadsView {
  total: ComputedRef<number>
  query: Ref<string>
  projectFilter: Ref<string>
  projectItems: ComputedRef<{ label: string; value: string; count: number; icon?: string }[]>
  /** Name of the project for a thread's row. Undefined if the list shows only one project anyway. */
  rowProjectName: (entry: AiSessionHistoryEntry) => string | undefined
  dateGroups: ComputedRef<DateGroup<AiSessionHistoryEntry>[]>
  pendingDeleteId: Ref<string | null>
  restore: (entry: AiSessionHistoryEntry) => void
  requestDelete: (entry: AiSessionHistoryEntry) => void
  confirmDelete: (entry: AiSessionHistoryEntry) => void
  cancelDelete: () => void
}

export function useArchivedThreadsView(
  store: Pick<
    Velmora,
    | 'deleteAiSessionHistoryEntry'
    | 'getArchivedAiSessionHistoryGroupedByProject'
    | 'setAiSessionArchived'
    | 'state'
  >,
): ArchivedThreadsView {
  const toasts = useToastQueue()
  const query = ref('')
  const projectFilter = ref(ALL)
  const pendingDeleteId = ref<string | null>(null)
  const groups = computed(() =>
    store.getArchivedAiSessionHistoryGroupedByProject().map(({ entries, project }) => ({
      value: project?.id ?? ORPHAN,
      name: project?.name ?? 'Other sessions',
      entries,
    })),
  )
  // Counts all archived threads, whatever the filter and the search.
  const total = computed(() => groups.value.reduce((sum, { entries }) => sum + entries.length, 0))
  const shown = computed(() => {
    const wanted = groups.value.filter(({ value }) => value === projectFilter.value)
    // "All projects" matches no group and therefore shows every group. The same happens when the
    // chosen project has no group any more: after its last thread is restored, the list shows the
    // other projects instead of nothing.
    return (wanted.length ? wanted : groups.value).flatMap(({ entries }) => entries)
  })
  return {
    total,
    query,
    projectFilter,
    projectItems: computed(() => [
      { label: 'All projects', value: ALL, count: total.value },
      ...groups.value.map(({ entries, name, value }) => ({
        label: name,
        value,
        icon: 'i-lucide-folder',
        count: entries.length,
      })),
    ]),
    rowProjectName: entry =>
      projectFilter.value === ALL
        ? groups.value.find(({ entries }) => entries.includes(entry))?.name
        : undefined,
    dateGroups: computed(() =>
      groupByDate(shown.value.filter(entry => matchesThreadQuery(entry, query.value))),
    ),
    pendingDeleteId,
    restore: ({ id }) => void store.setAiSessionArchived(id, false),
    // Only one ID is held, so a request for another thread replaces the first.
    requestDelete: ({ id }) => (pendingDeleteId.value = id),
    confirmDelete({ id }) {
      // Cleared before the deletion starts, so the question closes at once. If the deletion fails,
      // a toast reports it and the user has to ask again.
      pendingDeleteId.value = null
      store.deleteAiSessionHistoryEntry(id).catch((error: unknown) =>
        toasts.add({
          title: 'Could not delete the thread',
          description: toErrorMessage(error),
          color: 'error',
        }),
      )
    },
    cancelDelete: () => (pendingDeleteId.value = null),
  }
}
