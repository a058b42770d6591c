import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { visibleAgentDefinitions } from './mentionable-agents.ts'

/** Lists the agents that the given one could call, but for which its tool policy has no rule yet. */
export function callableAgents(
  { handle: own, scope, tools }: AgentDefinition,
  agents: readonly AgentDefinition[],
): AgentDefinition[] {
  const projectId = scope.kind === 'project' ? scope.projectId : null
  return visibleAgentDefinitions(agents, projectId).filter(
    ({ calling: { callableBy, callers }, handle }) =>
      handle !== own &&
      !Object.hasOwn(tools.agents, handle) &&
      (callableBy === 'any' || (callableBy === 'picked' && callers.includes(own))),
  )
}
