/*
 * Announces from the pane how a run ended once a visible thread leaves a working status. A failure
 * is announced as urgent; otherwise the status before and the last message decide between a stop
 * and an answer, of which the first sentence is read.
 */
import { plainFailure } from '@shared/errors.ts'
import { watch } from 'vue'
import { announceFromPane } from '@/components/Common/Panes/announce-from-pane.ts'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

const WORKING = new Set(['submitted', 'streaming', 'awaiting-input', 'cancelling'])
/** Longest part of an answer that is announced to screen readers. The whole answer can be read in the transcript. */
const LONGEST = 200

function answerBeginning(text: string): string {
  const plain = toPlainExcerpt(text.trim().split('\n', 1)[0]!, LONGEST)
  // A mark counts before a space or the end, so "Uses v1.2 now. Done." gives "Uses v1.2 now.";
  // with none the whole excerpt is kept.
  return /^.*?[.!?](?=\s|$)/.exec(plain)?.[0] ?? plain
}

export function useSpokenAnswers(thread: AiThreadSession, root: () => Element | null): void {
  const { chatStatus, dataVisible, messages, session, sessionKey } = thread
  watch([chatStatus, sessionKey], ([status, key], [before, keyBefore]) => {
    // With another key the pane has turned to another thread, so the two statuses do not belong to
    // one run.
    if (key !== keyBefore || !dataVisible.value || !WORKING.has(before)) return
    if (status === 'error')
      announceFromPane(root(), `The agent has failed. ${plainFailure(session.value?.error ?? '')}`, {
        urgent: true,
      })
    if (status !== 'ready') return
    const last = messages.value.findLast(({ role }) => role !== 'system')
    const answer = last?.role === 'assistant' ? last.parts.findLast(part => part.type === 'text') : undefined
    const beginning = answer && 'text' in answer ? answerBeginning(String(answer.text)) : ''
    const isStopped = before === 'cancelling' || last?.metadata.stopped
    announceFromPane(root(), isStopped ? 'The agent was stopped.' : `The agent has answered. ${beginning}`)
  })
}
