/*
 * Builds the choices for selects of agents. Custom agents and runtimes come from separate
 * functions, and the prefix on custom ids keeps the two kinds apart in one list. Both functions
 * keep a current choice visible after it was disabled or removed, so that a select can still show
 * it.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { agentDisplayName, baseAgentId, BUILTIN_AGENTS, type NamedAgent } from '@shared/agent-ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isAgentAvailable, type ListedAgent } from './agents.ts'

export interface AgentOption {
  label: string
  value: string
  unavailable?: true
}
type AgentSettings = Pick<AppSettings, 'customAgents' | 'agentProfiles' | 'enabledRegistryAgents'>

/** Prefix that keeps custom agents apart from runtimes where both can be chosen. */
const OWN = 'agent:'
export const isOwnAgentId = (id: string | null | undefined): boolean => !!id?.startsWith(OWN)
/** Custom agents as options: the enabled ones, and the chosen one even if it is disabled. */
export function listOwnAgentOptions(
  definitions: readonly Pick<AgentDefinition, 'enabled' | 'id' | 'name' | 'source'>[],
  chosen?: string | null,
): AgentOption[] {
  // For a definition with id "abc" the chosen value is "agent:abc", so the prefix is added before
  // comparing. Built-in definitions are left out even when chosen.
  return definitions
    .filter(({ enabled, id, source }) => source !== 'builtin' && (enabled || OWN + id === chosen))
    .map(({ id, name }) => ({ label: name, value: OWN + id }))
}

/** Lists the runtimes of the settings with their profiles, and after them chosen ones that were removed there. */
export function listAgentOptions(
  settings: AgentSettings,
  registry: readonly NamedAgent[],
  available: readonly ListedAgent[],
  chosen: readonly string[],
): AgentOption[] {
  const enabled = new Set(settings.enabledRegistryAgents.map(({ id }) => id))
  // The first entry with an id wins, so a custom command takes precedence over a built-in or
  // registry agent with the same id. The map also answers later whether an id is already listed.
  const options = new Map<string, AgentOption>()
  for (const { id, name } of [
    ...settings.customAgents,
    ...BUILTIN_AGENTS,
    ...registry.filter(agent => enabled.has(agent.id)),
  ])
    if (!options.has(id)) options.set(id, { label: name || id, value: id })

  const list = [...options.values()]
  for (const { id, name } of settings.agentProfiles) {
    const base = baseAgentId(id)
    // Searching for the last entry of the same base keeps profiles behind their runtime and in the
    // order of the settings: after "codex" and "codex#a", the profile "codex#b" goes third.
    const last = list.findLastIndex(({ value }) => baseAgentId(value) === base)
    // Skips repeated ids and profiles whose runtime isn't listed. If such a profile is chosen, it
    // comes back below as a missing one.
    if (options.has(id) || !options.has(base) || last < 0) continue
    const option = { label: name, value: id }
    options.set(id, option)
    list.splice(last + 1, 0, option)
  }
  // Custom agents are skipped because listOwnAgentOptions handles them. Empty and repeated ids go
  // too.
  const missing = [...new Set(chosen)].filter(id => id && !id.startsWith('agent:') && !options.has(id))
  // An agent that the available list doesn't contain isn't marked, since nothing is known against
  // it.
  const isUnavailable = (id: string) => available.some(agent => agent.id === id && !isAgentAvailable(agent))
  return [
    ...list.map(option => (isUnavailable(option.value) ? { ...option, unavailable: true as const } : option)),
    ...missing.map(id => ({
      label: agentDisplayName(id, [...available, ...registry]),
      value: id,
      unavailable: true as const,
    })),
  ]
}
