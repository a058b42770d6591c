import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { effectiveTools, permissionLevel } from '@shared/agents/tool-rules.ts'
import type { PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import { agentAppPermissionGroups, agentToolPermissionRows } from './tool-policy.ts'

/** The custom agents of a project. A project's agent replaces a global one with the same handle. */
export function visibleAgentDefinitions(
  definitions: readonly AgentDefinition[],
  projectId: string | null,
): AgentDefinition[] {
  const usable = definitions.filter(({ scope }) => scope.kind === 'global' || scope.projectId === projectId)
  const own = new Set(usable.flatMap(({ handle, scope }) => (scope.kind === 'project' ? [handle] : [])))
  return usable.filter(
    ({ enabled, handle, scope, source }) =>
      source !== 'builtin' && enabled && (scope.kind === 'project' || !own.has(handle)),
  )
}

/** The agents offered for a mention. Handles that begin with the query come first. */
export function findMentionableAgents(
  definitions: readonly AgentDefinition[],
  projectId: string | null,
  query: string,
): AgentDefinition[] {
  const wanted = query.toLowerCase()
  const startsWith = ({ handle }: AgentDefinition) => Number(handle.toLowerCase().startsWith(wanted))
  return visibleAgentDefinitions(definitions, projectId)
    .filter(
      ({ calling, description, handle, name }) =>
        calling.mention && [handle, name, description].some(text => text.toLowerCase().includes(wanted)),
    )
    .toSorted((a, b) => startsWith(b) - startsWith(a) || a.handle.localeCompare(b.handle))
}

const mentions = (segments: readonly PromptDisplaySegment[], id: string) =>
  segments.some(
    segment =>
      segment.kind === 'mention' &&
      typeof segment.target === 'object' &&
      'agentId' in segment.target &&
      segment.target.agentId === id,
  )
/** Finds the mentioned agent that answers in a thread of its own: the chosen one, or else one whose settings say so. */
export function findMentionedThreadAgent(
  definitions: readonly AgentDefinition[],
  segments: readonly PromptDisplaySegment[],
  agentId?: string,
): AgentDefinition | undefined {
  return definitions.find(
    ({ calling, enabled, id }) =>
      enabled &&
      calling.mention &&
      (agentId ? id === agentId : calling.onMention === 'thread') &&
      mentions(segments, id),
  )
}

/** Lists what an agent may do without asking, and what it may not do at all. */
export function agentCapabilities(agent: Pick<AgentDefinition, 'foreign' | 'run' | 'tools'>): {
  can: string[]
  cannot: string[]
} {
  const tools = effectiveTools(agent)
  const others = (rules: AgentDefinition['tools']['mcp'], one: string, rest: string) =>
    Object.entries(rules).map(([key, level]) => ({
      label: key === '*' ? `Other ${rest}` : `${one} ${key}`,
      level,
    }))
  const all = [
    ...agentToolPermissionRows.map(({ key, label }) => ({ label, level: tools[key] })),
    ...agentAppPermissionGroups.map(({ key, label }) => ({ label, level: permissionLevel(tools.app, key) })),
    ...others(tools.mcp, 'MCP', 'MCP servers'),
    ...others(tools.agents, 'Agent', 'agents'),
  ]
  const labelsOf = (wanted: string) => all.filter(({ level }) => level === wanted).map(({ label }) => label)
  return { can: labelsOf('allow'), cannot: labelsOf('off') }
}
