/*
 * Filters the app log by level, source and text. The three choices feed `visibleLogs`, which
 * `visibleText` formats line by line, so both hold the same entries in the same order, last one
 * first. Counts and source items come from all entries and do not change with the filters.
 */
import { computed, type ComputedRef, type Ref, ref, type WritableComputedRef } from 'vue'
import type { AppLogEntry } from '@/model/app/state.ts'

export type LogLevel = AppLogEntry['level']
const ALL_SOURCES = '__all__'

export function formatLogLine(entry: AppLogEntry): string {
  const { lastTimestamp, level, message, occurrenceCount, source } = entry
  // An entry that occurred 3 times ends in ` (x3)`; a single one gets no suffix.
  const repeats = occurrenceCount > 1 ? ` (x${occurrenceCount})` : ''
  return `${new Date(lastTimestamp).toLocaleString()} [${level}] ${source}: ${message}${repeats}`
}

export function useLogFilters(entries: () => readonly AppLogEntry[]): {
  level: Ref<LogLevel | 'all'>
  /** The selected source. If it has no entries, all sources are shown. */
  source: WritableComputedRef<string>
  query: Ref<string>
  counts: ComputedRef<Record<LogLevel, number>>
  sourceItems: ComputedRef<{ label: string; value: string }[]>
  showSourceFilter: ComputedRef<boolean>
  visibleLogs: ComputedRef<AppLogEntry[]>
  visibleText: ComputedRef<string>
} {
  const level = ref<LogLevel | 'all'>('all')
  const chosen = ref(ALL_SOURCES)
  const query = ref('')

  const sources = computed(() => [...new Set(entries().map(entry => entry.source))].toSorted())
  const source = computed({
    // `chosen` is kept even if its source has no entries now, so the filter applies again once
    // such an entry arrives.
    get: () => (sources.value.includes(chosen.value) ? chosen.value : ALL_SOURCES),
    set: name => (chosen.value = name),
  })
  const visibleLogs = computed(() => {
    // The query is one phrase, not separate words: `disk full` finds only messages that contain
    // exactly that, in upper or lower case. An empty query matches every message.
    const words = query.value.trim().toLowerCase()
    return entries()
      .filter(
        entry =>
          (level.value === 'all' || entry.level === level.value) &&
          (source.value === ALL_SOURCES || entry.source === source.value) &&
          entry.message.toLowerCase().includes(words),
      )
      .toReversed()
  })
  return {
    level,
    source,
    query,
    counts: computed(() => {
      const counts = { error: 0, warn: 0, info: 0 }
      for (const entry of entries()) counts[entry.level]++
      return counts
    }),
    sourceItems: computed(() => [
      { label: 'All sources', value: ALL_SOURCES },
      ...sources.value.map(name => ({ label: name, value: name })),
    ]),
    showSourceFilter: computed(() => sources.value.length > 1),
    visibleLogs,
    visibleText: computed(() => visibleLogs.value.map(formatLogLine).join('\n')),
  }
}
