import { fileURLToPath } from 'node:url'
import { BROWSER_TOOLS } from '@shared/assistant/browser-tools.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { findOwnTool } from '../own-tools.ts'
import type { PermissionRequest } from '../thread.ts'
import type { ClientToolCalls } from './client-tool-calls.ts'
import { createPageTools } from './client-tools.ts'
import { type AgentTool, ToolAnswer } from './tool-server.ts'

const NAMES = new Set<string>(BROWSER_TOOLS.map(({ name }) => name))

/** Accepts an agent's request to use a browser tool, because `createBrowserTools` asks the person itself. */
export function judgeBrowserTool(
  { agent, threadId }: AiSessionView,
  request: PermissionRequest,
): AgentToolRule | null {
  return !agent && NAMES.has(findOwnTool(threadId, request) ?? '') ? 'allow' : null
}

/** Returns the path of a `file:` address that lies outside of the folder. Null for any other address. */
function findForeignFile(folder: string, address: unknown): string | null {
  const url = typeof address === 'string' ? URL.parse(address) : null
  if (url?.protocol !== 'file:') return null
  const path = fileURLToPath(url)
  return resolveInside(folder, path) ? null : path
}

/**
 * Creates the tools with which agents use web pages. The person may be signed in on these pages, so they are asked once for each
 * thread. Each file outside of the thread's folder is asked about separately, also when a link has led there.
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
    // Calls that come while the question is open wait for the same answer.
    const answer = asked.get(key) ?? ask(threadId, title, input, kind)
    asked.set(key, answer)
    if (await answer.catch(() => false)) return
    // The person declined or didn't answer. A later turn may ask again.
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
