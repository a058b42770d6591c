import {
  agentDisplayName,
  baseAgentId,
  type BUILTIN_AGENTS,
  findBuiltinAgent,
  type NamedAgent,
} from '@shared/agent-ids.ts'
import type { AiMode } from '@shared/ai-modes.ts'

/** An agent as the backend lists it, as far as the page names and offers it. */
export interface ListedAgent extends NamedAgent {
  availability?: { state: string; reason?: string | null; detail?: string | null }
}
/** What an agent is asked to run with, as it is shown to people. */
export interface ModelChoice {
  provider?: string | null
  model?: string | null
  modelName?: string | null
}

export function isOmpAgentId(value: unknown): boolean {
  return typeof value === 'string' && baseAgentId(value) === 'omp'
}
/** Oh My Pi has no modes to switch between. */
export function modeForAgent(agentId: string, mode: AiMode): AiMode {
  return isOmpAgentId(agentId) ? 'agent' : mode
}

/** Another sign-in of an agent that isn't listed by itself leads to the agent. */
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
/** The same with every id, for where two choices of one name must be told apart. */
export function formatAgentModelDetail(
  { provider, model, modelName }: ModelChoice,
  agents: readonly ListedAgent[],
): string {
  const agent = provider ? `${agentDisplayName(provider, agents)} (${provider})` : 'Provider unresolved'
  if (!model) return `${agent} / ${modelName || 'Model unresolved'}`
  return `${agent} / ${modelName && modelName !== model ? `${modelName} (${model})` : model}`
}
