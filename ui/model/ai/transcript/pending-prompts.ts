/*
 * Turns prompts that have no turn yet into user messages that the transcript can draw beside the
 * real ones. `pendingPromptsOf` picks the prompts and gives each a state, and
 * `pendingPromptMessage` builds the message for one of them. It sets `metadata.pendingPrompt`, the
 * mark by which the last two functions tell such messages from the others.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { AiSession, AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import { attachmentToFilePart, type PendingPrompt, type UiMessage, userBubbleUi } from '../ui-message.ts'

export interface WaitingPrompt {
  prompt: QueuedPrompt
  state: PendingPrompt['state']
}
type WithQueue = Pick<AiSession, 'status' | 'queuedPrompts'> &
  Partial<Pick<AiSessionView, 'dispatchingPrompts'>>

/**
 * Compared with `dispatchError` as a whole, so any other wording gives the state `notSent`.
 */
const UNCONFIRMED = 'Not confirmed'

function queuedPromptState(
  status: AiSession['status'],
  prompt: QueuedPrompt,
  index: number,
): WaitingPrompt['state'] {
  // An error wins over the place in the queue, so a failed prompt at its head isn't shown as
  // steering.
  if (prompt.dispatchError) return prompt.dispatchError === UNCONFIRMED ? 'unconfirmed' : 'notSent'
  return index === 0 && status === 'cancelling' ? 'steering' : 'next'
}

/**
 * Prompts shown in the transcript before they become turns: first those being sent, then queued ones that steer the running turn.
 */
export function pendingPromptsOf({ dispatchingPrompts, queuedPrompts, status }: WithQueue): WaitingPrompt[] {
  // `index` counts the whole queue, not just the steering prompts. If a prompt of another kind is
  // first, a steering one behind it has index 1 and stays `next` even while the session is
  // cancelling.
  const queued = queuedPrompts.flatMap((prompt, index) =>
    prompt.kind === 'steer' ? [{ prompt, state: queuedPromptState(status, prompt, index) }] : [],
  )
  return [...(dispatchingPrompts ?? []).map(prompt => ({ prompt, state: 'sending' as const })), ...queued]
}

/**
 * Depends on the queue id alone, so a prompt keeps its message id when its state changes.
 */
export const pendingPromptMessageId = (queueId: string): string => `msg-${queueId}`

export function pendingPromptMessage(
  session: Pick<AiSession, 'threadId' | 'mode'>,
  { prompt, state }: WaitingPrompt,
): UiMessage {
  // The spread comes last, so an id or preview that the attachment already has replaces these
  // defaults.
  const attachments = prompt.attachments.map((attachment, index): AiAttachment => ({
    id: `${prompt.id}-${index}`,
    previewUrl: null,
    ...attachment,
  }))
  const error = state === 'unconfirmed' ? undefined : prompt.dispatchError
  return {
    id: pendingPromptMessageId(prompt.id),
    role: 'user',
    parts: [{ type: 'text', text: prompt.text }, ...attachments.map(attachmentToFilePart)],
    metadata: {
      author: prompt.author && { ...prompt.author },
      timestampMs: prompt.queuedAtMs,
      copyText: prompt.text,
      attachments: attachments.length ? attachments : undefined,
      displaySegments: prompt.displaySegments,
      pendingPrompt: { queueId: prompt.id, threadId: session.threadId, state, ...(error && { error }) },
    },
    ui: userBubbleUi(session.mode),
  }
}

export function withoutPendingPrompts(messages: readonly UiMessage[]): UiMessage[] {
  return messages.filter(({ metadata }) => !metadata.pendingPrompt)
}
export function lastNonPendingItem(messages: readonly UiMessage[]): UiMessage | undefined {
  return messages.findLast(({ metadata }) => !metadata.pendingPrompt)
}
