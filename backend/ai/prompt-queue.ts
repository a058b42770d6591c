import { listHeld, UNSAVED } from '@shared/ai/held-prompts.ts'
import { newQueuedPromptId } from '@shared/ai/ids.ts'
import type { AiPromptRequest, AttachmentPayload, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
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
/** The person said it to the agent at work, and nothing holds it back. */
const isSaid = (prompt: QueuedPrompt): boolean =>
  isSteer(prompt) &&
  !prompt.dispatchError &&
  !prompt.author &&
  !prompt.source &&
  prompt.correction === undefined

/** What is told at once takes along what else was said, each in its place: "no, B" comes after "take A". */
function tellFirst(queue: readonly QueuedPrompt[], prompt: QueuedPrompt): QueuedPrompt[] {
  const isTold = (one: QueuedPrompt) => one === prompt || (isSaid(one) && one.mode === prompt.mode)
  return [...queue.filter(isTold), ...queue.filter(one => !isTold(one))]
}

/** Prompts that steer stand before those that wait for their turn, in the order in which they were written. */
export function enqueue(
  queue: readonly QueuedPrompt[],
  prompt: QueuedPrompt,
  isNext = false,
): QueuedPrompt[] {
  if (isNext) return tellFirst([...queue, prompt], prompt)
  const place = isSteer(prompt) ? queue.findLastIndex(isSteer) + 1 : queue.length
  return queue.toSpliced(place, 0, prompt)
}

const join = (texts: readonly string[]) => texts.join('\n\n')
function joinPrompts(prompts: readonly QueuedPrompt[]): QueuedPrompt {
  const segmentsOf = ({ displaySegments, text }: QueuedPrompt): PromptDisplaySegment[] =>
    displaySegments ?? [{ kind: 'text', text }]
  const contexts = prompts.flatMap(prompt => prompt.contexts ?? [])
  return {
    ...prompts[0]!,
    text: join(prompts.map(({ text }) => text)),
    modelText: prompts.some(({ modelText }) => modelText !== null)
      ? join(prompts.map(({ modelText, text }) => modelText ?? text))
      : null,
    attachments: prompts.flatMap(({ attachments }) => attachments),
    ...(contexts.length && { contexts }),
    ...(prompts.some(({ displaySegments }) => displaySegments) && {
      displaySegments: prompts.flatMap((prompt, index) => [
        ...(index ? [{ kind: 'text' as const, text: '\n\n' }] : []),
        ...segmentsOf(prompt),
      ]),
    }),
    ...(prompts.some(({ mayExceedBudget }) => mayExceedBudget) && { mayExceedBudget: true as const }),
  }
}
/** Nothing overtakes a prompt that is being changed. */
function beforeChange(queue: readonly QueuedPrompt[]): readonly QueuedPrompt[] {
  const changed = queue.findIndex(({ correction }) => correction !== undefined)
  return changed < 0 ? queue : queue.slice(0, changed)
}
/**
 * What the person said while the agent was at one step is told it together: else the second prompt would cut off the first
 * one as soon as that has begun.
 */
export function joinSteers(queue: readonly QueuedPrompt[]): readonly QueuedPrompt[] {
  const said = beforeChange(queue).filter(isSaid)
  const [first, ...others] = said
  if (!others.length || others.some(({ mode }) => mode !== first!.mode)) return queue
  return queue
    .filter(prompt => !others.includes(prompt))
    .map(prompt => (prompt === first ? joinPrompts(said) : prompt))
}

/**
 * The prompt to begin with where no turn runs that one could be said into: those that were to steer it go out together, in the
 * order in which they were written. The others wait as any prompt does, and cut nothing off.
 */
export function takeUp(
  queue: readonly QueuedPrompt[],
  id: string,
): { prompt: QueuedPrompt; queue: QueuedPrompt[] } {
  const joined = joinSteers(queue)
  const first = queue.find(isSaid)?.id
  const prompt = joined.find(one => one.id === id) ?? joined.find(one => one.id === first)!
  const isUntouched = (one: QueuedPrompt) => one === prompt || one.correction !== undefined
  return { prompt, queue: joined.map(one => (isUntouched(one) ? one : { ...one, kind: 'queue' })) }
}

/** What goes out by itself. */
export function findNext(queue: readonly QueuedPrompt[]): QueuedPrompt | undefined {
  const next = queue.find(({ dispatchError }) => !dispatchError)
  return next?.correction === undefined ? next : undefined
}

const waitsForChange = ({ dispatchError }: QueuedPrompt): boolean => dispatchError === UNSAVED
/** What waited behind a turn that failed isn't sent by itself: the person decides. */
export const holdBack = (queue: readonly QueuedPrompt[], why: string): QueuedPrompt[] =>
  queue.map(prompt => ({
    ...prompt,
    dispatchError: waitsForChange(prompt) ? why : (prompt.dispatchError ?? why),
  }))

function release(queue: readonly QueuedPrompt[], held: readonly QueuedPrompt[]): QueuedPrompt[] {
  return queue.map(prompt => {
    const { correction: _change, dispatchError: _why, ...rest } = prompt
    return held.includes(prompt) ? rest : prompt
  })
}
/** Whoever sends something again goes on with what waited. */
export const letGoOn = (queue: readonly QueuedPrompt[]): QueuedPrompt[] => release(queue, listHeld(queue))
/** Once a change is saved or given up, what waited for that goes on up to the next one. */
export const goOnAfterChange = (queue: readonly QueuedPrompt[]): QueuedPrompt[] =>
  release(queue, beforeChange(queue).filter(waitsForChange))
/** For one that was opened by somebody who is gone since. What they had written stays with it. */
export function closePrompt(prompt: QueuedPrompt): QueuedPrompt {
  const { correction, ...rest } = prompt
  return correction ? prompt : rest
}

/**
 * What is left when a prompt begins its turn. A prompt that couldn't be said into the turn before waits as any other from
 * then on: it would stand below each new answer. One that is being changed stays under the hand.
 */
export const leaveQueue = (queue: readonly QueuedPrompt[], begun: string): QueuedPrompt[] =>
  queue
    .filter(({ id }) => id !== begun)
    .map(prompt =>
      prompt.dispatchError && prompt.correction === undefined ? { ...prompt, kind: 'queue' } : prompt,
    )

function find(queue: readonly QueuedPrompt[], id: string): { index: number; prompt: QueuedPrompt } {
  const index = queue.findIndex(prompt => prompt.id === id)
  const prompt = queue[index]
  if (!prompt) throw new Error('This prompt was already sent to the agent')
  return { index, prompt }
}
/** Keeps what a prompt is being changed into; null gives that up. */
export function correctPrompt(
  queue: readonly QueuedPrompt[],
  id: string,
  correction: string | null,
): QueuedPrompt[] {
  const { index, prompt } = find(queue, id)
  const { correction: _, ...rest } = prompt
  return queue.with(index, correction === null ? rest : { ...rest, correction })
}
/** The queue after what the person did to one of its prompts. */
export function changeQueue(
  queue: readonly QueuedPrompt[],
  action: Exclude<QueueAction, { kind: 'restore' }>,
  storeFiles: StoreFiles,
): QueuedPrompt[] {
  const { index, prompt } = find(queue, action.id)
  const isSent = action.kind === 'steer' || action.kind === 'resend'
  if (isSent && prompt.correction) throw new Error('It is being changed. Save that first.')
  switch (action.kind) {
    case 'remove':
      return queue.toSpliced(index, 1)
    case 'steer': {
      const { correction: _change, dispatchError: _why, ...rest } = prompt
      const told: QueuedPrompt = { ...rest, kind: 'steer' }
      return tellFirst(queue.with(index, told), told)
    }
    case 'resend': {
      const { correction: _change, dispatchError: _why, ...rest } = prompt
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
      const { correction: _change, displaySegments: _segments, ...rest } = prompt
      return queue.with(index, { ...rest, text: action.text, modelText: null })
    }
    case 'update': {
      const { text, attachments, contexts, displaySegments, instructionText } = action
      const { correction: _change, displaySegments: _segments, ...rest } = prompt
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
