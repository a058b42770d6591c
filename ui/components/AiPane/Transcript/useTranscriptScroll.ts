import type { AiSessionStatus } from '@shared/ai/session-records.ts'
import { nextTick, onScopeDispose, type Ref, watch } from 'vue'
import { type ScrollPinning, useScrollPinning } from '@/components/Common/useScrollPinning.ts'
import { lastNonPendingItem } from '@/model/ai/transcript/pending-prompts.ts'
import type { UiMessage, UiMessagePart } from '@/model/ai/ui-message.ts'
import { createReadingPlace } from './reading-place.ts'

function partSignature(part: UiMessagePart): string {
  const fields = part as { text?: unknown; output?: unknown; errorText?: unknown; state?: string }
  const value = fields.text ?? fields.output ?? fields.errorText
  const size = typeof value === 'string' ? value.length : value === undefined || value === null ? 0 : 1
  return `${part.type}:${fields.state ?? ''}:${size}`
}
/** Describes the end of a transcript in a short text, which changes whenever the end does. */
function transcriptContentSignature(
  messages: readonly UiMessage[],
  status: AiSessionStatus,
  hasError: boolean,
): string {
  const last = lastNonPendingItem(messages)
  const { completionStats, fileChanges, stopped } = last?.metadata ?? {}
  const flags = [completionStats, fileChanges, stopped, hasError].map(flag => (flag ? 1 : 0)).join('')
  const parts = last?.parts ?? []
  return [
    status,
    messages.length,
    last?.id ?? '',
    last?.role ?? '',
    parts.length,
    parts.map(partSignature).join('|'),
    flags,
  ].join(':')
}

export interface TranscriptScroll extends Omit<ScrollPinning, 'isFarFromBottom'> {
  showJumpToLatest: Readonly<Ref<boolean>>
  jumpToLatest: () => void
}

/**
 * Follows new output unless the person has scrolled up. Sending a prompt from this view scrolls to the end; prompts from
 * elsewhere don't.
 */
export function useTranscriptScroll(options: {
  sessionKey?: () => string | null | undefined
  messages: () => readonly UiMessage[]
  status: () => AiSessionStatus
  error?: () => string | null | undefined
}): TranscriptScroll {
  const { error, messages, sessionKey, status } = options
  const { isFarFromBottom, ...pinning } = useScrollPinning(undefined, createReadingPlace())
  const { notifyContentChanged, scrollToBottom } = pinning
  let generation = 0
  watch(
    () => sessionKey?.(),
    () => generation++,
    { flush: 'sync' },
  )
  onScopeDispose(() => (generation = NaN))
  function later(scroll: () => void): void {
    const own = generation
    void nextTick(() => own === generation && scroll())
  }
  watch(
    () => transcriptContentSignature(messages(), status(), !!error?.()),
    // Wait for the next frame. Measuring the page for each streamed word would be slow.
    () => later(notifyContentChanged),
  )
  return { ...pinning, showJumpToLatest: isFarFromBottom, jumpToLatest: () => scrollToBottom(true) }
}
