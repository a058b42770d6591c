import {
  type AiSessionHistoryEntry,
  type AiThreadSummary,
  threadSummaryToHistoryEntry,
} from '@shared/ai/thread-summary.ts'
import type { AiAreaState } from '../state.ts'

const TITLE_LENGTH = 80

type Titled = Pick<AiSessionHistoryEntry, 'id' | 'label' | 'generatedTitle' | 'firstPrompt' | 'link'>

export function threadDisplayTitle({ id, label, generatedTitle, firstPrompt, link }: Titled): string {
  const generated = generatedTitle?.trim()
  if (generated) return generated
  const own = label.trim()
  if (own && link?.kind === 'task') return own
  const prompt = firstPrompt?.trim()
  if (!prompt) return own || id
  return prompt.length > TITLE_LENGTH ? `${prompt.slice(0, TITLE_LENGTH).trimEnd()}…` : prompt
}

/** None for a thread in which nothing was said yet. */
export function startedThreadTitle(summary: AiThreadSummary | null | undefined): string | undefined {
  return summary?.turnCount ? threadDisplayTitle(threadSummaryToHistoryEntry(summary)) : undefined
}

const MINUTE = 60_000

export function formatShortAge(isoTime: string, now: number): string {
  const time = Date.parse(isoTime)
  if (Number.isNaN(time)) return ''
  const minutes = Math.floor((now - time) / MINUTE)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}h`
  const days = Math.floor(hours / 24)
  return days < 30 ? `${days}d` : new Date(time).toLocaleDateString()
}

/** What is needed to list and open a thread; null when it was deleted. */
export function resolveAiThreadEntry(
  { aiThreadSummaries }: Pick<AiAreaState, 'aiThreadSummaries'>,
  threadId: string,
): AiSessionHistoryEntry | null {
  const summary = aiThreadSummaries[threadId]
  return summary ? threadSummaryToHistoryEntry(summary) : null
}
