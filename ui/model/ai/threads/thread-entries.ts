/*
 * Makes history entries and titles for lists out of thread summaries. A title is chosen from
 * several candidates, and blank ones are skipped.
 */
import {
  type AiSessionHistoryEntry,
  type AiThreadSummary,
  threadSummaryToHistoryEntry,
} from '@shared/ai/thread-summary.ts'
import type { AiAreaState } from '../state.ts'

const TITLE_LENGTH = 80

type Titled = Pick<AiSessionHistoryEntry, 'id' | 'label' | 'generatedTitle' | 'firstPrompt' | 'link'>

/**
 * A generated title wins. The label comes next only for a task's thread; elsewhere the first
 * prompt goes before it, and the id is the last resort.
 */
export function threadDisplayTitle({ id, label, generatedTitle, firstPrompt, link }: Titled): string {
  const generated = generatedTitle?.trim()
  if (generated) return generated
  const own = label.trim()
  if (own && link?.kind === 'task') return own
  const prompt = firstPrompt?.trim()
  if (!prompt) return own || id
  // A prompt of exactly 80 characters stays whole; one of 81 is cut to 80, loses any space at the
  // cut and gets an ellipsis.
  return prompt.length > TITLE_LENGTH ? `${prompt.slice(0, TITLE_LENGTH).trimEnd()}…` : prompt
}

/** The title of a thread; undefined while it has no turns. */
export function startedThreadTitle(summary: AiThreadSummary | null | undefined): string | undefined {
  // A count of 0 gives undefined just as a missing summary does.
  return summary?.turnCount ? threadDisplayTitle(threadSummaryToHistoryEntry(summary)) : undefined
}

/** Finds a thread for lists; null if it was deleted. */
export function resolveAiThreadEntry(
  { aiThreadSummaries }: Pick<AiAreaState, 'aiThreadSummaries'>,
  threadId: string,
): AiSessionHistoryEntry | null {
  const summary = aiThreadSummaries[threadId]
  return summary ? threadSummaryToHistoryEntry(summary) : null
}
