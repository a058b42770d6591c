import { computed, type ComputedRef, nextTick, onScopeDispose, type Ref, ref, watch } from 'vue'
import type { UiMessage } from '@/model/ai/ui-message.ts'

const TURNS = 10
const NEAR_TOP_PX = 600

export interface IncrementalTurnRendering {
  /** The first message to draw. */
  renderFrom: ComputedRef<number>
  /** False when the message is drawn only with the next render. */
  ensureTurnRendered: (messageId: string) => boolean
}

/** Where the person's turns lie that come so many before an index; the first message when there are fewer. */
function turnsBefore(messages: readonly UiMessage[], index: number, count: number): number {
  let left = count
  for (let i = index - 1; i >= 0; i--) if (messages[i]!.role === 'user' && !--left) return i
  return 0
}

/** Draws the last turns of a thread, and earlier ones as the person comes near them. */
export function useIncrementalTurnRendering(options: {
  messages: () => readonly UiMessage[]
  sessionKey: () => string | null | undefined
  scrollRef: Readonly<Ref<HTMLElement | null>>
  isPinned: Readonly<Ref<boolean>>
}): IncrementalTurnRendering {
  const { isPinned, messages, scrollRef, sessionKey } = options
  const anchor = ref<string | null>(null)
  const renderFrom = computed(() => {
    const all = messages()
    const index = anchor.value === null ? -1 : all.findIndex(({ id }) => id === anchor.value)
    return index >= 0 ? index : turnsBefore(all, all.length, TURNS)
  })
  let generation = 0
  let isGrowing = false
  let frame = 0

  function check(): void {
    frame = 0
    const scroller = scrollRef.value
    if (!scroller || isPinned.value || !renderFrom.value || isGrowing) return
    if (scroller.scrollTop < Math.max(NEAR_TOP_PX, scroller.clientHeight)) void grow(scroller)
  }
  /** One turn a frame, as drawing many at once would hold up the scrolling. */
  async function grow(scroller: HTMLElement): Promise<void> {
    isGrowing = true
    const own = generation
    const isCurrent = () => own === generation
    for (let turns = 0; turns < TURNS && renderFrom.value; turns++) {
      const top = () => scroller.getBoundingClientRect().top
      const turn = [...scroller.querySelectorAll('[data-turn-id]')].find(
        element => element.getBoundingClientRect().bottom > top(),
      )
      const offset = turn ? turn.getBoundingClientRect().top - top() : 0
      const restore = () => {
        if (turn?.isConnected) scroller.scrollTop += turn.getBoundingClientRect().top - top() - offset
      }
      anchor.value = messages()[turnsBefore(messages(), renderFrom.value, 1)]!.id
      await nextTick()
      if (!isCurrent()) return
      restore()
      const restored = scroller.scrollTop
      await new Promise(requestAnimationFrame)
      if (!isCurrent()) return
      // What was drawn may have settled meanwhile, unless the person has gone on.
      if (scroller.scrollTop === restored) restore()
    }
    isGrowing = false
    check()
  }
  function reset(): void {
    generation++
    isGrowing = false
    cancelAnimationFrame(frame)
    frame = 0
  }
  const onScroll = () => (frame ||= requestAnimationFrame(check))
  watch(
    scrollRef,
    (scroller, before) => {
      reset()
      before?.removeEventListener('scroll', onScroll)
      scroller?.addEventListener('scroll', onScroll, { passive: true })
    },
    { immediate: true },
  )
  watch([isPinned, sessionKey], ([pinned, key], [, keyBefore]) => {
    if (!pinned && key === keyBefore) return
    reset()
    anchor.value = null
  })
  onScopeDispose(() => {
    reset()
    scrollRef.value?.removeEventListener('scroll', onScroll)
  })

  return {
    renderFrom,
    ensureTurnRendered(messageId) {
      const all = messages()
      const index = all.findIndex(({ id }) => id === messageId)
      if (index < 0 || index >= renderFrom.value) return true
      const own = turnsBefore(all, index + 1, 1)
      anchor.value = all[turnsBefore(all, own, 2)]!.id
      return false
    },
  }
}
