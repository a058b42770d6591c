import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { effectiveTools } from '@shared/agents/tool-rules.ts'
import type { AgentSummary } from '@shared/ai/turn-origins.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { ASKS_FIRST } from '@shared/ai-modes.ts'
import { fileNameOf } from '@shared/paths.ts'
import type { AgentDefinitions } from '../../agents/definitions/agent-definitions.ts'
import { findBranch } from '../../git/branch-of-folder.ts'
import { mustAskFirst, toolsThatAreOff } from '../../agents/definitions/tool-rules.ts'
import { describeSkills } from '../prompts/general-brief.ts'

interface Place {
  root: string
  /** The folder that the agent works in, if that is a worktree of `root`. */
  cwd?: string
  callerTitle?: string
}
/** Replaces variables such as {{project.name}} in an agent's instructions. */
function fillIn(instructions: string, { callerTitle = '', cwd, root }: Place): string {
  const values: Record<string, () => string> = {
    'project.name': () => fileNameOf(root),
    'project.path': () => root,
    branch: () => findBranch(cwd ?? root) || findBranch(root),
    date: () => new Date().toISOString().slice(0, 10),
    'caller.title': () => callerTitle,
  }
  return instructions.replace(/\{\{([\w.]+)\}\}/g, (whole, name: string) =>
    Object.hasOwn(values, name) ? values[name]!() : whole,
  )
}

const DEEDS = { read: 'read files', edit: 'change files', execute: 'run commands', web: 'use the web' }
function describeJob(agent: AgentDefinition, definitions: AgentDefinitions, place: Place): string {
  const { promptMode, scope, skills } = agent
  const instructions = fillIn(agent.instructions, place).trim()
  const known = definitions.skills.findNamed(skills, scope)
  const off = toolsThatAreOff(effectiveTools(agent)).map(tool => DEEDS[tool])
  return [
    instructions && promptMode === 'replace'
      ? `These instructions take the place of any that you were given before:\n\n${instructions}`
      : instructions,
    off.length && `You may not ${off.join(', nor ')}. Don't try: it ends your work.`,
    describeSkills(known),
  ]
    .filter(Boolean)
    .join('\n\n')
}

/**
 * Returns the program in which a custom agent runs, followed by the account that it uses. If the agent names no program, returns
 * the usual one.
 */
export const programOf = ({ account, runtime }: AgentDefinition, usual: string): string =>
  runtime ? runtime + (account ? `#${account}` : '') : usual

/** Returns the session settings for a custom agent. If it names no program or model, those in `usual` are used. */
export function specOfDefinition(
  definitions: AgentDefinitions,
  agent: AgentDefinition,
  usual: { agentId: string; model: string | null },
  place: Place,
): Pick<AiSessionSpec, 'agentId' | 'model' | 'effort' | 'speed' | 'permissionMode' | 'systemPrompt'> {
  const { effort, model, runtime, speed } = agent
  const tools = effectiveTools(agent)
  return {
    agentId: programOf(agent, usual.agentId),
    model: model ?? (runtime ? null : usual.model),
    effort: effort ?? null,
    speed: speed ?? null,
    permissionMode: mustAskFirst(tools) ? ASKS_FIRST : null,
    systemPrompt: describeJob(agent, definitions, place) || null,
  }
}
export const summaryOfDefinition = ({ avatar, handle, id, name }: AgentDefinition): AgentSummary => ({
  id,
  name,
  handle,
  avatar,
})
