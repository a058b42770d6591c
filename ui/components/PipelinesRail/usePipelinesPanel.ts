/*
 * Keeps the filters, loaded rows and expanded state of the pipelines panel, and flattens them into
 * one list of headings, targets and runs. A change of filter starts a new load, scrolling near the
 * end appends a page, and a new summary revision reloads what is there. These reads share a cursor
 * and a generation number, by which answers to outdated queries are recognized and dropped. The
 * panel is created once by a providing component, and its descendants inject that same instance.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { PipelineCounts, PipelineRow, PipelineRun } from '@shared/extensions/pipelines.ts'
import { refDebounced } from '@vueuse/core'
import { computed, inject, type InjectionKey, provide, ref, shallowRef, watch } from 'vue'
import { toggleListItem } from '@/model/app/lists.ts'
import { findPipelineChannel } from '@/model/extensions/pipeline-buttons.ts'
import { pipelineProjectLabel } from '@/model/extensions/pipeline-hover.ts'
import { useExtensionsInbox } from '@/store/extensions/extensions-inbox.ts'
import { usePipelines } from '@/store/extensions/pipelines-area.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export type PipelinesPanelItem = { id: string } & (
  | { kind: 'project'; projectId: string | null; label: string; counts?: PipelineCounts }
  | { kind: 'target'; row: PipelineRow; expanded: boolean }
  | { kind: 'run'; row: PipelineRow; run: PipelineRun }
)

const PAGE = 200
/**
 * Counted in items of the flattened list, so headings and expanded runs count too.
 */
const NEAR_END = 40

function createPipelinesPanel() {
  const store = useVelmora()
  const { state } = store
  const pipelines = usePipelines()
  const inbox = useInbox()
  const channel = computed(() => state.explorer.pipelinesChannel)
  const query = ref('')
  // Loading follows this delayed text, so typing doesn't cause a query per key.
  const settledQuery = refDebounced(query, 200)
  const status = ref<'all' | 'attention'>('all')
  const scope = ref<'all' | 'project'>('all')
  const projectId = computed(() => (scope.value === 'project' ? store.activeSpace.value : null))
  const shown = computed(
    () => store.sidebarView.value === 'pipelines' && !store.inboxOpen.value && pipelines.enabled.value,
  )

  const rows = shallowRef<readonly PipelineRow[]>([])
  const expanded = ref<string[]>([])
  const loaded = ref(false)
  let cursor: string | undefined
  let isLoading = false
  /** Increases with each new query, so that answers to older ones are dropped. */
  let generation = 0

  const ask = (from: string | undefined) =>
    pipelines.listPipelines({
      channel: channel.value,
      projectId: projectId.value ?? undefined,
      status: status.value,
      query: settledQuery.value.trim(),
      cursor: from,
      limit: PAGE,
    })
  // Runs one read under the generation it belongs to. Once a newer load has begun, an older read
  // may neither report its error nor clear isLoading, which by then belongs to the newer one.
  async function read(work: (isCurrent: () => boolean) => Promise<void>, own: number): Promise<void> {
    const isCurrent = () => generation === own
    isLoading = true
    try {
      await work(isCurrent)
    } catch (error) {
      if (isCurrent()) state.error = toErrorMessage(error)
    }
    if (isCurrent()) isLoading = false
  }
  // Loads from the start until at least the wanted number of rows is there or no page is left. It
  // doesn't wait for a running read: the raised generation makes that one outdated.
  const load = (wanted = PAGE) =>
    read(async isCurrent => {
      const found: PipelineRow[] = []
      let next: string | undefined
      do {
        const page = await ask(next)
        if (!isCurrent()) return
        found.push(...page.rows)
        next = page.nextCursor
      } while (next && found.length < wanted)
      // Change these only when everything is loaded. After a failure, the old rows stay.
      cursor = next
      rows.value = found
      loaded.value = true
    }, ++generation)
  function loadMore(): void {
    // A second call during a read would ask with the same cursor and append the same rows twice.
    if (!cursor || isLoading || !shown.value) return
    void read(async isCurrent => {
      const page = await ask(cursor)
      if (!isCurrent()) return
      rows.value = [...rows.value, ...page.rows]
      // This read keeps the current generation instead of raising it, so a new load can still
      // replace it.
      cursor = page.nextCursor
    }, generation)
  }

  let refreshed = ''
  watch(
    [shown, channel, projectId, status, settledQuery],
    () => {
      // Names what was last refreshed. A new status or query leaves it equal, so the rows are
      // loaded again without a refresh. Hiding the panel empties it, so showing the panel again
      // does refresh.
      const wanted = shown.value ? `${channel.value} ${projectId.value}` : ''
      if (wanted && wanted !== refreshed)
        pipelines.refreshPipelines(channel.value, projectId.value ?? undefined)
      refreshed = wanted
      if (!wanted) return
      loaded.value = false
      expanded.value = []
      void load()
    },
    { immediate: true },
  )
  watch(
    () => state.pipelinesSummary?.revision,
    () => shown.value && loaded.value && void load(Math.max(PAGE, rows.value.length)),
  )

  const nameOf = (id: string) => store.getProjectById(id)?.name
  const items = computed((): PipelinesPanelItem[] => {
    const projects = findPipelineChannel(state, channel.value)?.projects
    // Headings appear when the loaded rows belong to more than one project, so a later page can
    // bring them in.
    const isGrouped = !projectId.value && new Set(rows.value.map(row => row.projectId)).size > 1
    return rows.value.flatMap((row, index): PipelinesPanelItem[] => {
      // Compares neighbours, so a project whose rows aren't adjacent gets several headings. For
      // projects A, B, A there are three, and the index in their ids keeps the two for A distinct.
      const isFirst = isGrouped && row.projectId !== rows.value[index - 1]?.projectId
      const isExpanded = expanded.value.includes(row.key)
      const counts = projects?.find(one => one.projectId === row.projectId)?.counts
      return [
        ...(isFirst || (isGrouped && index === 0)
          ? [
              {
                id: `project:${index}:${row.projectId ?? ''}`,
                kind: 'project' as const,
                projectId: row.projectId,
                label: pipelineProjectLabel(row.projectId, nameOf),
                ...(counts && { counts }),
              },
            ]
          : []),
        { id: `target:${row.key}`, kind: 'target', row, expanded: isExpanded },
        ...(isExpanded ? row.runs : []).map(run => ({
          id: `run:${row.key}:${run.runId}`,
          kind: 'run' as const,
          row,
          run,
        })),
      ]
    })
  })

  /** Finds the inbox items that are about the listed pipelines. */
  const extensionsInbox = useExtensionsInbox()
  const inboxKeys = computed(() => {
    const visible = new Set(inbox.inboxVisibleItems.value.map(({ key }) => key))
    const keys = new Map<string, string>()
    for (const { installationId, key, linkId, projectId: owner } of extensionsInbox.linked.value) {
      // Arrays are compared by identity in a Map, so the three parts are joined into a string.
      // inboxKeyFor must use the same parts in the same order.
      const target = JSON.stringify([installationId, owner, linkId])
      // Skips items that the inbox doesn't show. If several belong to one pipeline, the first is
      // kept.
      if (visible.has(key) && !keys.has(target)) keys.set(target, key)
    }
    return keys
  })

  return {
    channel,
    query,
    status,
    scope,
    activeProjectId: store.activeSpace,
    loaded,
    items,
    filtered: computed(
      () => settledQuery.value.trim() !== '' || status.value !== 'all' || projectId.value !== null,
    ),
    toggleExpanded: (key: string) => (expanded.value = toggleListItem(expanded.value, key)),
    // Takes the index of the last item drawn. With 200 items, loading more starts from index 160.
    handleUpdate: (last: number) => last >= items.value.length - NEAR_END && loadMore(),
    inboxKeyFor: ({ linkId, projectId: owner, provider }: PipelineRow) =>
      linkId ? inboxKeys.value.get(JSON.stringify([provider.installationId, owner, linkId])) : undefined,
    openInInbox(key: string) {
      inbox.clearInboxChecked()
      // The panel doesn't count as shown while the inbox is open, so closing the inbox makes it
      // refresh and load again.
      store.setInboxOpen(true)
      inbox.revealInboxKey(key)
    },
  }
}
type PipelinesPanel = ReturnType<typeof createPipelinesPanel>
/**
 * Not exported, so the panel is reached through the two functions below.
 */
const KEY: InjectionKey<PipelinesPanel> = Symbol('pipelines-panel')

export function providePipelinesPanel(): PipelinesPanel {
  const panel = createPipelinesPanel()
  provide(KEY, panel)
  return panel
}
export function usePipelinesPanel(): PipelinesPanel {
  // The null default avoids Vue's own warning and leads to the clearer error below.
  const panel = inject(KEY, null)
  if (!panel) throw new Error('usePipelinesPanel needs an enclosing PipelinesPanel')
  return panel
}
