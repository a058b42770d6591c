import { nextTick, onMounted, onScopeDispose, readonly, type Ref, ref, shallowRef, watch } from 'vue'
import { bindScrollIntentListeners } from './scroll-intent.ts'

export interface ScrollPinning {
  /** The element that scrolls, and what grows within it; set by the view. */
  scrollRef: Ref<HTMLElement | null>
  contentRef: Ref<HTMLElement | null>
  /** Keeps itself at the bottom. */
  isPinned: Readonly<Ref<boolean>>
  isFarFromBottom: Readonly<Ref<boolean>>
  scrollToBottom: (smooth?: boolean) => void
  scrollToOffset: (offset: number, smooth?: boolean) => void
  notifyContentChanged: () => void
}

/** What somebody reads where they don't follow the end. */
export interface HeldPlace {
  note: (scroller: HTMLElement) => void
  keep: (scroller: HTMLElement) => void
}

const INTENT_FRAMES = 30

/** Where the selection begins and ends. */
function readSelection(): unknown[] {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
  return [anchorNode, anchorOffset, focusNode, focusOffset]
}
/** Whether something is selected in an element. Nothing that comes later becomes a part of it. */
function endSelection(element: Element): boolean {
  const selection = getSelection()
  const { anchorNode, focusNode } = selection ?? {}
  if (!anchorNode || selection!.isCollapsed || !element.contains(anchorNode)) return false
  if (focusNode instanceof Text && element.contains(focusNode)) return true
  // Pulled beyond the text, it would grow with it.
  const range = selection!.getRangeAt(0)
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let last = texts.lastChild() as Text | null
  while (last && (!last.data.trim() || range.comparePoint(last, 0) > 0))
    last = texts.previousNode() as Text | null
  if (last && range.startContainer === anchorNode) selection!.extend(last, last.length)
  return true
}

/** Follows what is written at the end as long as the person is there, and lets go as soon as they scroll away. */
export function useScrollPinning(threshold = 32, place?: HeldPlace): ScrollPinning {
  const scrollRef = shallowRef<HTMLElement | null>(null)
  const contentRef = shallowRef<HTMLElement | null>(null)
  const isPinned = ref(true)
  const isFarFromBottom = ref(false)

  let [hasIntent, wantsUnpin, hasPointer, hasTouch] = [false, false, false, false]
  /** A pointer that only moves keeps things in their places, but scrolls nothing itself. */
  let mayScroll = false
  let [intentFrame, followFrame] = [0, 0]
  /** What is under the pointer and where it was then; it stays there until the pointer leaves it. */
  let held: { element: Element; top: number } | null = null
  /** What somebody has just unfolded, perhaps to read it. */
  let unfolded: Element | null = null
  /** Where following the end has led; the event that tells of it may come when the person's pointer is there already. */
  let followedTo = -1
  let isGliding = false
  /** What was selected as the pointer was pressed. A click into that takes it back, and is no selecting. */
  let selectedBefore: unknown[] | null = null

  const isUserActive = () => hasIntent || hasPointer || hasTouch
  const maximumOf = ({ clientHeight, scrollHeight }: HTMLElement) => Math.max(0, scrollHeight - clientHeight)
  const distance = (scroller: HTMLElement) =>
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight
  function updateFar(): void {
    const scroller = scrollRef.value
    if (!scroller) return
    // What grows while it is followed is caught up with in the same frame.
    const isFollowing = isPinned.value && !isUserActive()
    isFarFromBottom.value = !isFollowing && distance(scroller) > Math.max(96, scroller.clientHeight / 4)
  }

  /** Whoever has unfolded more than there is room for reads that from its beginning. */
  function stayAtUnfolded(scroller: HTMLElement): void {
    const isOpen = unfolded?.getAttribute('aria-expanded') === 'true'
    const room = isOpen
      ? unfolded!.getBoundingClientRect().top - scroller.getBoundingClientRect().top
      : Infinity
    if (distance(scroller) > room) isPinned.value = false
    unfolded = null
  }
  function keepAtBottom(): void {
    const scroller = scrollRef.value
    if (scroller && unfolded && !isUserActive()) stayAtUnfolded(scroller)
    if (held && !held.element.matches(':hover')) held = null
    if (held && scroller && isPinned.value) {
      scroller.scrollTop += held.element.getBoundingClientRect().top - held.top
      return updateFar()
    }
    if (scroller && isPinned.value && !isUserActive()) {
      scroller.scrollTop = maximumOf(scroller)
      followedTo = scroller.scrollTop
    } else if (scroller && !isGliding) place?.keep(scroller)
    updateFar()
  }
  /** A smooth way down ends where the end was when it began. What else scrolls, such as a Tab key, goes where it wants. */
  function onScrollEnd(): void {
    if (isGliding) keepAtBottom()
    isGliding = false
  }
  function stopFollow(): void {
    cancelAnimationFrame(followFrame)
    followFrame = 0
  }
  /** With the next frame, which measures the page anyway. What grows later tells so itself. */
  function notifyContentChanged(): void {
    followFrame ||= requestAnimationFrame(() => {
      followFrame = 0
      keepAtBottom()
    })
  }

  function endIntent(): void {
    cancelAnimationFrame(intentFrame)
    intentFrame = 0
    hasIntent = wantsUnpin = mayScroll = false
  }
  function countDown(frames: number): void {
    intentFrame = requestAnimationFrame(() => {
      if (frames > 0) return countDown(frames - 1)
      endIntent()
      // What came meanwhile may have been the last.
      keepAtBottom()
    })
  }
  function onHold(element: Element): void {
    if (held?.element === element) return
    endIntent()
    held = { element, top: element.getBoundingClientRect().top }
    element.addEventListener('pointerleave', () => keepAtBottom(), { once: true })
  }
  function onIntent(unpins = false, isMove = false): void {
    held = null
    hasIntent = true
    if (!isMove) {
      mayScroll = true
      wantsUnpin = unpins && (scrollRef.value?.scrollTop ?? 0) > 0
      if (wantsUnpin) isPinned.value = false
    }
    stopFollow()
    cancelAnimationFrame(intentFrame)
    countDown(INTENT_FRAMES)
  }
  function onScroll(): void {
    const scroller = scrollRef.value
    if (!scroller) return
    place?.note(scroller)
    updateFar()
    const isOwn = scroller.scrollTop === followedTo
    followedTo = -1
    if (isOwn || !(mayScroll || hasPointer || hasTouch)) return
    isPinned.value = !wantsUnpin && distance(scroller) <= threshold
    // A wheel scrolls on for a while, and may only then come to the end.
    if (!isPinned.value) return stopFollow()
    endIntent()
    notifyContentChanged()
  }

  function scrollToBottom(smooth = false): void {
    // Who is there already goes on with the next frame.
    if (smooth && isPinned.value && !isUserActive() && !held) return notifyContentChanged()
    isPinned.value = true
    held = null
    endIntent()
    const scroller = scrollRef.value
    scroller?.scrollTo({ top: maximumOf(scroller), behavior: smooth ? 'smooth' : 'instant' })
    isGliding = smooth
    if (smooth) return
    updateFar()
    notifyContentChanged()
    // What the same change still draws belongs to it.
    void nextTick(notifyContentChanged)
  }

  let unbind: (() => void) | undefined
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(keepAtBottom)
  // Sizes are told only with the frame. Until then what lies under the pointer would be lower down, and lose its hover.
  const changes = new MutationObserver(
    () => isPinned.value && scrollRef.value?.matches(':hover') && keepAtBottom(),
  )
  watch([scrollRef, contentRef], ([scroller, content], [before]) => {
    unbind?.()
    before?.removeEventListener('scrollend', onScrollEnd)
    sizes?.disconnect()
    changes.disconnect()
    if (!scroller) return
    unbind = bindScrollIntentListeners(scroller, {
      onHold,
      onIntent,
      onScroll,
      onEndKey: () => scrollToBottom(),
      onFold: control => (unfolded = control),
      onPointerActive(active, onBar = false) {
        const isNew =
          !active && selectedBefore && readSelection().some((end, at) => end !== selectedBefore![at])
        // What was just selected stays in sight.
        if (isNew && endSelection(scroller)) isPinned.value = false
        hasPointer = active
        selectedBefore = active && !onBar ? readSelection() : null
      },
      onTouchActive: active => (hasTouch = active),
    })
    scroller.addEventListener('scrollend', onScrollEnd)
    sizes?.observe(scroller)
    if (!content) return
    sizes?.observe(content)
    changes.observe(content, { childList: true, characterData: true, subtree: true })
  })
  onMounted(notifyContentChanged)
  onScopeDispose(() => {
    unbind?.()
    sizes?.disconnect()
    changes.disconnect()
    stopFollow()
    endIntent()
  })

  return {
    scrollRef,
    contentRef,
    isPinned: readonly(isPinned),
    isFarFromBottom: readonly(isFarFromBottom),
    notifyContentChanged,
    scrollToBottom,
    scrollToOffset(offset, smooth = true) {
      isPinned.value = false
      endIntent()
      stopFollow()
      const scroller = scrollRef.value
      const top = Math.min(Math.max(0, offset), scroller ? maximumOf(scroller) : 0)
      scroller?.scrollTo({ top, behavior: smooth ? 'smooth' : 'instant' })
      updateFar()
    },
  }
}
