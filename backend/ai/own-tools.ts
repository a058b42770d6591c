import { createHash } from 'node:crypto'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { findToolOfServer, OWN_SERVER } from '../agents/own-server.ts'
import type { PermissionRequest } from './thread.ts'
import { listOpenCalls } from './read-view.ts'

const hashOf = (threadId: string) => createHash('sha256').update(threadId).digest('hex')
export const ownServerName = (threadId: string): string => `${OWN_SERVER}${hashOf(threadId).slice(0, 6)}`

/** Finds out which of the app's own tools a request for permission is about. */
export const findOwnTool = (
  threadId: string,
  request: Pick<PermissionRequest, 'toolKind' | 'toolTitle'>,
): string | undefined =>
  // The server's name contains a hash of the thread's id, so that no other server can have the same name.
  findToolOfServer(ownServerName(threadId), request)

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
