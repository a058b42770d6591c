import { nextTick, onMounted, onScopeDispose, readonly, type Ref, ref, shallowRef, watch } from 'vue'
import { bindScrollIntentListeners } from './scroll-intent.ts'

export interface ScrollPinning {
  scrollRef: Ref<HTMLElement | null>
  contentRef: Ref<HTMLElement | null>
  isPinned: Readonly<Ref<boolean>>
  isFarFromBottom: Readonly<Ref<boolean>>
  scrollToBottom: (smooth?: boolean) => void
  scrollToOffset: (offset: number) => void
  notifyContentChanged: () => void
}

/**
 * Keeps the visible text in place when something above it changes its height. Used while the person has scrolled away from the
 * end.
 */
export interface HeldPlace {
  note: (scroller: HTMLElement) => void
  keep: (scroller: HTMLElement) => void
}

const INTENT_FRAMES = 30

function readSelection(): unknown[] {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection() ?? {}
  return [anchorNode, anchorOffset, focusNode, focusOffset]
}
/**
 * Whether text in the element is selected. If the selection reaches beyond the last text, ends it there, so that it doesn't grow
 * with later text.
 */
function endSelection(element: Element): boolean {
  const selection = getSelection()
  const { anchorNode, focusNode } = selection ?? {}
  if (!anchorNode || selection!.isCollapsed || !element.contains(anchorNode)) return false
  if (focusNode instanceof Text && element.contains(focusNode)) return true
  // The selection was dragged beyond the last text. It would include everything that is added later.
  const range = selection!.getRangeAt(0)
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let last = texts.lastChild() as Text | null
  while (last && (!last.data.trim() || range.comparePoint(last, 0) > 0))
    last = texts.previousNode() as Text | null
  if (last && range.startContainer === anchorNode) selection!.extend(last, last.length)
  return true
}

/** Follows growing content while the view is at its end. The view is "pinned" then. Scrolling away ends this. */
export function useScrollPinning(threshold = 32, place?: HeldPlace): ScrollPinning {
  const scrollRef = shallowRef<HTMLElement | null>(null)
  const contentRef = shallowRef<HTMLElement | null>(null)
  const isPinned = ref(true)
  const isFarFromBottom = ref(false)

  let [hasIntent, wantsUnpin, hasPointer, hasTouch] = [false, false, false, false]
  /** Whether the person may be scrolling. Moving the pointer only pauses the automatic scrolling. */
  let mayScroll = false
  let [intentFrame, followFrame] = [0, 0]
  /** A button under the pointer with its position. It is kept there until the pointer leaves it. */
  let held: { element: Element; top: number } | null = null
  /** The control that the person has just used to expand something. */
  let unfolded: Element | null = null
  /** Position after the last automatic scroll. Its `scroll` event may come late and must not count as scrolling by the person. */
  let followedTo = -1
  let isGliding = false
  /** The selection before the mouse button was pressed. If a click only clears it, nothing new was selected. */
  let selectedBefore: unknown[] | null = null

  const isUserActive = () => hasIntent || hasPointer || hasTouch
  const maximumOf = ({ clientHeight, scrollHeight }: HTMLElement) => Math.max(0, scrollHeight - clientHeight)
  const distance = (scroller: HTMLElement) =>
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight
  function updateFar(): void {
    const scroller = scrollRef.value
    if (!scroller) return
    // While the view follows growing content, it is never far from the end for longer than a frame.
    const isFollowing = isPinned.value && !isUserActive()
    isFarFromBottom.value = !isFollowing && distance(scroller) > Math.max(96, scroller.clientHeight / 4)
  }

  /** If the person has expanded something that is higher than the view, stop following, so that its beginning stays visible. */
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
  /**
   * A smooth scroll ends where the end of the content was when it began. Continue to the new end. Other scrolling isn't changed.
   */
  function onScrollEnd(): void {
    if (isGliding) keepAtBottom()
    isGliding = false
  }
  function stopFollow(): void {
    cancelAnimationFrame(followFrame)
    followFrame = 0
  }
  /**
   * Scrolls to the end in the next frame, in which the page is measured anyway. Content that grows later is noticed by an
   * observer.
   */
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
      // Content that was added during the scrolling causes no further event, so follow it now.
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
    // Until now the view followed its end. From here on the text must stay where the person sees it, also under the pointer.
    if (isPinned.value && !isUserActive() && scrollRef.value) place?.note(scrollRef.value)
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
    // After a turn of the wheel the view scrolls on for a while. It may reach the end only then.
    if (!isPinned.value) return stopFollow()
    endIntent()
    notifyContentChanged()
  }

  function scrollToBottom(smooth = false): void {
    // If the view is already at its end, no smooth scrolling is needed.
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
    // Scroll again after Vue has rendered what was added by the same change.
    void nextTick(notifyContentChanged)
  }

  let unbind: (() => void) | undefined
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(keepAtBottom)
  // Resize events arrive only with the next frame. Until then, the element under the pointer would move away and lose its hover
  // state, so also react to changes of the page.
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
        // Newly selected text must stay visible, so stop following the end.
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
    scrollToOffset(offset) {
      isPinned.value = false
      endIntent()
      stopFollow()
      const scroller = scrollRef.value
      const top = Math.min(Math.max(0, offset), scroller ? maximumOf(scroller) : 0)
      scroller?.scrollTo({ top, behavior: 'instant' })
      updateFar()
    },
  }
}
