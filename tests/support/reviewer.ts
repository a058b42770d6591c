import { usualAgentCalling, usualAgentRun, usualAgentTools } from '@shared/agents/agent-defaults.ts'
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'

/** Custom agent with the default rules for tools, not saved yet. */
export const reviewer: AgentDefinition = {
  id: '',
  scope: { kind: 'global' },
  name: 'Reviewer',
  handle: 'reviewer',
  description: '',
  avatar: { icon: 'eye', color: 'blue' },
  promptMode: 'append',
  instructions: 'Be short.',
  skills: [],
  runtimeSkills: true,
  tools: usualAgentTools(),
  calling: usualAgentCalling(),
  run: usualAgentRun(),
  enabled: true,
  source: 'orvo',
  extraFrontmatter: {},
}
