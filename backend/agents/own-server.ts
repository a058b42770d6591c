/** Beginning of the name of the app's own MCP server. The rest is different for each thread. */
export const OWN_SERVER = 'velmora-thread-'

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
export function findToolOfServer(
  server: string,
  { toolKind, toolTitle }: { toolKind: string; toolTitle: string },
): string | undefined {
  if (OTHERS.has(toolKind)) return undefined
  const isCommand = toolKind === 'execute'
  const before = namedBefore(server).exec(toolTitle)
  if (before) return isCommand ? undefined : before[1]
  const found = named(server).exec(toolTitle)
  if (!found || (isCommand && (!found[1] || /\S/.test(toolTitle.slice(found[0].length))))) return undefined
  return found[3]
}
