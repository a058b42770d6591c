import type { PermissionRequest } from './thread.ts'

const SERVER = 'velmora-thread-[\\da-f]{6}'
/** "mcp__server__tool", "MCP: server/tool", "server_tool" and "server.tool". */
const NAMED = new RegExp(
  `^["'\`\\s]*(mcp__|MCP: )?${SERVER}(__?|[.:]|(?<=^["'\`\\s]*MCP: \\S+)/)(\\w+)(?![\\w/.])`,
)
const NAMED_BEFORE = new RegExp(`^(\\w+) \\(${SERVER} MCP Server\\)$`)
/** Their titles are addresses and paths, which may hold any name. */
const OTHERS = new Set(['edit', 'delete', 'move', 'fetch'])

/**
 * Which of our tools an agent wants to use: each agent writes their names in its own way. The title also holds what the agent
 * itself writes, so a name counts only at its beginning, and of a command only when there is nothing else.
 */
export function findOwnTool({
  toolKind,
  toolTitle,
}: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>): string | undefined {
  if (OTHERS.has(toolKind)) return undefined
  const isCommand = toolKind === 'execute'
  const before = NAMED_BEFORE.exec(toolTitle)
  if (before) return isCommand ? undefined : before[1]
  const found = NAMED.exec(toolTitle)
  if (!found || (isCommand && (!found[1] || /\S/.test(toolTitle.slice(found[0].length))))) return undefined
  return found[3]
}
