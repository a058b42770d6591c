/*
 * Merges the agents of the settings, the built-in list and the registry into uniform rows with a
 * status, and offers the registry entries that aren't in use yet. Where an agent comes from
 * decides its row's name, icon and command, while the status and detail come from the list of
 * available agents. Enabling or disabling an agent yields a partial settings object that the
 * caller has to apply, since nothing here writes to its arguments.
 */
import { baseAgentId, BUILTIN_AGENTS, isBuiltinAgentId } from '@shared/agent-ids.ts'
import type { AgentInfo, AgentRegistryStatus } from '@shared/contract/agents.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isAgentAvailable } from './agents.ts'

export interface RuntimeRow {
  id: string
  name: string
  icon: string | null
  iconSvg: string | null
  source: 'registry' | 'builtin' | 'custom'
  command: string
  status: 'Installed' | 'Not fetched yet' | 'Found' | 'Not found'
  /** A newer version that the person may choose. */
  newVersion?: string
  detail?: string
  env: Record<string, string>
}

export function buildRuntimeRows(
  settings: Pick<AppSettings, 'customAgents' | 'enabledRegistryAgents' | 'ompExecutablePath'>,
  registry: readonly AgentInfo[],
  available: readonly AgentInfo[],
): RuntimeRow[] {
  const { customAgents, enabledRegistryAgents, ompExecutablePath } = settings
  const detailOf = (id: string) => available.find(agent => agent.id === id)?.availability?.detail
  const isFound = (id: string) => available.some(agent => agent.id === id && isAgentAvailable(agent))
  // Only an explicit `false` counts as not fetched. An agent that is missing from `available`
  // passes too, so the status of a registry row has to test `isFound` first.
  const isFetched = (id: string) => !available.some(agent => agent.id === id && agent.isFetched === false)
  const found = (id: string) => (isFound(id) ? 'Found' : 'Not found')

  // A custom agent with the same id hides the registry's row. Name and icon fall back step by
  // step, so an enabled agent keeps its row even while the registry is empty.
  const enabled = enabledRegistryAgents
    .filter(({ id }) => !customAgents.some(agent => agent.id === id))
    .map(({ id, env }): RuntimeRow => {
      const known = registry.find(agent => agent.id === id)
      return {
        id,
        name: known?.name ?? available.find(agent => agent.id === id)?.name ?? id,
        icon: known?.icon ?? null,
        iconSvg: known?.iconSvg ?? null,
        source: 'registry',
        command: known?.version ? `${id} ${known.version}` : id,
        status: !isFound(id) ? 'Not found' : isFetched(id) ? 'Installed' : 'Not fetched yet',
        newVersion: known?.newVersion,
        detail: detailOf(id),
        env,
      }
    })
  // `||` lets an empty path fall back to `omp` as well, which `??` would not.
  const builtin = BUILTIN_AGENTS.map((agent): RuntimeRow => ({
    ...agent,
    source: 'builtin',
    command: ompExecutablePath || 'omp',
    status: found(agent.id),
    detail: detailOf(agent.id),
    env: {},
  }))
  // The spread brings `env` along with the id and name. The joined command is for reading:
  // arguments that contain spaces aren't quoted.
  const custom = customAgents.map((agent): RuntimeRow => ({
    ...agent,
    iconSvg: null,
    source: 'custom',
    command: [agent.command, ...agent.args].join(' '),
    status: found(agent.id),
    detail: detailOf(agent.id),
  }))
  return [...enabled, ...builtin, ...custom]
}

export function listRegistryOffers(
  settings: Pick<AppSettings, 'customAgents' | 'enabledRegistryAgents'>,
  registry: readonly AgentInfo[],
  search: string,
  exclude: readonly string[] = [],
): AgentInfo[] {
  const taken = new Set([
    ...exclude,
    ...[...settings.customAgents, ...settings.enabledRegistryAgents].map(({ id }) => id),
  ])
  // An empty search matches every entry, because each string includes ''. A missing description
  // defaults to '', so that a search for "undefined" finds nothing by accident.
  const wanted = search.trim().toLowerCase()
  return registry.filter(
    ({ description = '', id, name }) =>
      !taken.has(id) &&
      !isBuiltinAgentId(id) &&
      `${name} ${id} ${description}`.toLowerCase().includes(wanted),
  )
}

type DefaultAndEnabledAgents = Pick<
  AppSettings,
  'customAgents' | 'defaultAiModel' | 'defaultAiProvider' | 'enabledRegistryAgents'
>
/**
 * Settings in which an agent of the registry is enabled, or disabled if `env` is null. If that leaves the default agent disabled, the
 * first enabled one takes its place, because new threads begin with the default agent.
 */
export function enableAgent(
  { customAgents, defaultAiProvider, enabledRegistryAgents }: DefaultAndEnabledAgents,
  registry: readonly Pick<AgentInfo, 'id'>[],
  id: string,
  env: Record<string, string> | null,
): Partial<DefaultAndEnabledAgents> {
  // The old entry is taken out first, so enabling an agent again replaces its `env` instead of
  // listing it twice. It also moves to the end: with a and b enabled, enabling a gives b, a.
  const others = enabledRegistryAgents.filter(agent => agent.id !== id)
  const enabled = env ? [...others, { id, env }] : others
  const usual = baseAgentId(defaultAiProvider)
  const has = (agents: readonly { id: string }[]) => agents.some(agent => agent.id === usual)
  // A default that is neither the changed agent nor in the registry is left alone, even though it
  // is in neither list of the settings.
  const isGone = (usual === id || has(registry)) && !has(enabled) && !has(customAgents)
  const [first] = enabled
  // If no agent is left enabled, `first` is undefined, the spread adds nothing and the default
  // stays. Otherwise the model is cleared along with the agent it was chosen for.
  return {
    enabledRegistryAgents: enabled,
    ...(isGone && first && { defaultAiProvider: first.id, defaultAiModel: null }),
  }
}

/** The id itself if it is free, else the first free one of "id-1", "id-2" and so on. */
export function takeFreeId(id: string, taken: readonly { id: string }[]): string {
  const isFree = (candidate: string) => !taken.some(one => one.id === candidate)
  let free = id
  // The suffix goes on the original id, not on the last candidate: with `a` and `a-1` taken, the
  // result is `a-2`, not `a-1-2`.
  for (let n = 1; !isFree(free); n++) free = `${id}-${n}`
  return free
}

export function agentRegistryNotice({ state }: AgentRegistryStatus): string | null {
  if (state === 'stale') return 'Showing a cached agent catalog — the registry could not be reached.'
  if (state === 'unavailable')
    return 'The agent registry could not be reached and no cached copy is available.'
  return null
}
