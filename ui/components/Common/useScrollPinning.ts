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

const INTENT_FRAMES = 30
const FOLLOW_FRAMES = 12
const STABLE_FRAMES = 3

/** Follows what is written at the end as long as the person is there, and lets go as soon as they scroll away. */
export function useScrollPinning(threshold = 32): ScrollPinning {
  const scrollRef = shallowRef<HTMLElement | null>(null)
  const contentRef = shallowRef<HTMLElement | null>(null)
  const isPinned = ref(true)
  const isFarFromBottom = ref(false)

  let [hasIntent, wantsUnpin, hasPointer, hasTouch] = [false, false, false, false]
  let [intentFrame, followFrame] = [0, 0]
  let follow: { left: number; stable: number; maximum: number } | null = null

  const isUserActive = () => hasIntent || hasPointer || hasTouch
  const maximumOf = ({ clientHeight, scrollHeight }: HTMLElement) => Math.max(0, scrollHeight - clientHeight)
  const distance = (scroller: HTMLElement) =>
    scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight
  function updateFar(): void {
    const scroller = scrollRef.value
    if (scroller) isFarFromBottom.value = distance(scroller) > Math.max(96, scroller.clientHeight / 4)
  }

  function stopFollow(): void {
    cancelAnimationFrame(followFrame)
    followFrame = 0
    follow = null
  }
  function step(): void {
    followFrame = 0
    const scroller = scrollRef.value
    if (!scroller || !follow || !isPinned.value || isUserActive()) return stopFollow()
    const maximum = maximumOf(scroller)
    scroller.scrollTop = maximum
    const isStable = maximum === follow.maximum && Math.abs(scroller.scrollTop - maximum) <= 1
    follow = { left: follow.left - 1, stable: isStable ? follow.stable + 1 : 0, maximum }
    updateFar()
    if (follow.left > 0 && follow.stable < STABLE_FRAMES) schedule()
    else follow = null
  }
  function schedule(): void {
    followFrame ||= requestAnimationFrame(step)
  }
  function notifyContentChanged(): void {
    if (!isPinned.value) return updateFar()
    if (isUserActive()) return
    if (follow) {
      follow.stable = 0
      follow.maximum = -1
      return
    }
    follow = { left: FOLLOW_FRAMES, stable: 0, maximum: -1 }
    schedule()
  }

  function endIntent(): void {
    cancelAnimationFrame(intentFrame)
    intentFrame = 0
    hasIntent = wantsUnpin = false
  }
  function countDown(frames: number): void {
    intentFrame = requestAnimationFrame(() => (frames > 0 ? countDown(frames - 1) : endIntent()))
  }
  function onIntent(unpins = false): void {
    hasIntent = true
    if (!unpins) wantsUnpin = false
    else if ((scrollRef.value?.scrollTop ?? 0) > 0) {
      wantsUnpin = true
      isPinned.value = false
    }
    stopFollow()
    cancelAnimationFrame(intentFrame)
    countDown(INTENT_FRAMES)
  }
  function onScroll(): void {
    const scroller = scrollRef.value
    if (!scroller) return
    updateFar()
    if (!isUserActive()) return
    isPinned.value = !wantsUnpin && distance(scroller) <= threshold
    endIntent()
    if (isPinned.value) notifyContentChanged()
    else stopFollow()
  }

  let unbind: (() => void) | undefined
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(notifyContentChanged)
  watch([scrollRef, contentRef], ([scroller, content]) => {
    unbind?.()
    sizes?.disconnect()
    if (!scroller) return
    unbind = bindScrollIntentListeners(scroller, {
      onIntent,
      onScroll,
      onPointerActive: active => (hasPointer = active),
      onTouchActive: active => (hasTouch = active),
    })
    sizes?.observe(scroller)
    if (content) sizes?.observe(content)
  })
  onMounted(notifyContentChanged)
  onScopeDispose(() => {
    unbind?.()
    sizes?.disconnect()
    stopFollow()
    endIntent()
  })

  return {
    scrollRef,
    contentRef,
    isPinned: readonly(isPinned),
    isFarFromBottom: readonly(isFarFromBottom),
    notifyContentChanged,
    scrollToBottom(smooth = false) {
      isPinned.value = true
      wantsUnpin = false
      const scroller = scrollRef.value
      scroller?.scrollTo({ top: maximumOf(scroller), behavior: smooth ? 'smooth' : 'instant' })
      if (smooth) return
      updateFar()
      notifyContentChanged()
      // What the same change still draws belongs to it.
      void nextTick(notifyContentChanged)
    },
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
