/*
 * Keeps the state of a searchable list of models: the query, the rows that match it and the one
 * row that is active. Agents and their options become groups, groups together with the query and
 * the settings become rows, and only selectable rows can be active. A watcher picks another active
 * row when the query changes or the old row disappears. Favorites and recent models are read from
 * the settings but written to the settings draft. Agents are only asked for their options when the
 * caller uses `probe`.
 */
import type { AgentInfo } from '@shared/contract/agents.ts'
import { computed, type ComputedRef, type Ref, ref, watch } from 'vue'
import { agentUnavailableReason, isAgentAvailable } from '@/model/agents/agents.ts'
import {
  buildModelPaletteItems,
  isPaletteItemOf,
  isSelectablePaletteItem,
  type ModelPaletteItem,
  modelPaletteGroups,
  type ModelSelection,
  type SelectedModel,
} from '@/model/ai/models/model-palette.ts'
import { explainUnavailable } from '@/model/ai/transcript/turn-failure.ts'
import { recordAiModelRecent, toggleAiModelFavorite } from '@/settings/structured-values.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const PAGE = 8

export interface ModelPalette {
  query: Ref<string>
  items: ComputedRef<ModelPaletteItem[]>
  selectableCount: ComputedRef<number>
  active: ComputedRef<ModelPaletteItem | undefined>
  activate: (item: ModelPaletteItem | undefined) => void
  /** Moves the selection by one row or one page. Single steps continue at the other end of the list, pages stop there. */
  move: (step: 1 | -1, byPage?: boolean) => void
  moveToEnd: (end: 'first' | 'last') => void
  /** Favorites and recent models, which are chosen by Ctrl and a digit. */
  quickPicks: ComputedRef<ModelPaletteItem[]>
  isSelected: (item: ModelPaletteItem) => boolean
  isFavorite: (item: ModelPaletteItem) => boolean
  toggleFavorite: (item: ModelPaletteItem | undefined) => void
  toSelection: (item: ModelPaletteItem) => ModelSelection | null
  rememberRecent: (selection: ModelSelection) => void
  probe: (agentId?: string) => void
}

export function useModelPalette(options: {
  agents: () => readonly AgentInfo[]
  selected: () => SelectedModel
  cwd: () => string | undefined
  followsDefault: () => boolean
  globalDefault: () => { label: string; agentId: string } | null
  agentDefaultLabel: () => string
}): ModelPalette {
  const { loadAvailableAgents, probeAgentConfigOptions, state } = useVelmora()
  const query = ref('')

  /** Options of an agent. Null until the agent has answered, empty if it offers none. */
  function optionsOf(agentId: string) {
    // Known options win even while another probe is running or after one has failed. An empty list
    // isn't enough, so the check below decides whether the agent has really answered.
    const known = state.agentConfigOptions[agentId]
    if (known?.length) return known
    const wasHeard =
      agentId in state.agentAvailableCommands &&
      !state.agentProbing[agentId] &&
      !(agentId in state.agentProbeErrors)
    return wasHeard ? [] : null
  }
  const groups = computed(() =>
    modelPaletteGroups(
      options.agents().map(agent => ({
        agentId: agent.id,
        label: agent.name,
        available: isAgentAvailable(agent),
        unavailableReason: isAgentAvailable(agent)
          ? null
          : explainUnavailable(agentUnavailableReason(agent), agent.availability?.detail),
        configOptions: optionsOf(agent.id),
      })),
    ),
  )
  const items = computed(() =>
    buildModelPaletteItems(groups.value, {
      query: query.value,
      favorites: state.settings.aiModelFavorites,
      recents: state.settings.aiModelRecents,
      globalDefault: options.globalDefault(),
      agentDefaultLabel: options.agentDefaultLabel(),
      probing: state.agentProbing,
      errors: state.agentProbeErrors,
    }),
  )
  // Moving, counting and activating use this list instead of `items`, so rows that can't be chosen
  // are skipped.
  const selectable = computed(() => items.value.filter(isSelectablePaletteItem))

  // While the default is followed, only its own row counts as selected, even if a model row
  // matches the selected model too.
  const isSelected = (item: ModelPaletteItem) =>
    options.followsDefault() ? item.kind === 'global-default' : isPaletteItemOf(item, options.selected())
  // Only the id is kept, because the rows are rebuilt whenever their sources change. If the id is
  // no longer in the list, `active` is undefined until the watcher picks another row.
  const activeId = ref<string>()
  const active = computed(() => selectable.value.find(({ id }) => id === activeId.value))
  // Runs synchronously, so `active` already fits the new rows when code reads it right after
  // changing the query. In the first run `before` is undefined, which leads to the selected row
  // instead of the first match. If only the rows change, an active row that still exists is kept.
  watch(
    [query, selectable],
    ([now], [before]) => {
      const [first] = selectable.value
      // After typing, select the first match. Favorites are at the top, so it is the most likely one.
      if (now !== before && before !== undefined) activeId.value = first?.id
      else if (!active.value) activeId.value = ((!now && selectable.value.find(isSelected)) || first)?.id
    },
    { immediate: true, flush: 'sync' },
  )

  return {
    query,
    items,
    selectableCount: computed(() => selectable.value.length),
    active,
    activate(item) {
      if (item && isSelectablePaletteItem(item)) activeId.value = item.id
    },
    move(step, byPage = false) {
      const { length } = selectable.value
      if (!length) return
      const at = selectable.value.findIndex(({ id }) => id === activeId.value)
      // With 20 rows and index 15 active, a page down gives min(23, 19) = 19. A single step down
      // from there gives (19 + 1 + 20) % 20 = 0. Adding `length` keeps a step up from index 0 from
      // becoming negative.
      const next = byPage
        ? Math.min(Math.max(at + step * PAGE, 0), length - 1)
        : (at + step + length) % length
      activeId.value = selectable.value[next]!.id
    },
    moveToEnd: end => (activeId.value = selectable.value.at(end === 'first' ? 0 : -1)?.id),
    quickPicks: computed(() =>
      items.value.filter(item => item.kind === 'model' && item.section !== 'agent').slice(0, 9),
    ),
    isSelected,
    // Favorites are stored per agent, so the same model value under two agents is two separate
    // favorites.
    isFavorite: item =>
      item.kind === 'model' &&
      (state.settings.aiModelFavorites[item.row.agentId] ?? []).includes(item.row.value),
    toggleFavorite(item) {
      if (item?.kind !== 'model') return
      const { settingsDraft: draft } = state
      // Builds on the draft rather than on `state.settings`, so a second toggle includes the
      // first.
      draft.aiModelFavorites = toggleAiModelFavorite(draft.aiModelFavorites, item.row.agentId, item.row.value)
    },
    // A null model stands for the agent's own default. Only the global default sets
    // `followsDefault`, and rows of other kinds give null.
    toSelection(item) {
      if (item.kind === 'model')
        return { agentId: item.row.agentId, model: item.row.value, followsDefault: false }
      if (item.kind === 'agent-default') return { agentId: item.agentId, model: null, followsDefault: false }
      if (item.kind === 'global-default') return { agentId: item.agentId, model: null, followsDefault: true }
      return null
    },
    rememberRecent({ agentId, model }) {
      if (model === null) return
      const { settingsDraft: draft } = state
      draft.aiModelRecents = recordAiModelRecent(draft.aiModelRecents, agentId, model)
    },
    probe(agentId) {
      if (agentId) return void probeAgentConfigOptions(agentId, options.cwd(), { force: true })
      // A function rather than a list, because the agents must be read again after they were
      // reloaded below.
      const listAvailable = () => options.agents().filter(isAgentAvailable)
      const askAll = (agents: readonly AgentInfo[]) =>
        agents.forEach(({ id }) => void probeAgentConfigOptions(id, options.cwd()))
      // Remembered so that the second round only asks agents that have become available since.
      const before = listAvailable()
      askAll(before)
      // Some agents weren't available when the list was loaded. They may have been installed meanwhile.
      if (before.length < options.agents().length)
        void loadAvailableAgents().then(() =>
          askAll(listAvailable().filter(({ id }) => !before.some(one => one.id === id))),
        )
    },
  }
}
