import { createHash } from 'node:crypto'
import type { PermissionRequest } from './thread.ts'

const hashOf = (threadId: string) => createHash('sha256').update(threadId).digest('hex')
/** As which the agent of a thread knows our tools. */
export const ownServerName = (threadId: string): string => `velmora-thread-${hashOf(threadId).slice(0, 6)}`

/** "mcp__server__tool", "MCP: server/tool", "server_tool" and "server.tool". */
const named = (server: string) =>
  new RegExp(`^["'\`\\s]*(mcp__|MCP: )?${server}(__?|[.:]|(?<=^["'\`\\s]*MCP: \\S+)/)(\\w+)(?![\\w/.])`)
const namedBefore = (server: string) => new RegExp(`^(\\w+) \\(${server} MCP Server\\)$`)
/** Their titles are addresses and paths, which may hold any name. */
const OTHERS = new Set(['edit', 'delete', 'move', 'fetch'])

/**
 * Which of our tools an agent wants to use: each agent writes their names in its own way. The title also holds what the agent
 * itself writes, so a name counts only at its beginning, and of a command only when there is nothing else.
 */
export function findOwnTool(
  threadId: string,
  { toolKind, toolTitle }: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>,
): string | undefined {
  // Others may call a server of theirs nearly so.
  const server = ownServerName(threadId)
  if (OTHERS.has(toolKind)) return undefined
  const isCommand = toolKind === 'execute'
  const before = namedBefore(server).exec(toolTitle)
  if (before) return isCommand ? undefined : before[1]
  const found = named(server).exec(toolTitle)
  if (!found || (isCommand && (!found[1] || /\S/.test(toolTitle.slice(found[0].length))))) return undefined
  return found[3]
}
