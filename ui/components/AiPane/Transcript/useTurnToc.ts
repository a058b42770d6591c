/*
 * Lists the user turns of a thread and tracks which of them is being read. Scrolling, size changes
 * of the content and changed entries all lead to `schedule`, which marks the last turn at once if
 * the view is pinned to the end, and otherwise measures the rendered turns in the next animation
 * frame. Jumping to a turn scrolls there and sets the same `activeTurnId`.
 */
import type { TurnCompletionStats } from '@shared/ai/session-records.ts'
import { computed, type ComputedRef, nextTick, onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import type { UiMessage } from '@/model/ai/ui-message.ts'
import { countTurnsBefore } from './turn-positions.ts'

const MAX_LABEL = 90
const READING_LINE_PX = 56
const MARGIN_PX = 12

export interface TurnTocEntry {
  turnId: string
  index: number
  label: string
  preview: string
  timestampMs: number | null
  stats: TurnCompletionStats | null
}
/**
 * Stats of an assistant message go to the user turn before it, and a later message of the same
 * turn replaces them. Assistant messages before the first user turn are left out.
 */
function buildTurnToc(messages: readonly UiMessage[]): TurnTocEntry[] {
  const entries: TurnTocEntry[] = []
  for (const { id, metadata, role } of messages) {
    const last = entries.at(-1)
    if (role === 'assistant' && last && metadata.completionStats) last.stats = metadata.completionStats
    if (role !== 'user') continue
    const index = entries.length + 1
    const preview = metadata.copyText?.trim() ?? ''
    // The label is the first line of the trimmed text, cut to 90 characters plus an ellipsis. A
    // third turn without text is labelled "Turn 3".
    const line = preview.split('\n', 1)[0]!.trim()
    const label = line.length > MAX_LABEL ? `${line.slice(0, MAX_LABEL).trimEnd()}…` : line
    const timestampMs = metadata.timestampMs ?? null
    entries.push({ turnId: id, index, label: label || `Turn ${index}`, preview, timestampMs, stats: null })
  }
  return entries
}

export interface TurnToc {
  entries: ComputedRef<TurnTocEntry[]>
  activeTurnId: Readonly<Ref<string | null>>
  visible: ComputedRef<boolean>
  jumpToTurn: (turnId: string) => void
}

export function useTurnToc(options: {
  messages: () => readonly UiMessage[]
  scrollRef: Readonly<Ref<HTMLElement | null>>
  contentRef: Readonly<Ref<HTMLElement | null>>
  isPinned?: Readonly<Ref<boolean>>
  scrollToOffset: (offset: number) => void
  ensureTurnRendered?: (turnId: string) => boolean
}): TurnToc {
  const { contentRef, ensureTurnRendered, isPinned, messages, scrollRef, scrollToOffset } = options
  const entries = computed(() => buildTurnToc(messages()))
  const ids = computed(() => new Set(entries.value.map(({ turnId }) => turnId)))
  const activeTurnId = ref<string | null>(null)
  let frame = 0

  // Converts a position in the window to one in the scrolled content: a turn at 300 in a scroller
  // at 100 that is scrolled by 500 lies at 300 - 100 + 500 = 700.
  const offsetOf = (scroller: HTMLElement, turn: Element) =>
    turn.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop
  /**
   * If the view is at the end of the thread, marks the last turn as active. This needs no measuring, which would be slow in each
   * frame of a streamed answer.
   */
  function isAtEnd(): boolean {
    const last = isPinned?.value ? entries.value.at(-1) : undefined
    if (last) activeTurnId.value = last.turnId
    return !!last
  }
  function update(): void {
    frame = 0
    const scroller = scrollRef.value
    // Checked again, as the view may have been pinned between the request for this frame and now.
    if (isAtEnd()) return
    const turns = [
      ...(contentRef.value?.querySelectorAll<HTMLElement>('[data-context-role=user]') ?? []),
    ].filter(({ dataset }) => ids.value.has(dataset.turnId!))
    const line = (scroller?.getBoundingClientRect().top ?? 0) + READING_LINE_PX
    // The active turn is the last one whose top has reached the reading line: if 3 have passed, it
    // is `turns[2]`. If none has, `Math.max` keeps the first rendered turn.
    const passed = countTurnsBefore(turns, ({ top }) => top <= line)
    activeTurnId.value = turns[Math.max(0, passed - 1)]?.dataset.turnId ?? null
  }
  // While a frame is pending, `frame` isn't 0 and further events request no other one. `update`
  // sets it back to 0.
  const schedule = () => isAtEnd() || (frame ||= requestAnimationFrame(update))
  const sizes = typeof ResizeObserver === 'undefined' ? null : new ResizeObserver(schedule)
  watch(
    [scrollRef, contentRef],
    ([scroller, content], [before]) => {
      before?.removeEventListener('scroll', schedule)
      scroller?.addEventListener('scroll', schedule, { passive: true })
      sizes?.disconnect()
      if (content) sizes?.observe(content)
    },
    { immediate: true },
  )
  watch([entries, () => isPinned?.value], schedule)
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    sizes?.disconnect()
    scrollRef.value?.removeEventListener('scroll', schedule)
  })

  function scrollToTurn(turnId: string): void {
    const scroller = scrollRef.value
    const turn = contentRef.value?.querySelector(`[data-turn-id="${CSS.escape(turnId)}"]`)
    if (!scroller || !turn) return
    // Don't scroll smoothly. Earlier turns would be rendered on the way and move the target.
    scrollToOffset(Math.max(0, offsetOf(scroller, turn) - MARGIN_PX))
    activeTurnId.value = turnId
  }
  return {
    entries,
    activeTurnId: readonly(activeTurnId),
    visible: computed(() => entries.value.length >= 2),
    jumpToTurn(turnId) {
      // Only an explicit false delays the scroll until after the next render. Without the option
      // the result is undefined, and the scroll happens at once.
      if (ensureTurnRendered?.(turnId) === false) {
        activeTurnId.value = turnId
        void nextTick(() => scrollToTurn(turnId))
      } else scrollToTurn(turnId)
    },
  }
}
