import {
  agentDisplayName,
  baseAgentId,
  type BUILTIN_AGENTS,
  findBuiltinAgent,
  type NamedAgent,
} from '@shared/agent-ids.ts'
import type { AiMode } from '@shared/ai-modes.ts'

/** An agent from the backend's list, reduced to what the page needs. */
export interface ListedAgent extends NamedAgent {
  availability?: { state: string; reason?: string | null; detail?: string | null }
}
export interface ModelChoice {
  provider?: string | null
  model?: string | null
  modelName?: string | null
}

export function isOmpAgentId(value: unknown): boolean {
  return typeof value === 'string' && baseAgentId(value) === 'omp'
}
/** Returns "agent" for Oh My Pi, which has no other modes. */
export function modeForAgent(agentId: string, mode: AiMode): AiMode {
  return isOmpAgentId(agentId) ? 'agent' : mode
}

/** Finds an agent by id. For a profile that isn't listed itself, returns the agent on which it is based. */
export function findAgent<R extends ListedAgent, A extends ListedAgent>(
  id: string,
  registry: readonly R[],
  available: readonly A[],
): R | A | (typeof BUILTIN_AGENTS)[number] | null {
  const base = baseAgentId(id)
  return (
    registry.find(agent => agent.id === id) ??
    available.find(agent => agent.id === id) ??
    available.find(agent => agent.id === base) ??
    findBuiltinAgent(base)
  )
}
export function isAgentAvailable({ availability }: ListedAgent): boolean {
  return availability?.state !== 'unavailable'
}
export function agentUnavailableReason(agent: ListedAgent): string | null {
  return isAgentAvailable(agent) ? null : (agent.availability?.reason ?? null)
}

export function formatAgentModelLabel(
  choice: ModelChoice | null | undefined,
  agents: readonly ListedAgent[],
): string {
  const { provider, model, modelName } = choice ?? {}
  return [provider && agentDisplayName(provider, agents), modelName || model].filter(Boolean).join(' / ')
}
/** Like `formatAgentModelLabel`, but with ids, which tell models with the same name apart. */
export function formatAgentModelDetail(
  { provider, model, modelName }: ModelChoice,
  agents: readonly ListedAgent[],
): string {
  const agent = provider ? `${agentDisplayName(provider, agents)} (${provider})` : 'Provider unresolved'
  if (!model) return `${agent} / ${modelName || 'Model unresolved'}`
  return `${agent} / ${modelName && modelName !== model ? `${modelName} (${model})` : model}`
}
