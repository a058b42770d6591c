/*
 * Turns a thread's counts of subagents and background tasks into labelled counters, a joined text
 * about the subagents and a few lines on background tasks. Four candidate counters are built and
 * labelled first, and those that count zero are dropped afterwards. A missing summary counts as
 * zero throughout and gives empty results.
 */
import type { AiThreadSummary, BackgroundTaskLine } from '@shared/ai/thread-summary.ts'

export interface ActivitySegment {
  /** Null if a face shows the status instead of an icon. */
  icon: string | null
  /**
   * Set on the counters that split the subagents by state; subagentsLabel is made from these
   * alone.
   */
  mood: 'running' | 'waiting' | null
  count: number
  tone: 'streaming' | 'attention' | 'dimmed'
  label: string
}
export const ACTIVITY_TONES: Record<ActivitySegment['tone'], string> = {
  streaming: 'text-primary',
  attention: 'text-warning',
  dimmed: 'text-dimmed',
}

export function threadActivityBadges(
  summary: Pick<AiThreadSummary, 'subagents' | 'background' | 'backgroundTop'> | null | undefined,
): {
  segments: ActivitySegment[]
  subagentsLabel: string
  backgroundTasks: readonly BackgroundTaskLine[]
} {
  const { needsYou = 0, running = 0 } = summary?.subagents ?? {}
  const inBackground = summary?.background.running ?? 0
  const all: Omit<ActivitySegment, 'label'>[] = [
    {
      icon: 'i-lucide-bot',
      mood: null,
      count: running + needsYou,
      tone: needsYou ? 'attention' : 'dimmed',
    },
    { icon: null, mood: 'running', count: running, tone: 'streaming' },
    { icon: null, mood: 'waiting', count: needsYou, tone: 'attention' },
    { icon: 'i-lucide-terminal', mood: null, count: inBackground, tone: 'dimmed' },
  ]
  // Matched to the candidates by position, so both lists need the same order, and labelling must
  // come before the filter shifts the indexes.
  const words = ['active subagents', 'subagents running', 'need you', 'in background']
  const segments = all
    .map((segment, index) => ({ ...segment, label: `${segment.count} ${words[index]}` }))
    .filter(({ count }) => count > 0)
  // With 2 running and 1 that needs you, the segments count 3, 2 and 1, but the joined label reads
  // "2 subagents running · 1 need you", as the total has no mood.
  return {
    segments,
    subagentsLabel: segments
      .filter(({ mood }) => mood)
      .map(({ label }) => label)
      .join(' · '),
    backgroundTasks: inBackground ? (summary?.backgroundTop ?? []).slice(0, 3) : [],
  }
}
