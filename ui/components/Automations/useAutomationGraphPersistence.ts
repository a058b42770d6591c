import type { Automation, AutomationGraph } from '@shared/automations/records.ts'
import { useEventListener } from '@vueuse/core'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import { hearSpareKeys } from '@/commands/shortcuts/window-keys.ts'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { getActivePlatformAdapter, hasBackend } from '@/platform/backend-bridge.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'
import { onAppStateReset } from '@/store/app/state-reset.ts'
import { state } from '@/store/app/state.ts'

const SAVE_MS = 300

export function useAutomationGraphPersistence(options: {
  automation: () => Automation | null
  isLive: () => boolean
  save: (automationId: string, graph: AutomationGraph, base?: AutomationGraph) => Promise<void>
  reportError: (error: unknown) => void
}) {
  const { automation, isLive, reportError, save } = options
  /** The graph with unsaved changes, and the saved one on which it is based. */
  const draft = useWorkspaceDraft<{ graph: AutomationGraph; base: AutomationGraph } | null>(
    () => {
      const id = automation()?.id
      return id ? ['automation', id, 'graph'] : null
    },
    () => null,
  )
  let base: { graph: AutomationGraph } | null = null
  let pending: (() => Promise<void>) | null = null
  /** Set while a finished change waits to be saved. */
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Resolves when the last save has ended. Each save waits for the one before, even if that fails. */
  let tail = Promise.resolve()
  let latest: unknown
  let hasFailed = false
  /** Whether a change is being made or saved here. */
  const isUnderWay = ref(false)
  /** Whether the person is writing a text that is saved only when they have finished it. */
  const isUnfinished = ref(false)
  /** Whether the person left in the middle of a text, for example by closing the pane or the window. */
  const isLeft = computed(() => !!draft.value.value && !isUnderWay.value)

  /** Incremented when drafts are discarded, so that delayed saves don't store them. */
  let generation = 0
  onAppStateReset(state, () => {
    generation++
    pending = null
  })

  function write(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    isUnfinished.value = false
    const work = pending
    pending = null
    if (work) tail = tail.then(work)
    return tail
  }
  function persist(graph: AutomationGraph): void {
    const stored = automation()
    if (!stored) return
    const { id } = stored
    const before = draft.value.value
    if (!before || !base) base = { graph: before?.base ?? stored.graph }
    const from = base
    draft.value.value = { graph, base: from.graph }
    isUnderWay.value = true
    const clear = draft.captureClear()
    const own = generation
    const work = async (): Promise<void> => {
      if (own !== generation) return
      try {
        await save(id, graph, from.graph).catch((error: unknown) => {
          // A phone learns that a request was lost only when it is connected again, so the request can be repeated at once.
          if (!(isRequestLost(error) && hasBackend())) throw error
          return save(id, graph, from.graph)
        })
        // Note the saved graph before the next save begins. Otherwise a node that was removed meanwhile would look like one that
        // was added elsewhere.
        from.graph = graph
        hasFailed = false
        clear()
      } catch (error) {
        hasFailed = true
        reportError(error)
      } finally {
        if (latest === work) isUnderWay.value = false
      }
    }
    latest = pending = work
    clearTimeout(timer)
    // An automation that starts by itself may do so while the person still writes. The text is saved when they leave the field,
    // or press Enter in a field of a single line, because an unfinished command could do harm.
    isUnfinished.value = isLive() && isEditableElement(document.activeElement)
    timer = isUnfinished.value ? undefined : setTimeout(() => void write(), SAVE_MS)
  }
  /** Saves the last change before the pane or the window closes, but no text that the person was still writing. */
  function saveFinished(): void {
    if (timer) void write()
  }
  // Runs when the pane shows another automation, and when it closes: its automation is gone before its components.
  watch(
    () => automation()?.id,
    () => {
      saveFinished()
      pending = null
      base = null
      hasFailed = false
      isUnderWay.value = false
      isUnfinished.value = false
    },
    { flush: 'sync' },
  )
  onScopeDispose(saveFinished)
  useEventListener(window, 'pagehide', saveFinished)
  // When another window is used meanwhile, the event comes, too, but the field stays the active element.
  useEventListener(window, 'focusout', ({ target }) => {
    if (target !== document.activeElement) void write()
  })
  // The event `change` would tell of Enter, too, but also comes when another window is used meanwhile.
  hearSpareKeys(({ isComposing, key, target }) => {
    if (key === 'Enter' && !isComposing && target instanceof HTMLInputElement) void write()
  })
  // When the backend is available again, save what couldn't be saved meanwhile.
  const unfollow = getActivePlatformAdapter().connectivity.onReady(() => {
    if (hasFailed && draft.value.value) persist(draft.value.value.graph)
  })
  onScopeDispose(unfollow)

  return {
    persist,
    isLeft,
    isUnfinished,
    /** Saves all that the pane shows. */
    flush(): Promise<void> {
      if (isLeft.value) persist(draft.value.value!.graph)
      return write()
    },
    graph: (): AutomationGraph | null => draft.value.value?.graph ?? automation()?.graph ?? null,
    /** The stored graph, or null while there are unsaved changes. */
    savedGraph: (): AutomationGraph | null => (draft.value.value ? null : (automation()?.graph ?? null)),
  }
}
