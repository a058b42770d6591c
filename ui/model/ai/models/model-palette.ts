/*
 * Builds the flat list of items that a model palette shows. `modelPaletteGroups` first turns
 * agents into groups of rows; `buildModelPaletteItems` then filters and sorts these groups by the
 * query and puts the global default, favorites and recent models before them when there is no
 * query. Scores are numbers or null, where null means no match and 0 is a valid score. The
 * functions at the end answer questions about a single item, such as whether it belongs to the
 * current selection.
 */
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { collectModelEntries, modelEntryRows, type ModelPaletteRow } from './model-entries.ts'

export interface ModelPaletteAgent {
  agentId: string
  label: string
  available: boolean
  unavailableReason: string | null
  /** Null until the agent was asked for its options. */
  configOptions: readonly AgentConfigOption[] | null
}
export interface ModelPaletteGroup {
  agentId: string
  agentLabel: string
  available: boolean
  unavailableReason: string | null
  rows: ModelPaletteRow[]
  /**
   * True for an available agent whose options are still null. Only such a group gets a loading or
   * error status.
   */
  unprobed: boolean
}

/**
 * The start of an id tells the section, so that one row can appear twice with different ids:
 * "favorite:a:m2" and "model:a:m2".
 */
export type ModelPaletteItem =
  | { kind: 'global-default'; id: string; label: string; agentId: string }
  | { kind: 'header'; id: string; label: string; count: number | null }
  | { kind: 'model'; id: string; row: ModelPaletteRow; section: 'favorite' | 'recent' | 'agent' }
  | { kind: 'agent-default'; id: string; label: string; agentId: string; agentLabel: string }
  | {
      kind: 'status'
      id: string
      agentId: string
      state: 'unavailable' | 'loading' | 'error'
      text: string
    }

export interface ModelSelection {
  agentId: string
  model: string | null
  /** Whether the selection changes when another default agent is chosen in the settings. */
  followsDefault: boolean
}
type ValuesByAgent = Readonly<Record<string, readonly string[]>>

/**
 * An unavailable agent keeps its group, but without rows, even if its options are known.
 */
export function modelPaletteGroups(agents: readonly ModelPaletteAgent[]): ModelPaletteGroup[] {
  return agents.map(({ agentId, available, configOptions, label, unavailableReason }) => ({
    agentId,
    agentLabel: label,
    available,
    unavailableReason: available ? null : unavailableReason,
    rows: available
      ? collectModelEntries(agentId, configOptions).flatMap(entry => modelEntryRows(agentId, label, entry))
      : [],
    unprobed: available && configOptions === null,
  }))
}

/** Whether `text` contains the characters in this order, with any others between them. */
function isScattered(characters: string, text: string): boolean {
  // Starting each search after the last hit keeps the order and makes a repeated character need
  // its own place. "gpt5" is found in "gpt-5" at 0, 1, 2 and 4.
  let at = -1
  return [...characters].every(character => (at = text.indexOf(character, at + 1)) >= 0)
}
/** Matches at the start of a word score highest, then those near the start of the text. Both texts must be in lower case. */
function tokenMatchScore(token: string, searchText: string, modelId: string): number | null {
  let best: number | null = null
  // Every occurrence is tried, since a later one may begin a word and score higher than an earlier
  // one inside a word.
  for (let at = searchText.indexOf(token); at >= 0; at = searchText.indexOf(token, at + 1)) {
    const beginsWord = at === 0 || /[\s/\-_.:]/.test(searchText[at - 1]!)
    // The start of a word gives 60 to 100 points. Inside a word it is 20 to 59, as such a match is
    // at index 1 or later, so a word start wins wherever it is. The cap of 40 keeps long texts
    // from lowering the score further.
    best = Math.max(best ?? -Infinity, (beginsWord ? 100 : 60) - Math.min(at, 40))
  }
  if (best !== null) return best
  // The last resort looks only at the model id, because scattered characters would be found too
  // easily in the longer search text. Its 10 points are below any direct match.
  return token.length >= 4 && isScattered(token, modelId) ? 10 : null
}
/** The sum of the words' scores; null when a word of the query doesn't match. */
export function queryMatchScore(query: string, searchText: string, modelId: string): number | null {
  // An empty query keeps this 0 and so matches everything. Callers must compare the result with
  // null instead of testing whether it is truthy.
  let sum = 0
  for (const token of query.toLowerCase().split(/\s+/).filter(Boolean)) {
    const score = tokenMatchScore(token, searchText.toLowerCase(), modelId.toLowerCase())
    if (score === null) return null
    sum += score
  }
  return sum
}
/**
 * The order affects the scores, because earlier matches count more. Without a provider the path is
 * "/m1", where the slash still lets the id begin a word.
 */
function modelRowSearchText({ agentId, agentLabel, entry, name }: ModelPaletteRow): string {
  const path = `${entry.provider ?? ''}/${entry.modelId}`
  return `${agentLabel} ${agentId} ${path} ${name} ${entry.providerLabel ?? ''}`
}

/**
 * The empty model id rules out scattered matches, so the name must contain each word of the query
 * as it is.
 */
const nameScore = ({ agentId, agentLabel }: ModelPaletteGroup, query: string): number | null =>
  queryMatchScore(query, `${agentLabel} ${agentId}`, '')

/**
 * Highest first. `toSorted` is stable, so equal scores keep the order of the agent's list.
 */
const byScore = (a: { score: number }, b: { score: number }) => b.score - a.score
/** The best matches come first. An agent without models matches by its name, so that its error or loading status can be seen. */
function filterModelPaletteGroups(groups: readonly ModelPaletteGroup[], query: string): ModelPaletteGroup[] {
  const wanted = query.trim()
  // Without a query the groups keep their order and also those without rows remain.
  if (!wanted) return [...groups]
  const found = groups.flatMap(group => {
    const rows = group.rows
      .flatMap(row => {
        const score = queryMatchScore(wanted, modelRowSearchText(row), row.entry.modelId)
        return score === null ? [] : [{ row, score }]
      })
      .toSorted(byScore)
    // A group ranks by its best row. If it has rows but none matches, the score is undefined and
    // the group is dropped; its name needs no check, as the search text of each row contains it.
    const score = group.rows.length ? rows[0]?.score : nameScore(group, wanted)
    return typeof score === 'number' ? [{ group: { ...group, rows: rows.map(({ row }) => row) }, score }] : []
  })
  return found.toSorted(byScore).map(({ group }) => group)
}

function pinnedModelRows(
  groups: readonly ModelPaletteGroup[],
  values: ValuesByAgent,
  leaveOut: ReadonlySet<string> = new Set(),
): ModelPaletteRow[] {
  // Rows come in the order of the groups, and within an agent in the order of the saved values.
  return groups.flatMap(({ agentId, rows }) =>
    (values[agentId] ?? []).flatMap(value => {
      // A saved value that the agent no longer offers finds no row and is skipped.
      const row = rows.find(one => one.value === value)
      return row && !leaveOut.has(row.key) ? [row] : []
    }),
  )
}

function modelGroupStatusItem(
  { agentId, available, unavailableReason, unprobed }: ModelPaletteGroup,
  errors: Readonly<Record<string, string>>,
  probing: Readonly<Record<string, true>>,
): ModelPaletteItem[] {
  const item = { kind: 'status' as const, id: `status:${agentId}`, agentId }
  if (!available) return [{ ...item, state: 'unavailable', text: unavailableReason ?? 'Unavailable' }]
  if (!unprobed) return []
  // A running probe hides the error of an earlier one, so the status goes back to loading.
  const error = probing[agentId] ? undefined : errors[agentId]
  // An agent that wasn't asked yet and has no error shows as loading too, whether or not a probe
  // is running.
  return error === undefined
    ? [{ ...item, state: 'loading', text: 'Loading models…' }]
    : [{ ...item, state: 'error', text: `Couldn't load models: ${error}` }]
}

export interface ModelPaletteOptions {
  query: string
  favorites: ValuesByAgent
  recents: ValuesByAgent
  globalDefault: { label: string; agentId: string } | null
  /** Label of the entry for an agent's default model. Empty when a model must be chosen explicitly. */
  agentDefaultLabel: string
  probing: Readonly<Record<string, true>>
  errors: Readonly<Record<string, string>>
}
export function buildModelPaletteItems(
  groups: readonly ModelPaletteGroup[],
  options: ModelPaletteOptions,
): ModelPaletteItem[] {
  const { agentDefaultLabel, errors, favorites, globalDefault, probing, query, recents } = options
  // A query of spaces doesn't count as a search, in line with the trimming in
  // `filterModelPaletteGroups`.
  const isSearching = !!query.trim()
  const section = (name: 'favorite' | 'recent', label: string, rows: ModelPaletteRow[]) =>
    rows.length
      ? [
          { kind: 'header' as const, id: `section:${name}`, label, count: rows.length },
          ...rows.map(row => ({ kind: 'model' as const, id: `${name}:${row.key}`, row, section: name })),
        ]
      : []
  const favoriteRows = isSearching ? [] : pinnedModelRows(groups, favorites)
  // Favorites are left out here, so that a model is pinned only once.
  const recentRows = isSearching
    ? []
    : pinnedModelRows(groups, recents, new Set(favoriteRows.map(({ key }) => key)))
  return [
    ...(globalDefault && !isSearching
      ? [{ kind: 'global-default' as const, id: 'global-default', ...globalDefault }]
      : []),
    ...section('favorite', 'Favorites', favoriteRows),
    ...section('recent', 'Recent', recentRows),
    ...filterModelPaletteGroups(groups, query).flatMap((group): ModelPaletteItem[] => {
      const { agentId, agentLabel, available, rows } = group
      // An empty label is falsy and removes the default entry from all groups below.
      const label = agentDefaultLabel
      return [
        { kind: 'header', id: `header:${agentId}`, label: agentLabel, count: rows.length || null },
        // A search hides the agent's default, unless it matches the agent's name or the agent has no matching model.
        ...(available && label && (!isSearching || !rows.length || nameScore(group, query) !== null)
          ? [{ kind: 'agent-default' as const, id: `default:${agentId}`, label, agentId, agentLabel }]
          : []),
        ...rows.map(row => ({
          kind: 'model' as const,
          id: `model:${row.key}`,
          row,
          section: 'agent' as const,
        })),
        ...modelGroupStatusItem(group, errors, probing),
      ]
    }),
  ]
}

export function isSelectablePaletteItem(item: ModelPaletteItem): boolean {
  // An error is the only status that can be selected; loading and unavailable ones can't, nor can
  // headers.
  return item.kind === 'status' ? item.state === 'error' : item.kind !== 'header'
}
export function paletteItemAgentId(item: ModelPaletteItem | null | undefined): string | null {
  // A header carries no agent id as a field, even when it stands above an agent's group.
  if (!item || item.kind === 'header') return null
  return item.kind === 'model' ? item.row.agentId : item.agentId
}

/** `value` is null for the agent's default model. */
export interface SelectedModel {
  agentId: string
  value: string | null
}
/**
 * The global default never matches, even if its agent is the selected one. A null value matches
 * just the entry for the agent's default.
 */
export function isPaletteItemOf(item: ModelPaletteItem, { agentId, value }: SelectedModel): boolean {
  if (item.kind === 'model') return item.row.agentId === agentId && item.row.value === value
  return item.kind === 'agent-default' && value === null && item.agentId === agentId
}
