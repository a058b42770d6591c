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

const USE = 'Use the browser panes'
const YES = Promise.resolve(true)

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

/** An open page, as `browser_list` describes it. */
interface OpenPage {
  browser_id: string
  url: string
  title: string
  /** True for the page that the agent has opened or changed last. */
  is_yours: boolean
}

/**
 * Creates the tools with which agents use web pages. The person may be signed in on these pages, so they are asked once for each
 * thread, and once for each page that the agent hasn't opened itself. Each file outside of the thread's folder is asked about
 * separately, also when a link has led there.
 */
export function createBrowserTools(
  calls: ClientToolCalls,
  /** Whether agents may use all pages without a question. */
  isFree: () => boolean,
  /** Whether the person has just allowed this call of the tool. */
  isAsked: (threadId: string, tool: string) => boolean,
  ask: (threadId: string, title: string, input: unknown, kind: 'browser' | 'read') => Promise<boolean>,
  folderOf: (threadId: string) => string,
): AgentTool[] {
  const asked = new Map<string, Promise<boolean>>()
  async function consent(
    threadId: string,
    title: string,
    input: unknown,
    kind: 'browser' | 'read',
    subject = title,
  ): Promise<void> {
    const key = `${threadId} ${subject}`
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
  const tools = createPageTools(BROWSER_TOOLS, calls)
  const list = tools.find(({ name }) => name === 'browser_list')!
  /** Asks about a page that the agent names. Returns false if there is no such page, or if it is the agent's own. */
  async function consentToPage(
    threadId: string,
    { browser_id: id, ...input }: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<boolean> {
    if (typeof id !== 'string' || !id) return false
    let title = 'Use this page'
    if (!asked.has(`${threadId} ${id}`)) {
      const { browsers } = (await list.run(threadId, {}, signal)) as { browsers: OpenPage[] }
      const page = browsers.find(({ browser_id: known }) => known === id)
      if (!page || page.is_yours) return false
      title = `Use the page “${page.title}” (${URL.parse(page.url)?.host || page.url})`
    }
    await consent(threadId, title, input, 'browser', id)
    return true
  }
  return tools.map(tool => ({
    ...tool,
    async run(threadId, input, signal) {
      const asks = { tool: tool.name, ...input }
      if (!isFree()) {
        // If the person lets the agent use one of their own pages, it may also use pages that it opens itself, without another
        // question.
        if (await consentToPage(threadId, asks, signal)) asked.set(`${threadId} ${USE}`, YES)
        else if (!isAsked(threadId, tool.name)) await consent(threadId, USE, asks, 'browser')
      }
      await consentToFile(threadId, input.url)
      const answer = await tool.run(threadId, input, signal)
      const output = (answer instanceof ToolAnswer ? answer.output : answer) as {
        browser_id?: string
        url?: unknown
      }
      // Tools reach only the agent's own page if it names none.
      if (!input.browser_id && output.browser_id) asked.set(`${threadId} ${output.browser_id}`, YES)
      await consentToFile(threadId, output.url)
      return answer
    },
  }))
}
