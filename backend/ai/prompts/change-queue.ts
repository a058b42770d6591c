import { listHeld, UNSAVED } from '@shared/ai/held-prompts.ts'
import { newQueuedPromptId } from '@shared/ai/ids.ts'
import type { AiPromptRequest, AttachmentPayload, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { QueuedPrompt } from '@shared/ai/session-records.ts'
import { isByPerson } from '@shared/ai/turn-origins.ts'
import type { QueueAction } from '@shared/contract/ai.ts'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'

/** Tells who wrote a prompt, and why it waits for the person. Without an author, the person wrote it. */
export type Origin = Pick<QueuedPrompt, 'author' | 'dispatchError'>
export type StoreFiles = (attachments: readonly AttachmentPayload[]) => AttachmentPayload[]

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
/** Returns a prompt of Orvo's own that is sent before all that wait. */
export const toSteering = (text: string): QueuedPrompt =>
  toQueuedPrompt({ prompt: text, queuePolicy: 'steer' }, () => [])

const isSteer = ({ kind }: QueuedPrompt): boolean => kind === 'steer'
/**
 * Tells if a prompt can be sent now to steer the running turn. It has to be the person's own, and neither held back nor being
 * edited.
 */
const isReadySteer = (prompt: QueuedPrompt): boolean =>
  isSteer(prompt) && !prompt.dispatchError && isByPerson(prompt) && prompt.correction === undefined

/**
 * Puts a prompt first in the queue. The other steering prompts (meant for the running turn) move with it and keep their order:
 * "no, B" must come after "take A".
 */
function putFirst(queue: readonly QueuedPrompt[], prompt: QueuedPrompt): QueuedPrompt[] {
  const goesFirst = (one: QueuedPrompt) => one === prompt || (isReadySteer(one) && one.mode === prompt.mode)
  return [...queue.filter(goesFirst), ...queue.filter(one => !goesFirst(one))]
}

/** Adds a prompt to the queue. Steering prompts stand before ordinary ones, in the order in which they were written. */
export function enqueue(
  queue: readonly QueuedPrompt[],
  prompt: QueuedPrompt,
  isNext = false,
): QueuedPrompt[] {
  if (isNext) return putFirst([...queue, prompt], prompt)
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
/** Returns the prompts before the one that the person is editing. Later ones have to wait until the edit is done. */
function beforeEdited(queue: readonly QueuedPrompt[]): readonly QueuedPrompt[] {
  const changed = queue.findIndex(({ correction }) => correction !== undefined)
  return changed < 0 ? queue : queue.slice(0, changed)
}
/**
 * Joins all steering prompts that wait into one. If they were sent one by one, the second would interrupt the agent's work on the
 * first.
 */
export function joinSteers(queue: readonly QueuedPrompt[]): readonly QueuedPrompt[] {
  const steers = beforeEdited(queue).filter(isReadySteer)
  const [first, ...others] = steers
  if (!others.length || others.some(({ mode }) => mode !== first!.mode)) return queue
  return queue
    .filter(prompt => !others.includes(prompt))
    .map(prompt => (prompt === first ? joinPrompts(steers) : prompt))
}

/**
 * Returns the prompt that begins the next turn, and the rest of the queue. Steering prompts are joined in their order. Those that
 * remain become ordinary ones, because no turn runs that they could steer.
 */
export function pickForTurn(
  queue: readonly QueuedPrompt[],
  id: string,
): { prompt: QueuedPrompt; queue: QueuedPrompt[] } {
  const joined = joinSteers(queue)
  const first = queue.find(isReadySteer)?.id
  const prompt = joined.find(one => one.id === id) ?? joined.find(one => one.id === first)!
  const isUntouched = (one: QueuedPrompt) => one === prompt || one.correction !== undefined
  return { prompt, queue: joined.map(one => (isUntouched(one) ? one : { ...one, kind: 'queue' })) }
}

export function findNext(queue: readonly QueuedPrompt[]): QueuedPrompt | undefined {
  const next = queue.find(({ dispatchError }) => !dispatchError)
  return next?.correction === undefined ? next : undefined
}

const waitsForEdit = ({ dispatchError }: QueuedPrompt): boolean => dispatchError === UNSAVED
/** Tells if a prompt waits only until the agent's budget is raised or begins anew. */
export const waitsForBudget = ({ dispatchError }: QueuedPrompt): boolean => dispatchError === BUDGET_SPENT
/** Holds all prompts back after a turn has failed or was stopped. They wait until the person sends something. */
export const holdBack = (queue: readonly QueuedPrompt[], why: string): QueuedPrompt[] =>
  queue.map(prompt => ({
    ...prompt,
    dispatchError: waitsForEdit(prompt) ? why : (prompt.dispatchError ?? why),
  }))

function release(queue: readonly QueuedPrompt[], held: readonly QueuedPrompt[]): QueuedPrompt[] {
  return queue.map(prompt => {
    const { correction: _change, dispatchError: _why, ...rest } = prompt
    return held.includes(prompt) ? rest : prompt
  })
}
/** Releases the prompts that were held back after a failed or stopped turn, because the person has sent something again. */
export const releaseHeld = (
  queue: readonly QueuedPrompt[],
  isWanted: (prompt: QueuedPrompt) => boolean = () => true,
): QueuedPrompt[] => release(queue, listHeld(queue).filter(isWanted))
/**
 * Releases prompts that waited until an edit before them was saved or cancelled. Stops at the next prompt that is being edited.
 */
export const releaseAfterEdit = (queue: readonly QueuedPrompt[]): QueuedPrompt[] =>
  release(queue, beforeEdited(queue).filter(waitsForEdit))
/** Ends the editing of a prompt whose page was closed. If the person had typed changes, they are kept as a draft. */
export function closePrompt(prompt: QueuedPrompt): QueuedPrompt {
  const { correction, ...rest } = prompt
  return correction ? prompt : rest
}

/**
 * Removes a prompt from the queue because its turn has begun. Steering prompts that the last turn didn't take become ordinary
 * ones, as they would otherwise show below each new answer. A prompt that is being edited keeps its place.
 */
export const removeBegun = (queue: readonly QueuedPrompt[], begun: string): QueuedPrompt[] =>
  queue
    .filter(({ id }) => id !== begun)
    .map(prompt =>
      prompt.dispatchError && prompt.correction === undefined ? { ...prompt, kind: 'queue' } : prompt,
    )

/** Notes who stands for a prompt from now on: an agent that has changed it, or the person, who has changed or sent it. */
function sign({ isAgreed: _, ...prompt }: QueuedPrompt, agent: Origin | undefined): QueuedPrompt {
  if (agent) return { ...prompt, ...agent }
  if (!prompt.author) return prompt
  // The chain counts how many agents and automations have set each other off. The person's word ends it.
  const { chain: _chain, ...author } = { chain: undefined, ...prompt.author }
  return { ...prompt, author, isAgreed: true }
}

function find(queue: readonly QueuedPrompt[], id: string): { index: number; prompt: QueuedPrompt } {
  const index = queue.findIndex(prompt => prompt.id === id)
  const prompt = queue[index]
  if (!prompt) throw new Error('This prompt was already sent to the agent')
  return { index, prompt }
}
/** Stores the draft of an edited prompt. Null cancels the editing. */
export function correctPrompt(
  queue: readonly QueuedPrompt[],
  id: string,
  correction: string | null,
): QueuedPrompt[] {
  const { index, prompt } = find(queue, id)
  const { correction: _, ...rest } = prompt
  return queue.with(index, correction === null ? rest : { ...rest, correction })
}
/** Changes the queue for the person, or for the agent that `from` names. */
export function changeQueue(
  queue: readonly QueuedPrompt[],
  action: Exclude<QueueAction, { kind: 'restore' }>,
  storeFiles: StoreFiles,
  from?: Origin,
): QueuedPrompt[] {
  const { index, prompt } = find(queue, action.id)
  const isSent = action.kind === 'steer' || action.kind === 'resend'
  if (isSent && prompt.correction) throw new Error('It is being changed. Save that first.')
  const { correction: _change, ...signed } = sign(prompt, from)
  switch (action.kind) {
    case 'remove':
      return queue.toSpliced(index, 1)
    case 'steer': {
      const { dispatchError: _why, ...rest } = signed
      const steer: QueuedPrompt = { ...rest, kind: 'steer' }
      return putFirst(queue.with(index, steer), steer)
    }
    case 'resend': {
      const { dispatchError: _why, ...rest } = signed
      return queue.with(index, rest)
    }
    case 'move': {
      const others = queue.toSpliced(index, 1)
      if (action.beforeId === null) return [...others, prompt]
      const at = others.findIndex(({ id }) => id === action.beforeId)
      // If the prompt that was to follow has been sent meanwhile, this one becomes the next.
      return others.toSpliced(at < 0 ? others.findLastIndex(isSteer) + 1 : at, 0, prompt)
    }
    case 'edit': {
      const { displaySegments: _segments, ...rest } = signed
      return queue.with(index, { ...rest, text: action.text, modelText: null })
    }
    case 'update': {
      const { text, attachments, contexts, displaySegments, instructionText } = action
      const { displaySegments: _segments, ...rest } = signed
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
