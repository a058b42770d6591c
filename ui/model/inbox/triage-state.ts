import { isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { INBOX_KINDS, type InboxItemKind } from './item-kinds.ts'
import { type InboxResolution, isResolutionReason, resolutionsOfToday } from './resolutions.ts'
import type { InboxSnooze } from './triage-filters.ts'

export type InboxFilter = 'needsYou' | 'updates' | 'all' | 'snoozed'
export type InboxGrouping = 'urgency' | 'project' | 'kind' | 'none'
export type InboxSorting = 'newest' | 'needsYou'
/** When an occurrence was first seen or marked as done. */
export interface InboxMark {
  occurrence: string
  atMs: number
}

/**
 * The person's marks on items and the settings of the list. The items themselves are derived from their sources. The record is
 * immutable: a change replaces it, so that a watcher of one list doesn't run when another changes.
 */
export interface InboxTriageState {
  readonly open: boolean
  readonly selected: string | null
  readonly filter: InboxFilter
  readonly projectFilter: readonly string[]
  readonly kindFilter: readonly InboxItemKind[]
  readonly unreadOnly: boolean
  readonly groupBy: InboxGrouping
  readonly sort: InboxSorting
  /** The occurrence that was seen last, by the item's key. The other records have the same keys. */
  readonly seen: Readonly<Record<string, string>>
  /** `occurrence` is empty if the item no longer exists. */
  readonly done: Readonly<Record<string, InboxMark>>
  readonly resolved: Readonly<Record<string, InboxResolution>>
  readonly firstSeen: Readonly<Record<string, InboxMark>>
  readonly snoozed: Readonly<Record<string, InboxSnooze>>
}

export const EMPTY_TRIAGE: InboxTriageState = Object.freeze({
  open: false,
  selected: null,
  filter: 'needsYou',
  projectFilter: [],
  kindFilter: [],
  unreadOnly: false,
  groupBy: 'urgency',
  sort: 'newest',
  seen: {},
  done: {},
  resolved: {},
  firstSeen: {},
  snoozed: {},
})

const MAX_ENTRIES = 500
const isTime = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Limits the length of a record: keeps the entries with the highest rank, in their order. */
function capEntries<T>(
  record: Readonly<Record<string, T>>,
  rankOf: (key: string, value: T) => number,
): Readonly<Record<string, T>> {
  const entries = Object.entries(record)
  if (entries.length <= MAX_ENTRIES) return record
  const ranked = entries.map(([key, value], index) => ({ key, index, rank: rankOf(key, value) }))
  const kept = new Set(
    ranked
      .toSorted((a, b) => b.rank - a.rank || a.index - b.index)
      .slice(0, MAX_ENTRIES)
      .map(({ key }) => key),
  )
  return Object.fromEntries(entries.filter(([key]) => kept.has(key)))
}
export function capTriage(triage: InboxTriageState): InboxTriageState {
  const firstSeen = capEntries(triage.firstSeen, (_, { atMs }) => atMs)
  const rankOf = (key: string) => triage.firstSeen[key]?.atMs ?? 0
  return {
    ...triage,
    firstSeen,
    done: capEntries(triage.done, (_, { atMs }) => atMs),
    seen: capEntries(triage.seen, rankOf),
    snoozed: capEntries(triage.snoozed, rankOf),
  }
}

function readRecord<T>(raw: unknown, read: (value: Record<string, unknown>) => T | undefined) {
  return mapRecord(raw, value => (isPlainRecord(value) ? read(value) : undefined))
}
const readMark =
  (mayBeGone: boolean) =>
  ({ atMs, occurrence }: Record<string, unknown>): InboxMark | undefined =>
    isTime(atMs) && (isText(occurrence) || (mayBeGone && occurrence === ''))
      ? { occurrence: occurrence as string, atMs }
      : undefined
function readResolution(raw: Record<string, unknown>): InboxResolution | undefined {
  const { atMs, kind, occurrence, projectId, reason, title } = raw
  const isKnown = typeof kind === 'string' && Object.hasOwn(INBOX_KINDS, kind) && isResolutionReason(reason)
  if (!isKnown || !isText(occurrence) || typeof title !== 'string' || !isTime(atMs)) return undefined
  if (projectId !== null && typeof projectId !== 'string') return undefined
  return { occurrence, kind: kind as InboxItemKind, title, projectId, reason, atMs }
}
function readSnooze({ occurrence, untilChange, untilMs }: Record<string, unknown>): InboxSnooze | undefined {
  if (!isText(occurrence) || typeof untilChange !== 'boolean') return undefined
  if (untilMs === null ? !untilChange : !isTime(untilMs)) return undefined
  return { occurrence, untilMs: untilMs as number | null, untilChange }
}
const readTexts = (raw: unknown): string[] =>
  [...new Set(Array.isArray(raw) ? raw.filter(isText) : [])].slice(0, MAX_ENTRIES)
const oneOf = <T extends string>(raw: unknown, known: readonly T[], usual: T): T =>
  known.find(value => value === raw) ?? usual

/** Reads the stored state of the inbox. Missing or invalid values are replaced by the defaults. */
export function normalizeInboxTriage(raw: unknown, nowMs: number): InboxTriageState {
  const source = isPlainRecord(raw) ? raw : {}
  return capTriage({
    open: source.open === true,
    selected: isText(source.selected) ? source.selected : null,
    filter: oneOf(source.filter, ['updates', 'all', 'snoozed'], 'needsYou'),
    projectFilter: readTexts(source.projectFilter),
    kindFilter: readTexts(source.kindFilter).filter((kind): kind is InboxItemKind =>
      Object.hasOwn(INBOX_KINDS, kind),
    ),
    unreadOnly: source.unreadOnly === true,
    groupBy: oneOf(source.groupBy, ['project', 'kind', 'none'], 'urgency'),
    sort: oneOf(source.sort, ['needsYou'], 'newest'),
    seen: mapRecord(source.seen, value => (isText(value) ? value : undefined)),
    done: readRecord(source.done, readMark(true)),
    resolved: resolutionsOfToday(readRecord(source.resolved, readResolution), nowMs),
    firstSeen: readRecord(source.firstSeen, readMark(false)),
    snoozed: readRecord(source.snoozed, readSnooze),
  })
}

/** Keeps the entries that pass the test. Returns the same record if that is all of them, so that its watchers don't run. */
function pick<T>(
  record: Readonly<Record<string, T>>,
  keeps: (key: string) => boolean,
): Readonly<Record<string, T>> {
  const keys = Object.keys(record)
  const kept = keys.filter(keeps)
  return kept.length === keys.length ? record : Object.fromEntries(kept.map(key => [key, record[key]!]))
}

export function startOfDay(nowMs: number): number {
  return new Date(nowMs).setHours(0, 0, 0, 0)
}

/**
 * Removes the marks of items that no longer exist. Items whose source isn't loaded yet count as existing. Items done today keep
 * their mark, without an occurrence. Returns the same record if nothing changes.
 */
export function pruneInboxTriage(
  triage: InboxTriageState,
  options: { isPresent: (key: string) => boolean; isLoaded: (key: string) => boolean; nowMs: number },
): InboxTriageState {
  const { isLoaded, isPresent, nowMs } = options
  const today = startOfDay(nowMs)
  const survives = (key: string) => isPresent(key) || !isLoaded(key)
  function markAfter(key: string, mark: InboxMark): InboxMark | null {
    const isToday = mark.atMs >= today && mark.atMs <= nowMs
    if (!mark.occurrence && mark.atMs < today && isLoaded(key)) return null
    if (survives(key) || (isToday && !mark.occurrence)) return mark
    return isToday ? { ...mark, occurrence: '' } : null
  }
  const done = Object.entries(triage.done).map(([key, mark]) => [key, mark, markAfter(key, mark)] as const)
  const next = {
    seen: pick(triage.seen, survives),
    snoozed: pick(triage.snoozed, survives),
    firstSeen: pick(triage.firstSeen, survives),
    done: done.every(([, mark, kept]) => mark === kept)
      ? triage.done
      : Object.fromEntries(done.flatMap(([key, , kept]) => (kept ? [[key, kept]] : []))),
  }
  const names = ['seen', 'snoozed', 'firstSeen', 'done'] as const
  return names.every(name => next[name] === triage[name]) ? triage : { ...triage, ...next }
}
