import type {
  SemanticChunk,
  SemanticGroupingRun,
  StoredSemanticGrouping,
} from '@shared/pull-requests/semantic-grouping.ts'
import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { isSemanticGroupingStale, REPORT_REMINDER } from '@/model/pull-requests/semantic/grouping-run.ts'
import { getActivePlatformAdapter, hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { type GroupedPullRequest, groupingPlace } from '@/store/pull-requests/semantic-grouping-runs.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type GroupingRun, useSemanticGroupingRun } from './useSemanticGroupingRun.ts'

const LOG = '[semantic-changes]'
const FORMAT = 2

interface ShownGrouping {
  stored: StoredSemanticGrouping
  chunks: readonly SemanticChunk[] | null
}
interface Probe {
  head: string
  newChunkCount: number | null
}
/** For each pull request, the commit for which its groups were last checked. */
const probes = shallowRef<ReadonlyMap<string, Probe>>(new Map())

export function useSemanticGrouping(source: {
  binding: () => GroupedPullRequest | null
  headSha: () => string | null
  visible: () => boolean
}): Pick<GroupingRun, 'status' | 'progress' | 'failure' | 'updating' | 'cancel'> & {
  shown: Readonly<Ref<ShownGrouping | null>>
  stale: ComputedRef<boolean>
  /** Number of changes that were added since the grouping; null if unknown. */
  newChunkCount: ComputedRef<number | null>
  sessionThreadId: ComputedRef<string | null>
  generate: () => Promise<void>
  update: () => Promise<void>
  reloadStored: () => Promise<unknown>
} {
  const { binding, headSha, visible } = source
  const store = useVelmora()
  const shown = shallowRef<ShownGrouping | null>(null)
  let applied = 0

  async function readChunks({ grouping }: StoredSemanticGrouping): Promise<SemanticChunk[] | null> {
    const { formatVersion, snapshotId } = grouping
    const place = binding()
    if (!place || formatVersion !== FORMAT || !snapshotId) return null
    try {
      const payload = { ...groupingPlace(place), snapshotId }
      return (await invokeBackend('get_pull_request_semantic_snapshot', payload)).chunks
    } catch (error) {
      console.error(`${LOG} reading saved snapshot failed:`, error)
      return null
    }
  }
  /** Shows groups together with their hunks. Without the hunks, everything would be in "Other changes" for a moment. */
  async function apply(stored: StoredSemanticGrouping | null): Promise<void> {
    const turn = ++applied
    const chunks = stored && (await readChunks(stored))
    if (turn === applied) shown.value = stored && { stored, chunks }
  }
  async function loadStored(): Promise<StoredSemanticGrouping | null> {
    const place = binding()
    if (!place || !hasBackend()) return null
    try {
      const stored = await invokeBackend('get_pull_request_semantic_groups', groupingPlace(place))
      await apply(stored)
      return stored
    } catch (error) {
      console.error(`${LOG} reading the stored grouping failed:`, error)
      return null
    }
  }

  const run = useSemanticGroupingRun({
    binding,
    loadStored,
    hasStored: () => shown.value !== null,
    sendFollowUp: threadId =>
      store.sendAiPrompt(aiThreadSessionKey(threadId), REPORT_REMINDER, [], { recordHistory: false }),
  })
  const { liveThreadId, startWith, status } = run
  void loadStored().then(async stored => {
    if (stored && status.value === 'empty') status.value = 'ready'
    await run.reconnect()
  })

  async function update(): Promise<void> {
    let preview: StoredSemanticGrouping | undefined
    let threadId: string | undefined
    async function start(): Promise<SemanticGroupingRun | null> {
      const payload = { ...groupingPlace(binding()!), startRun: true }
      const reply = await invokeBackend('refresh_pull_request_semantic_grouping', payload)
      if (reply.kind === 'carried') await apply(reply.stored)
      if (reply.kind !== 'started') return null
      ;({ preview, threadId } = reply)
      return reply
    }
    await startWith(start, true)
    // Show the existing groups while the agent adds the new changes to them.
    if (preview && liveThreadId.value === threadId) await apply(preview)
  }

  const stale = computed(() =>
    isSemanticGroupingStale(shown.value?.stored ?? null, { headSha: headSha() ?? '' }),
  )
  const probeKey = () => {
    const place = binding()
    if (!place) return null
    const { forge = null, instance = null } = place
    const { recoveryIdentity } = getActivePlatformAdapter().connectivity
    return JSON.stringify([recoveryIdentity, forge, instance, ...Object.values(groupingPlace(place))])
  }
  const setProbe = (key: string, probe: Probe) => (probes.value = new Map(probes.value).set(key, probe))
  /** After new commits, let the backend check the groups. Often they still apply, and no agent is needed. */
  watch(
    () => [visible(), stale.value, status.value, headSha(), probeKey()] as const,
    async ([isVisible, isStale, state, head, key]) => {
      const place = binding()
      if (!isVisible || !isStale || state !== 'ready' || !head || !key || !place || !hasBackend()) return
      if (probes.value.get(key)?.head === head) return
      setProbe(key, { head, newChunkCount: null })
      try {
        const payload = { ...groupingPlace(place), startRun: false }
        const reply = await invokeBackend('refresh_pull_request_semantic_grouping', payload)
        if (headSha() !== head || probeKey() !== key || status.value !== 'ready') return
        if (reply.kind === 'carried') await apply(reply.stored)
        if (reply.kind === 'needsRun') setProbe(key, { head, newChunkCount: reply.newChunkCount })
      } catch (error) {
        console.error(`${LOG} carrying the grouping forward failed:`, error)
      }
    },
    { immediate: true },
  )

  return {
    ...run,
    shown,
    stale,
    newChunkCount: computed(() => {
      const probe = probes.value.get(probeKey() ?? '')
      return probe && probe.head === headSha() ? probe.newChunkCount : null
    }),
    sessionThreadId: computed(() => {
      if (status.value === 'loading') return liveThreadId.value
      return status.value === 'ready' ? (shown.value?.stored.threadId ?? null) : null
    }),
    generate: () =>
      startWith(
        () => invokeBackend('start_pull_request_semantic_grouping', groupingPlace(binding()!)),
        false,
      ),
    update,
    reloadStored: loadStored,
  }
}
