import type { AppSettings } from '@shared/settings/app-settings.ts'

/** An agent that can run on this computer. */
export interface AgentDetection {
  agentId: string
  found: boolean
}
/** Agents that are offered first even if they aren't found, because most people know them. */
const SETUP_PREFERRED_AGENTS = ['claude-acp', 'codex-acp', 'gemini', 'github-copilot-cli']
const DEFAULT = 'claude-acp'

export function foundAgentIds(detections: readonly AgentDetection[]): Set<string> {
  return new Set(detections.filter(({ found }) => found).map(({ agentId }) => agentId))
}
export function orderSetupAgents<A extends { id: string }>(
  agents: readonly A[],
  detections: readonly AgentDetection[],
): { visible: A[]; hidden: A[] } {
  const found = foundAgentIds(detections)
  const others = agents.filter(({ id }) => !SETUP_PREFERRED_AGENTS.includes(id))
  return {
    visible: [
      ...SETUP_PREFERRED_AGENTS.flatMap(wanted => agents.filter(({ id }) => id === wanted)),
      ...others.filter(({ id }) => found.has(id)),
    ],
    hidden: others.filter(({ id }) => !found.has(id)),
  }
}

type AgentChoice = Pick<AppSettings, 'enabledRegistryAgents' | 'defaultAiProvider'>
/**
 * Settings with the detected agents, or with one that can be installed if there are none. Null if no agent can run, or if the
 * person has already changed the defaults.
 */
export function suggestDetectedAgents(
  detections: readonly AgentDetection[],
  { defaultAiProvider, enabledRegistryAgents: enabled }: AgentChoice,
): AgentChoice | null {
  const [only] = enabled
  const isUntouched =
    defaultAiProvider === DEFAULT &&
    enabled.length === 1 &&
    only!.id === DEFAULT &&
    !Object.keys(only!.env).length
  const agents = detections.map(({ agentId }) => ({ id: agentId }))
  const offered = orderSetupAgents(agents, detections).visible.map(({ id }) => id)
  const found = foundAgentIds(detections)
  const ids = found.size ? offered.filter(id => found.has(id)) : offered.slice(0, 1)
  if (!isUntouched || !ids.length) return null
  return { enabledRegistryAgents: ids.map(id => ({ id, env: {} })), defaultAiProvider: ids[0]! }
}
