/*
 * Creates agent definitions that aren't saved yet: from a template, as a copy of an existing
 * agent, or as the set of default agents. They carry an empty id, and nothing here stores them.
 * Handles are checked against the agents passed in, so the caller must pass the full current list.
 */
import { usualAgentCalling, usualAgentRun } from '@shared/agents/agent-defaults.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { withoutTrust } from '@shared/agents/tool-rules.ts'
import { agentHandleFromName, validateAgentHandle } from '@shared/agents/agent-handle.ts'
import { agentTemplates } from './agent-templates.ts'
import { agentToolPolicyFromPreset } from './tool-policy.ts'

const MAX_HANDLE = 32

/**
 * Copying through JSON shares no nested object with the original, so callers can change the result
 * freely. Keys whose value is undefined disappear.
 */
export const cloneAgent = (agent: AgentDefinition): AgentDefinition =>
  JSON.parse(JSON.stringify(agent)) as AgentDefinition

/** A new, unsaved agent. An unknown template id gives a blank one. */
export function createAgentDraft(templateId = 'blank'): AgentDefinition {
  // The fallback relies on the blank template being first in the list.
  const template = agentTemplates.find(({ id }) => id === templateId) ?? agentTemplates[0]!
  const { color, description, icon, id, instructions, name, preset } = template
  const isBlank = id === 'blank'
  return {
    id: '',
    scope: { kind: 'global' },
    name: isBlank ? '' : name,
    handle: isBlank ? '' : agentHandleFromName(name),
    description: isBlank ? '' : description,
    avatar: { icon, color },
    promptMode: 'append',
    instructions,
    skills: [],
    runtimeSkills: true,
    tools: agentToolPolicyFromPreset(preset),
    calling: usualAgentCalling(),
    run: usualAgentRun(),
    enabled: true,
    source: 'orvo',
    extraFrontmatter: {},
  }
}
/**
 * Replaces the gray of the blank template with blue.
 */
export const createBlankAgent = (): AgentDefinition => ({
  ...createAgentDraft(),
  avatar: { icon: 'bot', color: 'blue' },
})

export function makeAgentCopy(agent: AgentDefinition, agents: readonly AgentDefinition[]): AgentDefinition {
  // The path and version belong to the original's stored form, and the foreign mark only decides
  // about the permissions below.
  const { path: _, version: __, foreign, ...rest } = cloneAgent(agent)
  // An imported agent's permissions aren't copied: the person may never have reviewed them.
  if (foreign) rest.tools = withoutTrust(rest.tools)
  // Changes only the copy, because cloneAgent also copied the frontmatter.
  delete rest.extraFrontmatter.importedFrom
  // Shortens the original handle and not the suffix, so numbered handles stay distinct at the
  // maximum length.
  const handleWith = (suffix: string) => agent.handle.slice(0, MAX_HANDLE - suffix.length) + suffix
  let handle = handleWith('-copy')
  // With 3 agents, n runs from 2 to 5, which with the plain "-copy" makes five candidates for at
  // most three taken handles. The bound also ends the loop when the validation fails for some
  // other reason.
  for (let n = 2; n <= agents.length + 2 && validateAgentHandle(handle, agent.scope, agents); n++)
    handle = handleWith(`-copy-${n}`)
  return { ...rest, id: '', name: `${agent.name} copy`, handle, enabled: true, source: 'orvo' }
}

/** Returns the template agents that can be added, and the handles of those left out because the handle is taken. */
export function buildDefaultAgents(agents: readonly AgentDefinition[]): {
  added: AgentDefinition[]
  kept: string[]
} {
  const drafts = agentTemplates.filter(({ id }) => id !== 'blank').map(({ id }) => createAgentDraft(id))
  // Compares with existing agents only, not with the other drafts, so the templates themselves
  // must give different handles.
  const isFree = ({ handle, scope }: AgentDefinition) => !validateAgentHandle(handle, scope, agents)
  return {
    added: drafts.filter(isFree),
    kept: drafts.filter(draft => !isFree(draft)).map(({ handle }) => handle),
  }
}
