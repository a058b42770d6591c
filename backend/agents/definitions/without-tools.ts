import type { TakenTool } from './tool-rules.ts'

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
