import { createHash } from 'node:crypto'
import type { PermissionRequest } from './thread.ts'

const hashOf = (threadId: string) => createHash('sha256').update(threadId).digest('hex')
export const ownServerName = (threadId: string): string => `velmora-thread-${hashOf(threadId).slice(0, 6)}`

/** Tool names as agents write them: "mcp__server__tool", "MCP: server/tool", "server_tool" and "server.tool". */
const named = (server: string) =>
  new RegExp(`^["'\`\\s]*(mcp__|MCP: )?${server}(__?|[.:]|(?<=^["'\`\\s]*MCP: \\S+)/)(\\w+)(?![\\w/.])`)
const namedBefore = (server: string) => new RegExp(`^(\\w+) \\(${server} MCP Server\\)$`)
/** Kinds of calls with paths or addresses in their titles, which could contain a tool's name. */
const OTHERS = new Set(['edit', 'delete', 'move', 'fetch'])

/**
 * Finds which of the app's tools a permission request is for. Titles also contain text by the agent, so a name counts only at the
 * beginning, and for commands only if nothing follows.
 */
export function findOwnTool(
  threadId: string,
  { toolKind, toolTitle }: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>,
): string | undefined {
  // Compare the name with its hash: another server may have a similar one.
  const server = ownServerName(threadId)
  if (OTHERS.has(toolKind)) return undefined
  const isCommand = toolKind === 'execute'
  const before = namedBefore(server).exec(toolTitle)
  if (before) return isCommand ? undefined : before[1]
  const found = named(server).exec(toolTitle)
  if (!found || (isCommand && (!found[1] || /\S/.test(toolTitle.slice(found[0].length))))) return undefined
  return found[3]
}
