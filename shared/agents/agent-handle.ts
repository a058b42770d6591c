import { slugify } from '../agent-ids.ts'
import type { AgentDefinition, AgentScope } from './agent-definition.ts'

const MAX_LENGTH = 32

export const agentHandleFromName = (name: string): string => slugify(name).slice(0, MAX_LENGTH)

export const isSameAgentScope = (one: AgentScope, other: AgentScope): boolean =>
  one.kind === 'project' && other.kind === 'project'
    ? one.projectId === other.projectId
    : one.kind === other.kind

/** Why an agent can't use a handle; null when it can. */
export function validateAgentHandle(
  handle: string,
  scope: AgentScope,
  agents: readonly Pick<AgentDefinition, 'id' | 'handle' | 'scope'>[],
  exceptId = '',
): string | null {
  if (handle === 'orvo') return 'Agent handle is reserved'
  if (!/^[a-z0-9-]{1,32}$/.test(handle))
    return 'Agent handle must contain 1 to 32 lowercase letters, digits or dashes'
  const isTaken = agents.some(
    agent => agent.id !== exceptId && agent.handle === handle && isSameAgentScope(agent.scope, scope),
  )
  return isTaken ? `Agent handle '${handle}' already exists in this scope` : null
}
