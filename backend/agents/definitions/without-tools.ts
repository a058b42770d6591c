import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { permissionLevel } from '@shared/agents/tool-rules.ts'
import type { AgentRules, TakenTool } from './tool-rules.ts'

/** What Claude Code calls its tools. */
const NAMES: Record<TakenTool, string[]> = {
  read: ['Read', 'Glob', 'Grep'],
  edit: ['Edit', 'MultiEdit', 'Write', 'NotebookEdit'],
  execute: ['Bash', 'BashOutput', 'KillShell'],
  web: ['WebFetch', 'WebSearch'],
  skills: ['Skill'],
}

/**
 * Takes tools from an agent before it begins, and the way around being asked, where its adapter has words for that. Others
 * find nothing in it.
 */
export function withoutTools(off: readonly TakenTool[]): { _meta: Record<string, unknown> } {
  const disallowedTools = off.flatMap(tool => NAMES[tool])
  return { _meta: { claudeCode: { options: { disallowedTools, allowDangerouslySkipPermissions: false } } } }
}

const WORDS: Record<AgentToolRule, string> = { allow: 'allow', ask: 'ask', off: 'deny' }
/** OpenCode asks only where it was told to, and this is how. It means nothing to others. */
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
    // What each of our own tools needs is decided when it is asked for.
    ...Object.fromEntries(
      servers.map(({ name }) => [`${name}_*`, isOwnServer(name) ? 'ask' : WORDS[permissionLevel(mcp, name)]]),
    ),
  }
  return { OPENCODE_PERMISSION: JSON.stringify(rules) }
}
const isOwnServer = (name: string) => name.startsWith('velmora-thread-')
