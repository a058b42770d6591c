import type { ClientToolResult } from '@shared/contract/assistant.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { state } from '../app/state.ts'
import { useVelmora } from '../useVelmora.ts'
import { giveAgentPage } from './browser-targets.ts'
import type { BrowserToolContext } from './browser-tools.ts'
import { browserViewAgentLabels, getBrowserViewApi } from './browser-views.ts'

/** How long the agent's name stays beside a web page after its last action there, in milliseconds. */
const LABEL_MS = 4000
const labelTimers = new Map<string, ReturnType<typeof setTimeout>>()

/** Runs a tool that acts on a web page for an agent. The agent's name is shown beside the page. Never rejects. */
export async function runPageTool(
  threadId: string,
  sessionKey: string,
  toolName: string,
  input: Fields,
  run: (name: string, input: Fields, context: BrowserToolContext) => Promise<ClientToolResult>,
): Promise<ClientToolResult> {
  const session = Object.values(state.aiSessions).find(one => one.backendSessionId === sessionKey)
  const label = session?.label || 'Agent'
  const targets = new Set<string>()
  const context: BrowserToolContext = {
    api: getBrowserViewApi(),
    runner: useVelmora(),
    threadId,
    onTarget(browserId, isGiven) {
      if (isGiven) giveAgentPage(threadId, browserId)
      targets.add(browserId)
      clearTimeout(labelTimers.get(browserId))
      labelTimers.delete(browserId)
      browserViewAgentLabels.set(browserId, label)
    },
  }
  try {
    return await run(toolName, input, context)
  } catch (error) {
    return { success: false, output: {}, error: toErrorMessage(error) }
  } finally {
    for (const browserId of targets) {
      clearTimeout(labelTimers.get(browserId))
      const clear = () => {
        labelTimers.delete(browserId)
        browserViewAgentLabels.delete(browserId)
      }
      labelTimers.set(browserId, setTimeout(clear, LABEL_MS))
    }
  }
}
