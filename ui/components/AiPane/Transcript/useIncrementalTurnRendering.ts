import { computed, type ComputedRef, nextTick, onScopeDispose, type Ref, ref, watch } from 'vue'
import { isEditableElement } from '@/commands/shortcuts/scope-resolution.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { frameDrawn } from '@/platform/frame-drawn.ts'
import { countTurnsBefore } from './turn-positions.ts'

const TURNS = 10
/** Number of turns in the first frame when a thread opens. More follow frame by frame. */
const FIRST_TURNS = 4
const NEAR_PX = 600
/**
 * Earlier turns are rendered when fewer than this many screens are left above. This is early, as showing the new turns repaints
 * the whole view.
 */
const AHEAD = 3

export interface IncrementalTurnRendering {
  renderFrom: ComputedRef<number>
  /** Index after the last rendered message. Infinite, unless the person has jumped far up and the end isn't rendered any more. */
  renderTo: ComputedRef<number>
  /** Renders the turn of a message. Returns false if the message appears only after the next update of the page. */
  ensureTurnRendered: (messageId: string) => boolean
}

function turnsBefore(messages: readonly UiMessage[], index: number, count: number): number {
  let left = count
  for (let i = index - 1; i >= 0; i--) if (messages[i]!.role === 'user' && !--left) return i
  return 0
}

function turnsAfter(messages: readonly UiMessage[], index: number, count: number): number {
  let left = count
  for (let i = index + 1; i < messages.length; i++) if (messages[i]!.role === 'user' && !--left) return i
  return Infinity
}

const begins = (messages: readonly UiMessage[], index: number) =>
  messages[index]!.role === 'user' || messages[index - 1]!.role === 'user'
function pieceBefore(messages: readonly UiMessage[], index: number): number {
  let start = index - 1
  while (start > 0 && !begins(messages, start)) start--
  return start
}
function pieceAfter(messages: readonly UiMessage[], index: number): number {
  let end = index + 1
  while (end < messages.length && !begins(messages, end)) end++
  return end
}

export function useIncrementalTurnRendering(options: {
  messages: () => readonly UiMessage[]
  sessionKey: () => string | null | undefined
  scrollRef: Readonly<Ref<HTMLElement | null>>
  isPinned: Readonly<Ref<boolean>>
}): IncrementalTurnRendering {
  const { isPinned, messages, scrollRef, sessionKey } = options
  const anchor = ref<string | null>(null)
  const lastTurns = ref(TURNS)
  const renderFrom = computed(() => {
    const all = messages()
    const index = anchor.value === null ? -1 : all.findIndex(({ id }) => id === anchor.value)
    return index >= 0 ? index : turnsBefore(all, all.length, lastTurns.value)
  })
  function openInSteps(): void {
    if (!isPinned.value || lastTurns.value >= TURNS) return
    lastTurns.value += 2
    requestAnimationFrame(openInSteps)
  }
  watch(
    () => messages().length > 0 && sessionKey(),
    key => {
      lastTurns.value = FIRST_TURNS
      if (key !== false) requestAnimationFrame(() => requestAnimationFrame(openInSteps))
    },
    { immediate: true },
  )
  const end = ref<string | null>(null)
  const renderTo = computed(() => {
    const index = end.value === null ? -1 : messages().findIndex(({ id }) => id === end.value)
    return index < 0 ? Infinity : index
  })
  let generation = 0
  let isGrowing = false
  let isWaiting = false

  async function onScroll(): Promise<void> {
    if (isPinned.value || isWaiting) return
    isWaiting = true
    await frameDrawn()
    isWaiting = false
    const scroller = scrollRef.value
    if (!scroller || isPinned.value || isGrowing) return
    const near = Math.max(NEAR_PX, scroller.clientHeight)
    if (renderFrom.value && scroller.scrollTop < AHEAD * near) void grow(scroller)
    else if (renderTo.value < Infinity) void growDown(scroller, near)
  }
  /**
   * Height of new turns that aren't shown yet. A negative margin keeps them above the part that can be scrolled, so that they
   * cause no repaint.
   */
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
  /** Renders earlier turns, one prompt or answer per frame. More at once would interrupt the scrolling. */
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
      await frameDrawn()
      // Unless the person is near the upper edge, leave a free frame between two pieces, in which the browser can clean up.
      if (scroller.scrollTop > scroller.clientHeight) await frameDrawn()
      if (own !== generation) return
      if (scroller.scrollTop < scroller.clientHeight / 2) break
    }
    // Correct the position once more, as elements may have changed their height since they were rendered.
    keepPlace()
    reveal(scroller)
    isGrowing = false
    // Continue later if more is needed, as `reveal` repaints the whole view, which is enough for one frame.
    void onScroll()
  }
  /**
   * Renders later turns, which don't move the visible ones. Scrolling to the very end of the rendered part jumps to the end of
   * the thread.
   */
  async function growDown(scroller: HTMLElement, near: number): Promise<void> {
    const left = () => scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight
    if (left() <= 1) return goToEnd(scroller)
    isGrowing = true
    const own = generation
    while (renderTo.value < Infinity && left() < 2 * near) {
      end.value = messages()[pieceAfter(messages(), renderTo.value)]?.id ?? null
      await frameDrawn()
      if (own !== generation) return
    }
    isGrowing = false
  }
  async function goToEnd(scroller: HTMLElement): Promise<void> {
    reset()
    anchor.value = end.value = null
    await nextTick()
    scroller.scrollTop = scroller.scrollHeight
  }
  function reset(): void {
    generation++
    isGrowing = false
  }
  function ensureTurnRendered(messageId: string): boolean {
    reset()
    if (scrollRef.value) reveal(scrollRef.value)
    const all = messages()
    const index = all.findIndex(({ id }) => id === messageId)
    if (index < 0 || (index >= renderFrom.value && index < renderTo.value)) return true
    const own = turnsBefore(all, index + 1, 1)
    const after = turnsAfter(all, own, TURNS)
    // If the message is far away, don't render the turns between it and the visible ones. In a long thread that would take
    // seconds.
    if (after < renderFrom.value || index >= renderTo.value) end.value = all[after]?.id ?? null
    anchor.value = all[turnsBefore(all, own, 2)]!.id
    return false
  }
  /** Home goes to the first message of the thread, not to the first rendered one. */
  async function onKey({ altKey, ctrlKey, key, metaKey, shiftKey, target }: KeyboardEvent): Promise<void> {
    const scroller = scrollRef.value
    const isPlain = !(altKey || ctrlKey || metaKey || shiftKey) && !isEditableElement(target)
    if (!scroller || !isPlain || isPinned.value) return
    if (key !== 'Home' || !renderFrom.value) return
    ensureTurnRendered(messages()[0]!.id)
    await nextTick()
    scroller.scrollTop = 0
  }
  watch(
    scrollRef,
    (scroller, before) => {
      reset()
      heldPx = 0
      before?.removeEventListener('scroll', onScroll)
      before?.removeEventListener('keydown', onKey)
      scroller?.addEventListener('scroll', onScroll, { passive: true })
      scroller?.addEventListener('keydown', onKey)
    },
    { immediate: true },
  )
  watch([isPinned, sessionKey], ([pinned, key], [, keyBefore]) => {
    if (!pinned && key === keyBefore) return
    reset()
    if (scrollRef.value) hold(scrollRef.value, 0)
    anchor.value = end.value = null
    if (key === keyBefore) lastTurns.value = TURNS
  })
  onScopeDispose(() => {
    reset()
    scrollRef.value?.removeEventListener('scroll', onScroll)
    scrollRef.value?.removeEventListener('keydown', onKey)
  })

  return { renderFrom, renderTo, ensureTurnRendered }
}
