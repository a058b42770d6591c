import type { AgentDefinition, AgentToolPolicy } from './agent-definition.ts'

export const usualAgentTools = (): AgentToolPolicy => ({
  read: 'allow',
  edit: 'ask',
  execute: 'ask',
  web: 'ask',
  executeAllow: [],
  app: {},
  mcp: {},
  agents: {},
})
export const usualAgentCalling = (): AgentDefinition['calling'] => ({
  mention: true,
  onMention: 'beside',
  callableBy: 'any',
  callers: [],
  askFirst: false,
  whenToCall: '',
})
export const usualAgentRun = (): AgentDefinition['run'] => ({
  worksIn: 'caller',
  report: 'summary',
  maxParallel: 2,
  timeoutMinutes: 15,
})
