import { CLIENT_TOOLS } from '@shared/assistant/client-tools.ts'
import type { ClientToolSpec } from '@shared/assistant/tool-spec.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { HIDDEN } from '@shared/secret-words.ts'
import { findOwnTool } from '../own-tools.ts'
import type { PermissionRequest } from '../thread.ts'
import { findServed, isOfAssistant } from '../thread-rights.ts'
import type { Threads } from '../threads.ts'
import type { ClientToolCalls } from './client-tool-calls.ts'
import { type AgentTool, ToolAnswer } from './tool-server.ts'

/** Tools whose input may contain placeholders for hidden secrets. For these, the page puts the secrets back, or refuses. */
const KNOWS_HIDDEN = new Set(['set_setting', 'update_automation_graph'])

const titleOf = (name: string) => (name[0]!.toUpperCase() + name.slice(1)).replaceAll('_', ' ')

export function isAssistantThread(threads: Threads, threadId: string): boolean {
  const view = threads.find(threadId)?.record.view
  return !!view && (isOfAssistant(view) || !!view.agent)
}

const NAMES = new Set<string>(CLIENT_TOOLS.map(({ name }) => name))
/** Allows the assistant to use its own tools without asking. The page itself asks the person before anything is lost. */
export function judgeClientTool(view: AiSessionView, request: PermissionRequest): AgentToolRule | null {
  if (!isOfAssistant(view)) return null
  const own = findOwnTool(view.threadId, request) ?? ''
  return NAMES.has(own) ? 'allow' : null
}

export function createPageTools(
  specs: readonly ClientToolSpec[],
  calls: ClientToolCalls,
  isForAsker = false,
): AgentTool[] {
  return specs.map(({ description, name, ...schema }) => ({
    name,
    description,
    properties: schema.properties ?? {},
    required: schema.required,
    async run(callerId: string, input: Record<string, unknown>, signal?: AbortSignal) {
      // The placeholder for a hidden secret would be stored in place of the secret.
      if (!KNOWS_HIDDEN.has(name) && JSON.stringify(input).includes(HIDDEN))
        throw new Error(`"${HIDDEN}" stands for a secret that you aren't told. Leave such values out.`)
      const request = { name, title: titleOf(name), input, signal, isForAsker }
      const result = await calls.call(findServed(callerId), request)
      if (!result.success) throw new Error(result.error ?? 'The application could not do this.')
      return result.content ? new ToolAnswer(result.output, result.content) : result.output
    },
  }))
}

/** Creates the tools with which Orvo's assistant uses the app. They are carried out by the page. */
export function createClientTools(threads: Threads, calls: ClientToolCalls): AgentTool[] {
  const isOffered = (callerId: string) => isAssistantThread(threads, callerId)
  return createPageTools(CLIENT_TOOLS, calls, true).map(tool => ({ ...tool, isOffered }))
}
