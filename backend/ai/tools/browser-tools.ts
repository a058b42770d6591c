import { fileURLToPath } from 'node:url'
import { BROWSER_TOOLS } from '@shared/assistant/browser-tools.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { resolveInside } from '../../agents/resolve-inside.ts'
import { findOwnTool } from '../own-tools.ts'
import type { PermissionRequest } from '../thread.ts'
import type { ClientToolCalls } from './client-tool-calls.ts'
import { createPageTools } from './client-tools.ts'
import { type AgentTool, ToolAnswer } from './tool-server.ts'

const NAMES = new Set<string>(BROWSER_TOOLS.map(({ name }) => name))

/** The person is asked by `createBrowserTools`, so the agent's own question is accepted. */
export function judgeBrowserTool(
  { agent, threadId }: AiSessionView,
  request: PermissionRequest,
): AgentToolRule | null {
  return !agent && NAMES.has(findOwnTool(threadId, request) ?? '') ? 'allow' : null
}

/** The path of a `file:` address outside of the folder; null for any other address. */
function findForeignFile(folder: string, address: unknown): string | null {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (url?.protocol !== 'file:') return null
  const path = fileURLToPath(url)
  return resolveInside(folder, path) ? null : path
}

/**
 * Browser tools for agents. The person may be signed in on these pages, so each thread asks once. Files outside of its folder are
 * asked about one by one, also when a link has led there.
 */
export function createBrowserTools(
  calls: ClientToolCalls,
  isAllowed: (threadId: string, tool: string) => boolean,
  ask: (threadId: string, title: string, input: unknown, kind: 'browser' | 'read') => Promise<boolean>,
  folderOf: (threadId: string) => string,
): AgentTool[] {
  const asked = new Map<string, Promise<boolean>>()
  async function consent(
    threadId: string,
    title: string,
    input: unknown,
    kind: 'browser' | 'read',
  ): Promise<void> {
    const key = `${threadId} ${title}`
    // Concurrent calls share one question.
    const answer = asked.get(key) ?? ask(threadId, title, input, kind)
    asked.set(key, answer)
    if (await answer.catch(() => false)) return
    // A later turn may ask again.
    if (asked.get(key) === answer) asked.delete(key)
    throw new Error(`The person did not allow you to ${title[0]!.toLowerCase()}${title.slice(1)}.`)
  }
  async function consentToFile(threadId: string, address: unknown): Promise<void> {
    const path = findForeignFile(folderOf(threadId), address)
    if (path) await consent(threadId, `Read ${path} in the browser`, { path }, 'read')
  }
  return createPageTools(BROWSER_TOOLS, calls).map(tool => ({
    ...tool,
    async run(threadId, input, signal) {
      if (!isAllowed(threadId, tool.name))
        await consent(threadId, 'Use the browser panes', { tool: tool.name, ...input }, 'browser')
      await consentToFile(threadId, input.url)
      const answer = await tool.run(threadId, input, signal)
      const { url } = (answer instanceof ToolAnswer ? answer.output : answer) as { url?: unknown }
      await consentToFile(threadId, url)
      return answer
    },
  }))
}
