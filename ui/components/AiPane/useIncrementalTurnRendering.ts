import { computed, type ComputedRef, nextTick, onScopeDispose, type Ref, ref, watch } from 'vue'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { countTurnsBefore } from './turn-positions.ts'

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

/** Where the prompt or the answer begins that ends before an index. */
function pieceBefore(messages: readonly UiMessage[], index: number): number {
  const begins = (i: number) => messages[i]!.role === 'user' || messages[i - 1]!.role === 'user'
  let start = index - 1
  while (start > 0 && !begins(start)) start--
  return start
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
  /** Above where one can scroll to: what is drawn there moves nothing, and so leaves all the rest painted as it is. */
  let heldPx = 0
  function hold(scroller: HTMLElement, px: number): void {
    heldPx = px
    const content = scroller.firstElementChild as HTMLElement | null
    if (content) content.style.marginTop = px ? `${-px}px` : ''
  }
  function reveal(scroller: HTMLElement): void {
    const px = heldPx
    if (!px) return
    hold(scroller, 0)
    scroller.scrollTop += px
  }
  /** A prompt or an answer a frame, as drawing more at once would hold up the scrolling. */
  async function grow(scroller: HTMLElement): Promise<void> {
    const turns = [...scroller.querySelectorAll('[data-context-role]')]
    const edge = scroller.getBoundingClientRect().top
    const turn = turns[countTurnsBefore(turns, ({ bottom }) => bottom <= edge)]
    if (!turn) return
    isGrowing = true
    const own = generation
    const placeOf = () =>
      turn.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop
    const place = placeOf()
    const keepPlace = () => turn.isConnected && hold(scroller, heldPx + placeOf() - place)
    for (let pieces = 0; pieces < 2 * TURNS && renderFrom.value; pieces++) {
      anchor.value = messages()[pieceBefore(messages(), renderFrom.value)]!.id
      await nextTick()
      if (own !== generation) return
      keepPlace()
      await new Promise(requestAnimationFrame)
      if (own !== generation) return
      if (scroller.scrollTop < scroller.clientHeight / 2) break
    }
    // What was drawn may have settled meanwhile.
    keepPlace()
    reveal(scroller)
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
      heldPx = 0
      before?.removeEventListener('scroll', onScroll)
      scroller?.addEventListener('scroll', onScroll, { passive: true })
    },
    { immediate: true },
  )
  watch([isPinned, sessionKey], ([pinned, key], [, keyBefore]) => {
    if (!pinned && key === keyBefore) return
    reset()
    if (scrollRef.value) hold(scrollRef.value, 0)
    anchor.value = null
  })
  onScopeDispose(() => {
    reset()
    scrollRef.value?.removeEventListener('scroll', onScroll)
  })

  return {
    renderFrom,
    ensureTurnRendered(messageId) {
      reset()
      if (scrollRef.value) reveal(scrollRef.value)
      const all = messages()
      const index = all.findIndex(({ id }) => id === messageId)
      if (index < 0 || index >= renderFrom.value) return true
      const own = turnsBefore(all, index + 1, 1)
      anchor.value = all[turnsBefore(all, own, 2)]!.id
      return false
    },
  }
}
