import type { SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { listLayoutPanes, listVisibleLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingScriptId, isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { LOST_WORK } from '@shared/terminals/terminal-status.ts'
import { getBindingRuntimeKey, shellLocationOf } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { aiSessionDisplayStatus } from '@/model/ai/threads/session-display-status.ts'
import { isGitPaneBusy } from '@/model/git/state.ts'
import { findScriptKey, scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { aggregateScriptStatus, paneDisplayStatus } from '@/model/terminals/script-status.ts'
import { distinctNames, type NamedThing } from '@/model/workspace/distinct-names.ts'
import { listBindingDetails, paneBindingTitle, paneTitle } from '@/model/workspace/panes/pane-titles.ts'
import type { ScriptRuntimeEntry } from '@/model/terminals/state.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { allTabs, findWorkspaceTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { getPreferredPaneId, workspaceTabTitle } from '@/model/workspace/tabs/tabs.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { computedEach } from '../../app/computed-each.ts'
import { createProjectResolvers, type ProjectResolvers } from './project-resolvers.ts'
import { sameList } from '@/model/app/lists.ts'

export interface WorkspaceSelectors extends ProjectResolvers {
  activeTab: ComputedRef<WorkspaceTab | null>
  activePaneId: ComputedRef<string | null>
  activeScriptId: ComputedRef<string | null>
  /** Ids of the panes that are visible, including those shown above others. */
  visiblePaneIds: ComputedRef<ReadonlySet<string>>
  visibleAiThreadIds: ComputedRef<ReadonlySet<string>>
  dashboards: ComputedRef<readonly SavedDashboard[]>
  /** Ids of the terminals, scripts and dashboards in the explorer that have failed. */
  failedScriptLeafIds: ComputedRef<readonly string[]>
  runningScriptLeafIds: ComputedRef<readonly string[]>
  getPane: (paneId: string) => LayoutLeaf | null
  getPaneBinding: (paneId: string) => PaneBinding | null
  getPaneScriptId: (paneId: string) => string | null
  getPaneTitle: (paneId: string) => string
  /** Returns the name of the pane that shows a terminal or thread, or that has shown it. Null if there was none. */
  getNameOfRuntime: (runtimeKey: string) => string | null
  /** Returns the panes that show a script, terminal or thread. */
  getOpenPanesForScript: (key: string) => readonly PaneAddress[]
  getFirstOpenScriptPane: (key: string) => PaneAddress | null
  getScriptRuntime: (key: string) => ScriptRuntimeEntry | null
  getScriptDisplayStatus: (key: string) => string
  /** Whether a command runs, or an agent is in a turn. An agent that waits for an answer counts, too. */
  isAtWork: (runtimeKey: string) => boolean
  /** Whether something runs, or a command has run in a terminal. A new terminal would lack its output. */
  isInUse: (runtimeKey: string) => boolean
  /** Returns the keys of everything with this status. A script is listed twice: with and without the prefix "script:". */
  listKeysWithStatus: (status: string) => string[]
  /** Returns the terminals of a folder: the open ones, and closed ones in which something still runs. */
  listShellKeys: (locationKey: string) => readonly string[]
  getShellStatus: (locationKey: string) => string
  /** Returns the combined status of all panes in a saved dashboard, whether it is open or not. */
  getDashboardStatus: (dashboardId: string) => string
  getTabLabel: (tabId: string) => string | null
  getTabDisplayStatus: (tabId: string) => string | null
}

/** Returns the previous value if both lists have the same members. Computed values that depend on it then don't run again. */
function keepEqual<T>(before: T | undefined, now: T, listOf: (value: T) => readonly unknown[]): T {
  return before !== undefined && sameList(listOf(before), listOf(now)) ? before : now
}

export function createWorkspaceSelectors(state: AppState): WorkspaceSelectors {
  const activeTab = computed(() => findWorkspaceTab(state, state.activeTabId) ?? state.tabs[0] ?? null)
  const activePaneId = computed(() => activeTab.value && getPreferredPaneId(state, activeTab.value))
  const resolvers = createProjectResolvers(state)
  const { getScriptById } = resolvers
  const visiblePaneIds = computed<ReadonlySet<string>>(before => {
    const { fullscreenPane: full, glances, paneOverlays, inboxPreview } = state
    const over = allTabs({ tabs: [], glances, paneOverlays: [], inboxPreview })
    const below = full && full.tabId === activeTab.value?.id ? [full.paneId] : null
    const panes = [...(below ? [] : [activeTab.value]), ...over].flatMap(tab =>
      listVisibleLayoutPanes(tab?.root ?? null),
    )
    const shown = new Set([...(below ?? []), ...panes.map(({ id }) => id)])
    // A pane above another one is only visible while that one is.
    for (const { hostPaneId, tab } of paneOverlays)
      if (shown.has(hostPaneId)) for (const { id } of listVisibleLayoutPanes(tab.root)) shown.add(id)
    return keepEqual(before, shown, ids => [...ids])
  })
  const visibleAiThreadIds = computed<ReadonlySet<string>>(before => {
    const root = activeTab.value?.root ?? null
    const full = state.fullscreenPane?.tabId === activeTab.value?.id ? state.fullscreenPane : null
    const shown = full
      ? listLayoutPanes(root).filter(({ id }) => id === full.paneId)
      : listVisibleLayoutPanes(root)
    const threads = shown.flatMap(({ binding }) => (binding?.kind === 'ai' && binding.threadId) || [])
    return keepEqual(before, new Set(threads), ids => [...ids])
  })
  const panesOf = computedEach(({ root }: WorkspaceTab) => listLayoutPanes(root))
  const panes = computed(
    () => new Map(allTabs(state).flatMap(tab => panesOf(tab).map(pane => [pane.id, pane] as const))),
  )
  const openPanesByKey = computed<ReadonlyMap<string, readonly PaneAddress[]>>(before => {
    const byKey = new Map<string, PaneAddress[]>()
    for (const { id: tabId, root } of state.tabs)
      for (const { id: paneId, binding } of listLayoutPanes(root)) {
        const own = getBindingRuntimeKey(binding, paneId)
        const threads = binding?.kind === 'ai' ? paneThreadTabs(binding).map(id => `ai:${id}`) : []
        for (const key of new Set([...(own ? [own] : []), ...threads]))
          byKey.set(key, [...(byKey.get(key) ?? []), { tabId, paneId }])
      }
    return keepEqual<ReadonlyMap<string, readonly PaneAddress[]>>(before, byKey, map =>
      [...map].flatMap(([key, panes]) => [key, ...panes.flatMap(({ tabId, paneId }) => [tabId, paneId])]),
    )
  })
  /** Terminals without a pane in which a command runs, or ran until the backend stopped. */
  const closedShellKeys = computed<readonly string[]>(before => {
    const cutOff = Object.values(state.paneStatuses).flatMap(({ detail, key }) =>
      detail === LOST_WORK ? key : [],
    )
    const now = [...listKeysWithStatus('running'), ...cutOff].filter(
      key => key.startsWith('shell:') && !openPanesByKey.value.has(key),
    )
    return keepEqual(before, now, keys => keys)
  })
  const shellKeysByPlace = computed(() => {
    const byPlace = new Map<string, string[]>()
    for (const key of [...openPanesByKey.value.keys(), ...closedShellKeys.value]) {
      const place = shellLocationOf(key)
      const keys = byPlace.get(place)
      if (keys) keys.push(key)
      else byPlace.set(place, [key])
    }
    return byPlace
  })
  /** The status of everything that runs, by key. Computed once, because whole lists of scripts read it. */
  const statuses = computed(() => {
    const keys = new Set([...Object.keys(state.paneStatuses), ...Object.keys(state.scriptRuntime)])
    return new Map(
      [...keys].flatMap(key => {
        const status = paneDisplayStatus(state, key)
        return scriptIdAliases(key).map(alias => [alias, status] as const)
      }),
    )
  })
  const listKeysWithStatus = (wanted: string) =>
    [...statuses.value].flatMap(([key, status]) => (status === wanted ? key : []))
  const getScriptDisplayStatus = (key: string) =>
    statuses.value.get(key) ?? (isGitPaneBusy(state, key) ? 'running' : 'idle')
  /** Returns the status of a script, terminal or thread. Null for archived threads. */
  function openStatus(key: string): string | null {
    if (!key.startsWith('ai:')) return getScriptDisplayStatus(key)
    const thread = state.aiThreadSummaries[key.slice('ai:'.length)]
    if (thread?.archived) return null
    return thread ? aiSessionDisplayStatus(thread) : 'idle'
  }
  const tabStatuses = computed<ReadonlyMap<string, string>>(before => {
    const byTab = new Map<string, Set<string>>()
    for (const [key, panes] of openPanesByKey.value) {
      const status = openStatus(key)
      if (status === null) continue
      for (const { tabId } of panes) byTab.set(tabId, (byTab.get(tabId) ?? new Set()).add(status))
    }
    const statuses = new Map([...byTab].map(([tabId, found]) => [tabId, aggregateScriptStatus([...found])]))
    return keepEqual(before, statuses, map => [...map].flat())
  })

  /**
   * Returns a key under which the pane's name is stored. Panes for committing in different worktrees of a project need different
   * names.
   */
  const nameKeyOf = ({ binding, id }: Pick<LayoutLeaf, 'binding' | 'id'>) =>
    binding?.kind === 'gitCommit' ? `gitCommit:${binding.cwd}` : getBindingRuntimeKey(binding, id)
  /** Returns the pane's name, and details that distinguish it from panes of the same name. */
  const ownNameOf = computedEach((pane: Pick<LayoutLeaf, 'binding' | 'id' | 'titleOverride'>) => {
    const key = nameKeyOf(pane)
    // Tasks and threads need no details: tasks have a number, and threads keep the title that lists show.
    const isListed = pane.binding?.kind === 'task' || pane.binding?.kind === 'ai'
    if (!key || pane.titleOverride?.trim() || isListed) return []
    // The branch that is checked out may lack a script that still runs. The script then keeps its former name.
    if (pane.binding?.kind === 'script' && !getScriptById(pane.binding.scriptId)) return []
    const name = paneBindingTitle(state, pane.binding, getScriptById)
    const details = listBindingDetails(state, pane.binding, getScriptById)
    const kind = isTerminalBinding(pane.binding) ? 'terminal' : pane.binding?.kind
    return { key, name, kind, details }
  })
  /**
   * Names that the computer has given to its terminals. A phone uses them, too, so that "shop 2" is the same terminal on both.
   */
  const shellsOfComputer = computed(() =>
    state.activity.items.flatMap(({ binding, key, ownName }) =>
      isRemoteControlClient() && binding?.kind === 'shell' && ownName ? { binding, key, ownName } : [],
    ),
  )
  /** Terminals without a pane on this page, such as those started on a phone. No other terminal may get the same name. */
  const shellsElsewhere = computed(() =>
    (isRemoteControlClient() ? shellsOfComputer.value : state.activity.items).flatMap(({ binding, key }) =>
      binding?.kind !== 'shell' || openPanesByKey.value.has(key)
        ? []
        : { binding, id: '', titleOverride: null },
    ),
  )
  const named = computed(() => [...panes.value.values(), ...shellsElsewhere.value].flatMap(ownNameOf))
  /**
   * All panes and terminals that had a name so far, in order of appearance. Their keys sort by time of creation, so the order
   * stays the same after a restart.
   */
  const known = computed<ReadonlyMap<string, NamedThing>>(before => {
    const things = named.value.toSorted((a, b) => (a.key < b.key ? -1 : 1))
    return new Map([...(before ?? []), ...things.map(thing => [thing.key, thing] as const)])
  })
  /**
   * Names with a number where needed, such as "shop 2". A terminal keeps its number when others are closed, and while it runs
   * without a pane.
   */
  const distinct = computed<ReadonlyMap<string, string>>(before => {
    const open = new Set(named.value.map(({ key }) => key))
    const listed = new Set(state.activity.items.map(({ key }) => key))
    const closed = new Set(closedShellKeys.value)
    const isThere = ({ key }: NamedThing) =>
      open.has(key) || listed.has(key) || closed.has(key) || getScriptDisplayStatus(key) === 'running'
    const given = new Map(shellsOfComputer.value.map(({ key, ownName }) => [key, ownName]))
    const learnt = new Map([...Object.entries(state.terminalNames), ...(before ?? []), ...given])
    const things = [...known.value.values()].filter(isThere)
    const isGiven = ({ key }: NamedThing) => given.has(key)
    const ordered = [...things.filter(isGiven), ...things.filter(thing => !isGiven(thing))]
    const names = distinctNames(ordered, learnt)
    return keepEqual(before, names, map => [...map].flat())
  })
  watch(distinct, names => {
    state.terminalNames = Object.fromEntries([...names].filter(([key]) => /^(?:shell|gitCommit):/.test(key)))
  })
  function getPaneTitle(paneId: string): string {
    const pane = panes.value.get(paneId)
    const key = pane && !pane.titleOverride?.trim() && nameKeyOf(pane)
    return (key && distinct.value.get(key)) || paneTitle(state, pane, getScriptById)
  }
  const getOpenPanesForScript = (key: string) =>
    scriptIdAliases(key)
      .map(alias => openPanesByKey.value.get(alias))
      .find(panes => panes) ?? []

  const getScriptRuntime = (key: string) =>
    state.scriptRuntime[findScriptKey(state.scriptRuntime, key)] ?? null
  const isAtWork = (key: string) => openStatus(key) === 'running'
  const listShellKeys = (locationKey: string) => shellKeysByPlace.value.get(locationKey) ?? []
  const getShellStatus = (locationKey: string) =>
    aggregateScriptStatus(listShellKeys(locationKey).map(getScriptDisplayStatus))
  function getDashboardStatus(dashboardId: string): string {
    const saved = state.data.dashboards.find(({ id }) => id === dashboardId)
    const keys = listLayoutPanes(saved?.root ?? null).map(({ id, binding }) =>
      getBindingRuntimeKey(binding, id),
    )
    return aggregateScriptStatus(keys.map(key => (key ? getScriptDisplayStatus(key) : 'idle')))
  }
  const leavesThatAre = (wanted: string) =>
    computed<readonly string[]>(before => {
      const ids = [
        ...state.explorer.savedShellIds.filter(id => getShellStatus(id) === wanted),
        ...listKeysWithStatus(wanted).filter(getScriptById),
        ...state.data.dashboards.flatMap(({ id }) => (getDashboardStatus(id) === wanted ? id : [])),
      ]
      return keepEqual(before, ids, list => list)
    })
  const tabs = computed(() => new Map(state.tabs.map(tab => [tab.id, tab])))
  const labelOf = computedEach((tab: WorkspaceTab) =>
    workspaceTabTitle(state, tab, pane => getPaneTitle(pane.id)),
  )
  const getPane = (paneId: string) => panes.value.get(paneId) ?? null
  const getPaneBinding = (paneId: string) => getPane(paneId)?.binding ?? null
  const getPaneScriptId = (paneId: string) => getBindingScriptId(getPaneBinding(paneId))

  return {
    ...resolvers,
    activeTab,
    activePaneId,
    activeScriptId: computed(() => getPaneScriptId(activePaneId.value ?? '')),
    visiblePaneIds,
    visibleAiThreadIds,
    dashboards: computed(() => state.data.dashboards),
    failedScriptLeafIds: leavesThatAre('failed'),
    runningScriptLeafIds: leavesThatAre('running'),
    getPane,
    getPaneBinding,
    getPaneScriptId,
    getPaneTitle,
    getNameOfRuntime: key => distinct.value.get(key) ?? null,
    getOpenPanesForScript,
    getFirstOpenScriptPane: key => getOpenPanesForScript(key)[0] ?? null,
    getScriptDisplayStatus,
    isAtWork,
    isInUse(key) {
      const runtime = getScriptRuntime(key)
      return isAtWork(key) || (runtime?.sessionKind === 'shell' && runtime.lastExitSuccess !== null)
    },
    listKeysWithStatus,
    getScriptRuntime,
    listShellKeys,
    getShellStatus,
    getDashboardStatus,
    getTabLabel(tabId) {
      const tab = tabs.value.get(tabId)
      return tab ? labelOf(tab) : null
    },
    getTabDisplayStatus: tabId => tabStatuses.value.get(tabId) ?? null,
  }
}
