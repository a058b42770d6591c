import { useIntervalFn } from '@vueuse/core'
import { computed, type ComputedRef, type ShallowRef, shallowRef, watch } from 'vue'
import { hasOpenLayer } from '@/components/Common/Kit/open-layers.ts'
import { ONBOARDING_HINT_COPY, type OnboardingHint } from '@/model/onboarding/hints.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { heightAbove, hintTargetElements, roomAbove, roomBeside, visibleHintRect } from './hint-anchors.ts'

export interface OnboardingHints {
  head: ComputedRef<OnboardingHint | null>
  /** Where on screen the head points; null while that can't be seen. */
  bounds: Readonly<ShallowRef<DOMRect | null>>
  /** What stands right above it and must be seen, too. */
  gap: Readonly<ShallowRef<number>>
  /** How far beside its place it stands, so as not to cover what it is about. */
  shift: Readonly<ShallowRef<number>>
  dismiss: () => void
}

/** Somebody has read it by then, whether they say so or not. */
const READ_MS = 5000
/** With less above its place it would lie over the prompt below, or over the tabs. */
const ROOM = 190

/** The first of the waiting hints, shown as soon as its place is in sight. */
export function useOnboardingHintQueue(): OnboardingHints {
  const store = useVelmora()
  const { state } = store
  const head = computed(() => state.onboardingHintQueue[0] ?? null)
  const bounds = shallowRef<DOMRect | null>(null)
  const gap = shallowRef(0)
  const shift = shallowRef(0)
  let shownAt = Infinity
  const keyOf = ({ target }: OnboardingHint) => ('paneKey' in target ? target.paneKey : target.sessionKey)
  /** The question that the head was first shown at: another one isn't its occasion. */
  const requestId = shallowRef<string | null>(null)
  const drop = () => void state.onboardingHintQueue.shift()
  function dismiss(): void {
    if (!head.value) return
    store.markHintSeen(head.value.id)
    drop()
  }

  /** The script was started again, the question answered, or the thread has gone on since somebody read it. */
  const isOver = computed(() => {
    const hint = head.value
    if (!hint) return false
    const isRead = state.onboarding.hintsSeen.includes(hint.id)
    if (!bounds.value && isRead) return true
    if (hint.id === 'firstScriptFailure') {
      const status = state.paneStatuses[hint.target.paneKey]
      return !!status && status.displayStatus !== 'failed'
    }
    const thread = store.getAiThreadSummary(hint.target.sessionKey.slice('ai:'.length))
    if (hint.id === 'firstAgentEdit') return isRead && thread?.lastTurnId !== hint.target.turnId
    return !thread?.pending.some(
      request =>
        (request.kind === 'permission' || request.kind === 'question') &&
        (!requestId.value || request.requestId === requestId.value),
    )
  })
  watch(isOver, over => over && dismiss(), { immediate: true })

  function measure(): void {
    const hint = head.value
    if (!hint) return
    const panes = store.getOpenPanesForScript(keyOf(hint))
    // It would keep the others waiting for ever.
    if (!panes.length) return drop()
    const places = panes.flatMap(({ paneId }) =>
      hintTargetElements(hint, paneId).map(element => ({ element, paneId })),
    )
    const found = places.find(({ element }) => visibleHintRect(element))
    const place = found?.element
    // It would lie over what the person has just opened, such as a list to choose from.
    const isInTheWay = hasOpenLayer() && !place?.closest('[data-dismissable-layer]')
    const rect = place && !isInTheWay ? visibleHintRect(place) : null
    const above = place ? heightAbove(place) : null
    gap.value = above ?? 0
    shift.value = found && hint.id === 'firstScriptFailure' ? roomBeside(found.element, found.paneId) : 0
    const isAbove = ONBOARDING_HINT_COPY[hint.id].side === 'top'
    const next = rect && (!isAbove || roomAbove(rect.top - gap.value, place!) > ROOM) ? rect : null
    requestId.value ??= place?.getAttribute('data-onboarding-request-id') ?? null
    const now = bounds.value
    const isSame =
      next && now && (['x', 'y', 'width', 'height'] as const).every(side => next[side] === now[side])
    if (!isSame) bounds.value = next
    if (!next) shownAt = Infinity
    else shownAt = Math.min(shownAt, performance.now())
    if (performance.now() - shownAt > READ_MS) store.markHintSeen(hint.id)
  }
  // What waits is looked for now and then; what is shown follows what moves. Only frames would keep the whole page at work.
  const { pause, resume } = useIntervalFn(measure, () => (bounds.value ? 50 : 250), { immediate: false })
  watch(
    head,
    hint => {
      bounds.value = null
      requestId.value = null
      if (hint) resume()
      else pause()
    },
    { immediate: true },
  )
  return { head, bounds, dismiss, gap, shift }
}
