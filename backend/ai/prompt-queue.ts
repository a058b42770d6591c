import { newQueuedPromptId } from '@shared/ai/ids.ts'
import type { AiPromptRequest, AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import type { QueueAction } from '@shared/contract/ai.ts'

type StoreFiles = (attachments: readonly AttachmentPayload[]) => AttachmentPayload[]

export function toQueuedPrompt(request: AiPromptRequest, storeFiles: StoreFiles): QueuedPrompt {
  const { prompt, displayText, displaySegments, contexts, mode, queuePolicy = 'queue' } = request
  const text = displayText?.trim() ? displayText : prompt
  return {
    id: newQueuedPromptId(),
    text,
    modelText: prompt === text ? null : prompt,
    kind: queuePolicy === 'queue' ? 'queue' : 'steer',
    attachments: storeFiles(request.attachments ?? []),
    ...(displaySegments && { displaySegments }),
    ...(contexts?.length && { contexts }),
    ...(mode && { mode }),
    queuedAtMs: Date.now(),
  }
}

const isSteer = ({ kind }: QueuedPrompt): boolean => kind === 'steer'

/** Prompts that steer stand before those that wait for their turn, in the order in which they were written. */
export function enqueue(
  queue: readonly QueuedPrompt[],
  prompt: QueuedPrompt,
  isNext = false,
): QueuedPrompt[] {
  if (isNext) return [prompt, ...queue]
  const place = isSteer(prompt) ? queue.findLastIndex(isSteer) + 1 : queue.length
  return queue.toSpliced(place, 0, prompt)
}

/** What waited behind a turn that failed isn't sent by itself: the person decides. */
export const holdBack = (queue: readonly QueuedPrompt[], why: string): QueuedPrompt[] =>
  queue.map(prompt => ({ ...prompt, dispatchError: prompt.dispatchError ?? why }))

/**
 * What is left when a prompt begins its turn. A prompt that couldn't be said into the turn before waits as any other from
 * then on: it would stand below each new answer.
 */
export const leaveQueue = (queue: readonly QueuedPrompt[], begun: string): QueuedPrompt[] =>
  queue
    .filter(({ id }) => id !== begun)
    .map(prompt => (prompt.dispatchError ? { ...prompt, kind: 'queue' } : prompt))

/** The queue after what the person did to one of its prompts. */
export function changeQueue(
  queue: readonly QueuedPrompt[],
  action: Exclude<QueueAction, { kind: 'restore' }>,
  storeFiles: StoreFiles,
): QueuedPrompt[] {
  const index = queue.findIndex(({ id }) => id === action.id)
  const prompt = queue[index]
  if (!prompt) throw new Error('This prompt was already sent to the agent')
  switch (action.kind) {
    case 'remove':
      return queue.toSpliced(index, 1)
    case 'steer': {
      const { dispatchError: _, ...rest } = prompt
      return [{ ...rest, kind: 'steer' }, ...queue.toSpliced(index, 1)]
    }
    case 'resend': {
      const { dispatchError: _, ...rest } = prompt
      return queue.with(index, rest)
    }
    case 'move': {
      const others = queue.toSpliced(index, 1)
      if (action.beforeId === null) return [...others, prompt]
      const at = others.findIndex(({ id }) => id === action.beforeId)
      // The other one was sent meanwhile: then this is the next.
      return others.toSpliced(at < 0 ? others.findLastIndex(isSteer) + 1 : at, 0, prompt)
    }
    case 'edit': {
      const { displaySegments: _, ...rest } = prompt
      return queue.with(index, { ...rest, text: action.text, modelText: null })
    }
    case 'update': {
      const { text, attachments, contexts, displaySegments, instructionText } = action
      const { displaySegments: _, ...rest } = prompt
      return queue.with(index, {
        ...rest,
        text,
        modelText: instructionText ?? null,
        attachments: storeFiles(attachments),
        contexts,
        ...(displaySegments && { displaySegments }),
      })
    }
  }
}
