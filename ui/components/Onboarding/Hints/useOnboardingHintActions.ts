/*
 * Provides the button for the onboarding hint at the head of the queue, or null if the hint has no
 * action that can currently work. A failed script can be handed to the preferred agent, and an
 * agent's edit leads to the changes of its checkout. Both actions dismiss the hint first and
 * report errors as toasts.
 */
import { agentDisplayName } from '@shared/agent-ids.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { hideSecretsInText } from '@shared/secret-words.ts'
import { computed, type ComputedRef } from 'vue'
import { outputContext } from '@/model/ai/prompt/pane-contexts.ts'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import { decodeBase64 } from '@/model/terminals/base64.ts'
import { plainTerminalOutput } from '@/model/terminals/plain-output.ts'
import { invokeBackend, useToastQueue } from '@/platform/backend-bridge.ts'
import { findThreadCheckout, openCheckoutChanges } from '@/store/git/thread-checkout.ts'
import { useContextRouting } from '@/store/workspace/routing/context-routing.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { OnboardingHints } from './useOnboardingHintQueue.ts'

export interface HintAction {
  label: string
  run: () => Promise<void>
}

export function useOnboardingHintActions({
  dismiss,
  head,
}: Pick<OnboardingHints, 'dismiss' | 'head'>): ComputedRef<HintAction | null> {
  const store = useVelmora()
  const { state } = store
  const toasts = useToastQueue()
  // Takes the title first and returns the handler, so it can be passed straight to `catch`.
  const tell = (title: string) => (error: unknown) =>
    void toasts.add({ title, description: toErrorMessage(error), color: 'error' })

  // Opens an AI pane with the script's output as context. Does nothing if no pane of the script is
  // open.
  async function fixFailure(key: string): Promise<void> {
    const [pane] = store.getOpenPanesForScript(key)
    if (!pane) return
    const { seedBase64 } = await invokeBackend('read_terminal_log', { key })
    // Checked after the log was read, because the script may have been restarted meanwhile and its
    // output would no longer show a failure.
    if (state.paneStatuses[key]?.displayStatus !== 'failed') return
    // Secrets are hidden before the output becomes part of the prompt context.
    const output = hideSecretsInText(plainTerminalOutput(decodeBase64(seedBase64)))
    const source = { runtimeKey: key, sourceLabel: store.getPaneTitle(pane.paneId) }
    await useContextRouting().openAiPaneWith(
      { contexts: [outputContext(output, source, { ...pane })], promptText: 'Help me fix this failure.' },
      () => store.newAiPaneForPane(pane.tabId, pane.paneId),
    )
  }

  return computed(() => {
    const hint = head.value
    if (hint?.id === 'firstScriptFailure') {
      const id = store.getPreferredAiPaneAgent().provider
      const agent = state.availableAgents.find(known => known.id === id)
      if (!agent || !isAgentAvailable(agent)) return null
      return {
        label: `Ask ${agentDisplayName(id, state.availableAgents)} to fix`,
        run() {
          // Dismissing can change `head`, so the next line uses the captured `hint`.
          dismiss()
          return fixFailure(hint.target.paneKey).catch(tell('Could not open failure in AI'))
        },
      }
    }
    if (hint?.id !== 'firstAgentEdit') return null
    // The session key carries a prefix that the thread ID lacks: `ai:42` gives `42`.
    const thread = store.getAiThreadSummary(hint.target.sessionKey.slice('ai:'.length))
    const place = thread && findThreadCheckout(store, thread)
    // Without a known thread and its checkout there are no changes to open, so no button is
    // offered.
    if (!place) return null
    return {
      label: 'Open commit pane',
      async run() {
        dismiss()
        await openCheckoutChanges(store, place).catch(tell('Could not open commit pane'))
      },
    }
  })
}
