/*
 * Shows a warning toast for 20 seconds whose actions keep the lost edit: one copies its text, the
 * other sends it to the same session again.
 */
import { copyText } from '@/platform/clipboard.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { QueuedPromptChange } from '@/store/ai/prompts/prompt-queue.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** The agent got the message while somebody changed it: what they wrote can still be used. */
export function tellLostEdit(
  sessionKey: string,
  { attachments, contexts, displaySegments, text }: QueuedPromptChange,
): void {
  const { sendAiPrompt } = useVelmora()
  useToastQueue().add({
    title: 'Queued message was sent or removed',
    color: 'warning',
    duration: 20_000,
    actions: [
      { label: 'Copy text', onClick: () => void copyText(text) },
      {
        label: 'Queue again',
        // Missing segments and empty contexts leave their keys out altogether: spreading
        // `undefined` or the 0 from `contexts.length` adds nothing.
        onClick: () =>
          void sendAiPrompt(sessionKey, text, attachments, {
            displayText: text,
            ...(displaySegments && { displaySegments }),
            ...(contexts.length && { contexts }),
          }),
      },
    ],
  })
}
