import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'
import { onAppStateReset } from '@/store/app/state-reset.ts'
import { state } from '@/store/app/state.ts'

const SAVE_MS = 300
/** Of what may be run at any moment: half a command would do something else. */
const SAVE_LIVE_MS = 3000

/** Keeps what is edited as a draft of its pane, and saves it when the person pauses. */
export function useAutomationGraphPersistence(options: {
  automation: () => Automation | null
  /** Whether runs begin without the person. */
  isLive: () => boolean
  save: (automationId: string, graph: AutomationGraph, base?: AutomationGraph) => Promise<void>
  reportError: (error: unknown) => void
}) {
  const { automation, isLive, reportError, save } = options
  const draft = useWorkspaceDraft<AutomationGraph | null>(
    () => {
      const id = automation()?.id
      return id ? ['automation', id, 'graph'] : null
    },
    () => null,
  )
  /** What was stored last of the draft, or what it began with; unknown for one that was left by an earlier page. */
  let base: { graph?: AutomationGraph } = {}
  let pending: (() => Promise<void>) | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** One write after the other; a failed one doesn't hold up the next. */
  let tail = Promise.resolve()

  /** What waited when the drafts were dropped isn't written any more. */
  let generation = 0
  onAppStateReset(state, () => {
    generation++
    pending = null
  })

  function flush(): Promise<void> {
    clearTimeout(timer)
    const write = pending
    pending = null
    if (write) tail = tail.then(write)
    return tail
  }
  function persist(graph: AutomationGraph): void {
    const id = automation()?.id
    if (!id) return
    if (!draft.value.value) base = { graph: automation()?.graph }
    const from = base
    draft.value.value = graph
    const clear = draft.captureClear()
    const own = generation
    pending = async () => {
      if (own !== generation) return
      try {
        await save(id, graph, from.graph).catch((error: unknown) => {
          // A phone hears that it never arrived only when it is connected again.
          if (!(isRequestLost(error) && hasBackend())) throw error
          return save(id, graph, from.graph)
        })
        // What is taken back after this isn't somebody else's, to be kept.
        from.graph = graph
        clear()
      } catch (error) {
        reportError(error)
      }
    }
    clearTimeout(timer)
    timer = setTimeout(() => void flush(), isLive() ? SAVE_LIVE_MS : SAVE_MS)
  }
  // What was edited last is written under its own name.
  watch(
    () => automation()?.id,
    () => {
      void flush()
      base = {}
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => void flush())
  useEventListener(window, 'pagehide', () => void flush())
  // Whoever leaves a field has written what they wanted to.
  useEventListener(window, 'focusout', () => void flush())
  // What couldn't be saved while the backend was away.
  const unfollow = getActivePlatformAdapter().connectivity.onReady(() => {
    if (draft.value.value) persist(draft.value.value)
  })
  onScopeDispose(unfollow)

  return {
    persist,
    flush,
    graph: (): AutomationGraph | null => draft.value.value ?? automation()?.graph ?? null,
    /** Null while something of the person's isn't saved. */
    savedGraph: (): AutomationGraph | null => (draft.value.value ? null : (automation()?.graph ?? null)),
  }
}
