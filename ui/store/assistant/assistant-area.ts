import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { getActivePlatformAdapter, invokeBackend } from '@/platform/backend-bridge.ts'
import { isAtField } from '@/platform/hand.ts'
import { state } from '../app/state.ts'
import type { StoreArea } from '../app/store-area.ts'
import type { PaneOpeners } from '../workspace/panes/pane-openers.ts'
import { canUseAppAiAssistant } from './assistant-access.ts'

interface CallTaker {
  dispatchClientTool: (
    threadId: string,
    sessionId: string,
    event: Extract<AiSessionEvent, { kind: 'client-tool-call' }>,
  ) => Promise<void>
  dropCall: (requestId: string) => void
  takeOpenCalls: () => Promise<void>
  clearAll: () => void
}

/**
 * Handles requests that agents make to the application. The code for them is loaded with the first request, to keep the first
 * window small. Requests wait for it in order.
 */
export function createAssistantArea(store: Pick<PaneOpeners, 'openArtifact'>): StoreArea {
  let host: Promise<CallTaker> | undefined
  const load = () =>
    (host ??= import('./client-tool-host.ts').then(
      ({ useAppAiClientTools }) => useAppAiClientTools(),
      (error: unknown) => {
        host = undefined
        throw error
      },
    ))
  const fail = (error: unknown) => console.warn('[orvo-tool-host] a call could not be taken:', error)
  return {
    operations: {},
    events: {
      'library:artifact-open-requested'({ artifactId }) {
        if (!getActivePlatformAdapter().browserView) return
        void store.openArtifact(artifactId, undefined, { focus: !isAtField() })
      },
      'ai-session:event'({ event, sessionKey }) {
        if (event.kind === 'client-tool-call')
          load().then(tools => tools.dispatchClientTool(event.threadId, sessionKey, event), fail)
        else if (event.kind === 'client-tool-ended')
          host?.then(tools => tools.dropCall(event.requestId), fail)
      },
    },
    loads: {
      refresh: [
        async () => {
          if (!canUseAppAiAssistant(state.settings)) return
          try {
            if ((await invokeBackend('list_ai_client_tool_calls')).length)
              await (await load()).takeOpenCalls()
          } catch (error) {
            // The waiting agent gets the error. It isn't shown, as the user can't do anything about it.
            fail(error)
          }
        },
      ],
    },
    markLiveWorkLost: () => void host?.then(tools => tools.clearAll(), fail),
  }
}
