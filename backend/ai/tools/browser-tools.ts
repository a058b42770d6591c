import { BROWSER_TOOLS } from '@shared/assistant/browser-tools.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { findOwnTool } from '../own-tools.ts'
import type { PermissionRequest } from '../thread.ts'
import type { ClientToolCalls } from './client-tool-calls.ts'
import { createPageTools } from './client-tools.ts'
import type { AgentTool } from './tool-server.ts'

const NAMES = new Set<string>(BROWSER_TOOLS.map(({ name }) => name))

/** An agent's own question says nothing about pages; ours comes before the first thing it does there. */
export function judgeBrowserTool(
  { agent, threadId }: AiSessionView,
  request: PermissionRequest,
): AgentToolRule | null {
  return !agent && NAMES.has(findOwnTool(threadId, request) ?? '') ? 'allow' : null
}

/** Lets agents work in the browser panes, in which the person may be signed in: so each thread asks once. */
export function createBrowserTools(
  calls: ClientToolCalls,
  isAllowed: (threadId: string, tool: string) => boolean,
  ask: (threadId: string, input: unknown) => Promise<boolean>,
): AgentTool[] {
  const asked = new Map<string, Promise<boolean>>()
  async function consent(threadId: string, tool: string, input: unknown): Promise<void> {
    if (isAllowed(threadId, tool)) return
    // Several calls at once are one question.
    const answer = asked.get(threadId) ?? ask(threadId, { tool, ...(input as object) })
    asked.set(threadId, answer)
    if (await answer.catch(() => false)) return
    // The next turn may ask again.
    if (asked.get(threadId) === answer) asked.delete(threadId)
    throw new Error('The person did not allow you to use the browser.')
  }
  return createPageTools(BROWSER_TOOLS, calls).map(tool => ({
    ...tool,
    async run(threadId, input, signal) {
      await consent(threadId, tool.name, input)
      return tool.run(threadId, input, signal)
    },
  }))
}
