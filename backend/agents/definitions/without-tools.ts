import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import type { AgentRules, TakenTool } from './tool-rules.ts'

/** Claude Code's names for its tools. */
const NAMES: Record<TakenTool, string[]> = {
  read: ['Read', 'Glob', 'Grep'],
  edit: ['Edit', 'MultiEdit', 'Write', 'NotebookEdit'],
  execute: ['Bash', 'BashOutput', 'KillShell'],
  web: ['WebFetch', 'WebSearch'],
  skills: ['Skill'],
}

/** Session options that disable tools, and the mode without permission requests. Only Claude Code's adapter reads them. */
export function withoutTools(off: readonly TakenTool[]): { _meta: Record<string, unknown> } {
  const disallowedTools = off.flatMap(tool => NAMES[tool])
  return { _meta: { claudeCode: { options: { disallowedTools, allowDangerouslySkipPermissions: false } } } }
}

const WORDS: Record<AgentToolRule, string> = { allow: 'allow', ask: 'ask', off: 'deny' }
/** OpenCode asks for permission only if this variable says so. Other agents ignore it. */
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
    // Always ask for the app's own tools: their rules are checked with each call.
    ...Object.fromEntries(
      servers.map(({ name }) => [`${name}_*`, isOwnServer(name) ? 'ask' : WORDS[permissionLevel(mcp, name)]]),
    ),
  }
  return { OPENCODE_PERMISSION: JSON.stringify(rules) }
}
const isOwnServer = (name: string) => name.startsWith('velmora-thread-')
