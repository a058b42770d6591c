import type { RuntimeTool } from './tool-rules.ts'

/** What Claude Code calls its tools. */
const NAMES: Record<RuntimeTool, string[]> = {
  read: ['Read', 'Glob', 'Grep'],
  edit: ['Edit', 'MultiEdit', 'Write', 'NotebookEdit'],
  execute: ['Bash', 'BashOutput', 'KillShell'],
  web: ['WebFetch', 'WebSearch'],
}

/** Takes tools from an agent before it begins, where its adapter has a word for that. Others find nothing in it. */
export function withoutTools(off: readonly RuntimeTool[]): { _meta?: Record<string, unknown> } {
  if (!off.length) return {}
  return { _meta: { claudeCode: { options: { disallowedTools: off.flatMap(tool => NAMES[tool]) } } } }
}
