import type { PermissionRequest } from './thread.ts'

/** Which of our tools an agent wants to use: each agent writes their names in its own way. */
export function findOwnTool({
  toolKind,
  toolTitle,
}: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>): string | undefined {
  const before = /^(\w+) \(velmora-thread-[\da-f]{6} MCP Server\)$/.exec(toolTitle)
  if (before) return toolKind === 'execute' ? undefined : before[1]
  // The title of a command is the command, and that may name a tool and do something else.
  const isOther = toolKind === 'execute' && !/^\W*(\w+[:_]\W*)?velmora-thread-[^;&|`$<>\n]*$/.test(toolTitle)
  return isOther ? undefined : /velmora-thread-[\da-f]{6}\W*_*(\w+)/.exec(toolTitle)?.[1]
}
