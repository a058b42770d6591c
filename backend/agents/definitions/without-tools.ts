import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import { OWN_SERVER } from '../own-server.ts'
import type { AgentRules, TakenTool } from './tool-rules.ts'

/** The names that Claude Code has for its tools. */
const NAMES: Record<TakenTool, string[]> = {
  read: ['Read', 'Glob', 'Grep'],
  edit: ['Edit', 'MultiEdit', 'Write', 'NotebookEdit'],
  execute: ['Bash', 'BashOutput', 'KillShell'],
  web: ['WebFetch', 'WebSearch'],
  skills: ['Skill'],
}

/** Returns options for a session that turn off tools, and the mode in which the agent never asks. Only Claude Code reads them. */
export function withoutTools(off: readonly TakenTool[]): { _meta: Record<string, unknown> } {
  const disallowedTools = off.flatMap(tool => NAMES[tool])
  return { _meta: { claudeCode: { options: { disallowedTools, allowDangerouslySkipPermissions: false } } } }
}

const WORDS: Record<AgentToolRule, string> = { allow: 'allow', ask: 'ask', off: 'deny' }
/**
 * Returns an environment variable with the rules. OpenCode asks for permission only if this variable says so. Other agents ignore
 * it.
 */
export function rulesAsEnvironment(
  { edit, execute, mcp, read, web, withoutSkills }: AgentRules,
  servers: readonly { name: string }[],
): Record<string, string> {
  const rules = {
    read: WORDS[read],
    edit: WORDS[edit],
    bash: WORDS[execute],
    webfetch: WORDS[web],
    websearch: WORDS[web],
    ...(withoutSkills && { skill: 'deny' }),
    // For Orvo's own tools, the agent always has to ask. Orvo then checks the rule for each call.
    ...Object.fromEntries(
      servers.map(({ name }) => [
        `${name}_*`,
        name.startsWith(OWN_SERVER) ? 'ask' : WORDS[permissionLevel(mcp, name)],
      ]),
    ),
  }
  return { OPENCODE_PERMISSION: JSON.stringify(rules) }
}
