import { createHash } from 'node:crypto'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { PermissionRequest } from './thread.ts'
import { listOpenCalls } from './read-view.ts'

const hashOf = (threadId: string) => createHash('sha256').update(threadId).digest('hex')
export const ownServerName = (threadId: string): string => `velmora-thread-${hashOf(threadId).slice(0, 6)}`

/**
 * Matches the names of the app's tools in all forms that agents use: "mcp__server__tool", "MCP: server/tool", "server_tool" and
 * "server.tool".
 */
const named = (server: string) =>
  new RegExp(`^["'\`\\s]*(mcp__|MCP: )?${server}(__?|[.:]|(?<=^["'\`\\s]*MCP: \\S+)/)(\\w+)(?![\\w/.])`)
const namedBefore = (server: string) => new RegExp(`^(\\w+) \\(${server} MCP Server\\)$`)
/** Kinds of tool calls whose titles contain a path or an address. These could look like the name of one of the app's tools. */
const OTHERS = new Set(['edit', 'delete', 'move', 'fetch'])

/**
 * Finds out which of the app's own tools a request for permission is about. Its title may also contain text by the agent. So a
 * name counts only at the beginning of the title, and for commands only if nothing follows.
 */
export function findOwnTool(
  threadId: string,
  { toolKind, toolTitle }: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>,
): string | undefined {
  // The server's name contains a hash of the thread's id, so that no other server can have the same name.
  const server = ownServerName(threadId)
  if (OTHERS.has(toolKind)) return undefined
  const isCommand = toolKind === 'execute'
  const before = namedBefore(server).exec(toolTitle)
  if (before) return isCommand ? undefined : before[1]
  const found = named(server).exec(toolTitle)
  if (!found || (isCommand && (!found[1] || /\S/.test(toolTitle.slice(found[0].length))))) return undefined
  return found[3]
}

/**
 * Adds the arguments of a call to one of the app's tools to the transcript, where its card shows them. Some agents report the call
 * without them.
 */
export function noteArguments(view: AiSessionView, tool: string, args: string): void {
  const call = listOpenCalls(view).find(
    ({ input, kind, name }) =>
      !input && findOwnTool(view.threadId, { toolKind: kind ?? 'other', toolTitle: name }) === tool,
  )
  if (!call) return
  reduceSessionEvent(view, { kind: 'tool-start', toolId: call.id, toolName: call.name, input: args })
}
