import { agentDisplayName, baseAgentId, BUILTIN_AGENTS, type NamedAgent } from '@shared/agent-ids.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { isAgentAvailable, type ListedAgent } from './agents.ts'

/** An agent that can be chosen for a job. */
export interface AgentOption {
  label: string
  value: string
  /** It can't run now, or isn't there any more. */
  unavailable?: true
}
type AgentSettings = Pick<AppSettings, 'customAgents' | 'agentProfiles' | 'enabledRegistryAgents'>

/** Every agent that the settings know, each followed by its other sign-ins; then what was chosen and is gone. */
export function listAgentOptions(
  settings: AgentSettings,
  registry: readonly NamedAgent[],
  available: readonly ListedAgent[],
  chosen: readonly string[],
): AgentOption[] {
  const enabled = new Set(settings.enabledRegistryAgents.map(({ id }) => id))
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
    const last = list.findLastIndex(({ value }) => baseAgentId(value) === base)
    if (options.has(id) || !options.has(base) || last < 0) continue
    const option = { label: name, value: id }
    options.set(id, option)
    list.splice(last + 1, 0, option)
  }
  const missing = [...new Set(chosen)].filter(id => id && !id.startsWith('agent:') && !options.has(id))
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
