import type { AgentDetection } from '@shared/contract/agents.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'

/** Agents that are offered first even if they aren't found, because most people know them. */
const SETUP_PREFERRED_AGENTS = ['claude-acp', 'codex-acp', 'gemini', 'github-copilot-cli']
const DEFAULT = 'claude-acp'

function foundAgentIds(detections: readonly AgentDetection[]): Set<string> {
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
 * Settings with the installed agents, or with the best known one if none is installed. Agents that can't run on this computer
 * are left out. Null if none is left, or if the person has already changed the defaults.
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
  const usable = detections.filter(({ missingNode }) => !missingNode)
  const agents = usable.map(({ agentId }) => ({ id: agentId }))
  const offered = orderSetupAgents(agents, usable).visible.map(({ id }) => id)
  const found = foundAgentIds(usable)
  const ids = found.size ? offered.filter(id => found.has(id)) : offered.slice(0, 1)
  if (!isUntouched || !ids.length) return null
  return { enabledRegistryAgents: ids.map(id => ({ id, env: {} })), defaultAiProvider: ids[0]! }
}
