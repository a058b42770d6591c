/*
 * Applies one agent event at a time to a session, changing the session's fields in place but
 * replacing turns and items. Content events go to the last turn, and only if it is the
 * assistant's, so a prompt has to add that turn first. Streamed text is held both in the turn's
 * segment and in the session's current fields, which are linked by the segment id. Weak maps keyed
 * by session hold what is needed for speed: which item list may be changed, the text since a
 * snapshot, and where tool calls are.
 */
import { newAttachmentId, newMessageId, newSegmentId } from './ids.ts'
import { isPlanApprovalPermission } from './plan-approval.ts'
import { carryQuestionAnswers, defaultQuestionAnswers, pendingQuestionKey } from './questions.ts'
import type { AiSessionEvent } from './session-events.ts'
import type {
  AiSession,
  AiToolCall,
  AiTurn,
  AiTurnItem,
  PendingInputKind,
  PendingPermission,
  PendingQuestion,
  TurnCompletionStats,
} from './session-records.ts'
import { pendingInputStatus, statusAfterResolution } from './session-status.ts'

type ToolEvent = Extract<AiSessionEvent, { kind: 'tool-start' | 'tool-complete' }>
/** Appends a streamed piece of text to the text so far. */
export type JoinText = (soFar: string, delta: string) => string

const plainJoin: JoinText = (soFar, delta) => soFar + delta

/** Adds the line break that some agents leave out between two messages. Only for display, not for stored texts. */
export const joinStreamedText: JoinText = (soFar, delta) =>
  /[.!?:)\]"`]$/.test(soFar) && /^[\p{Lu}`]/u.test(delta) ? `${soFar}\n${delta}` : soFar + delta

/**
 * Replaces a turn instead of changing it, because views, patches and snapshots share the same objects. Only the list of turns
 * belongs to the session.
 */
function updateTurn(session: AiSession, index: number, change: (turn: AiTurn) => AiTurn): void {
  // An index outside the list, such as -1 from a failed search, finds no turn and changes nothing.
  const turn = session.turns[index]
  if (turn) session.turns[index] = change(turn)
}
/**
 * If the last turn is the person's or a system one, the change isn't run and the event's content
 * is dropped.
 */
export function withLastAssistantTurn(session: AiSession, change: (turn: AiTurn) => AiTurn): void {
  if (session.turns.at(-1)?.role === 'assistant') updateTurn(session, session.turns.length - 1, change)
}

/**
 * Returns the same object when nothing was streaming, so finishing a turn twice doesn't replace
 * its items again.
 */
function finishItem(item: AiTurnItem): AiTurnItem {
  if (item.kind === 'text' || item.kind === 'reasoning')
    return item.segment.streaming ? { ...item, segment: { ...item.segment, streaming: false } } : item
  if (item.kind === 'tool' && item.call.streaming)
    return { ...item, call: { ...item.call, streaming: false } }
  return item
}
/**
 * The item list is new afterwards, so the next putItem copies it once more. The order stays, which
 * keeps the places known to findToolItem valid.
 */
export function finishTurnItems(turn: AiTurn): AiTurn {
  return { ...turn, streaming: false, items: turn.items.map(finishItem) }
}
/** Marks a turn that ended, successfully or not, as unread. */
export function noteUnread(session: AiSession): void {
  // A waiting question matters more than a finished turn, so its badge isn't overwritten. Archived
  // sessions get no badge.
  if (!session.archived && session.unreadBadge !== 'question') session.unreadBadge = 'completion'
}
/** Ends a turn early and marks its unfinished tool calls as cancelled. */
export function cutTurn(turn: AiTurn): AiTurn {
  // A null success means that no result came. It stays null, and the outcome tells that the call
  // was cancelled.
  const items = turn.items.map((item): AiTurnItem =>
    item.kind === 'tool' && item.call.success === null
      ? { ...item, call: { ...item.call, outcome: 'cancelled' } }
      : item,
  )
  return finishTurnItems({ ...turn, items })
}
/**
 * Both ids and both texts have to be reset together, because an id left behind would make
 * completeText look for a segment that may not be in the last turn.
 */
export function clearStreamingFields(session: AiSession): void {
  session.currentStreamingText = session.currentReasoningText = ''
  session.currentStreamingTextSegmentId = session.currentStreamingReasoningSegmentId = null
}

/**
 * Ignores case, hyphens, underscores and white space, so "Completed" and "DONE " both count as
 * finished.
 */
const isFinished = (status: string) =>
  ['done', 'completed'].includes(status.toLowerCase().replace(/[-_\s]/g, ''))
/**
 * The length is checked because every() is true for an empty list, which would add an empty
 * snapshot to the transcript.
 */
const isPlanComplete = ({ planEntries }: AiSession): boolean =>
  planEntries.length > 0 && planEntries.every(({ status }) => isFinished(status))
/**
 * Assigns a new list only if an entry goes, so an unaffected list remains the same object.
 */
export function dropCompletedPlanEntries(session: AiSession): void {
  if (session.planEntries.some(({ status }) => isFinished(status)))
    session.planEntries = session.planEntries.filter(({ status }) => !isFinished(status))
}
/** Moves a completed plan from the composer into the transcript. */
function snapshotCompletedPlan(session: AiSession): void {
  if (!isPlanComplete(session)) return
  // The snapshot takes over the old list, which is why the next line assigns a new one instead of
  // emptying it. The reset also means that a "done" after "turn-complete" adds no second snapshot.
  const snapshot = { id: newSegmentId(), entries: session.planEntries }
  session.planEntries = []
  withLastAssistantTurn(session, turn => ({
    ...turn,
    items: [...turn.items, { kind: 'plan-snapshot', snapshot }],
  }))
}

/**
 * The parts come last, so they can replace the defaults, even the new id.
 */
const newTurn = (role: AiTurn['role'], parts: Partial<AiTurn> = {}): AiTurn => ({
  id: newMessageId(),
  role,
  streaming: false,
  items: [],
  ...parts,
})

function appendCompactionTurn(session: AiSession, eventId: string, source: 'agent' | 'app'): void {
  // The event's id becomes the id of the turn, so a repeated event is recognized and ignored.
  if (session.turns.some(({ id }) => id === eventId)) return
  const duringAnswer = source === 'agent' && session.turns.at(-1)?.role === 'assistant'
  // The agent goes on after compacting its context, so its answer is split: the first part is
  // finished, then come the system turn and a new assistant turn for the rest. Without clearing
  // the fields, a following text-complete would search the new turn for the old segment and its
  // text would be lost.
  if (duringAnswer) {
    withLastAssistantTurn(session, finishTurnItems)
    clearStreamingFields(session)
  }
  session.turns.push(newTurn('system', { id: eventId }))
  if (duringAnswer) session.turns.push(newTurn('assistant', { streaming: true }))
}

/**
 * Lets text and reasoning share the same code, each with its own pair of session fields.
 */
const STREAMS = {
  text: { text: 'currentStreamingText', id: 'currentStreamingTextSegmentId' },
  reasoning: { text: 'currentReasoningText', id: 'currentStreamingReasoningSegmentId' },
} as const

function streamText(session: AiSession, kind: 'text' | 'reasoning', delta: string, join: JoinText): void {
  const fields = STREAMS[kind]
  withLastAssistantTurn(session, turn => {
    const last = turn.items.at(-1)
    // Only the last item is continued, and only if it is the open segment. Example: "Hel" and "lo"
    // become one segment "Hello", but if a tool call comes between them, "lo" starts a segment of
    // its own.
    if (last?.kind === kind && last.segment.id === session[fields.id]) {
      const text = (session[fields.text] = join(session[fields.text], delta))
      // Missing until noteSharedTurns is called, so sessions without snapshots collect nothing
      // here.
      const since = newTexts.get(session)
      if (since) since[kind] += delta
      return {
        ...turn,
        items: putItem(session, turn.items, turn.items.length - 1, {
          kind,
          segment: { ...last.segment, text },
        }),
      }
    }
    // The current text starts over with the new segment and doesn't include the earlier ones of
    // the turn.
    session[fields.text] = delta
    const id = (session[fields.id] = newSegmentId())
    return { ...turn, items: [...turn.items, { kind, segment: { id, text: delta, streaming: true } }] }
  })
}
function completeText(session: AiSession, kind: 'text' | 'reasoning', text: string): void {
  const fields = STREAMS[kind]
  const id = session[fields.id]
  withLastAssistantTurn(session, turn => {
    // No segment is open, as when the agent sends a text in one piece, so the whole text becomes a
    // finished item.
    if (id === null)
      return {
        ...turn,
        items: [...turn.items, { kind, segment: { id: newSegmentId(), text, streaming: false } }],
      }
    // The full text replaces the streamed one under the same id. All items are searched, because a
    // tool call may have been added after the segment.
    const items = turn.items.map(item =>
      item.kind === kind && item.segment.id === id ? { kind, segment: { id, text, streaming: false } } : item,
    )
    return { ...turn, items }
  })
  // Without this, a later complete text would overwrite this segment instead of adding its own.
  session[fields.text] = ''
  session[fields.id] = null
}

/** Updates a tool call. Fields missing in the event keep their values. */
function mergeCall(call: AiToolCall, event: ToolEvent): AiToolCall {
  // An empty input or list counts as missing and keeps the earlier value. An empty displayInput,
  // however, does replace the old one.
  return {
    ...call,
    input: event.input || call.input,
    displayInput: event.displayInput ?? call.displayInput,
    kind: event.toolKind ?? call.kind,
    locations: event.locations?.length ? event.locations : call.locations,
    diffs: event.diffs?.length ? event.diffs : call.diffs,
    ...(event.exitCode !== undefined && { terminalExitCode: event.exitCode }),
    ...(event.images?.length && { images: event.images }),
    ...(event.findings?.length && { findings: event.findings }),
  }
}
/** For sessions with snapshots, the list of items created since the last one. Only that list may be changed in place. */
const ownItems = new WeakMap<AiSession, readonly AiTurnItem[] | null>()
/**
 * Called after a snapshot, which shares the session's turns. The next change copies a list once, and further ones change the
 * copy.
 */
export function noteSharedTurns(session: AiSession): void {
  // Null means that snapshots are in use but the current list is shared. A session without an
  // entry has had no snapshot.
  ownItems.set(session, null)
  newTexts.set(session, { text: '', reasoning: '' })
}
/** Text written since the last snapshot. Finding it by comparison would copy a long answer each time. */
const newTexts = new WeakMap<AiSession, Record<'text' | 'reasoning', string>>()
/**
 * Undefined if the session has had no snapshot, which is different from an empty text.
 */
export const textSinceSnapshot = (session: AiSession, kind: 'text' | 'reasoning'): string | undefined =>
  newTexts.get(session)?.[kind]
/** Copies with `slice`, because spread and `with` take many times as long for thousands of items. */
function putItem(session: AiSession, items: AiTurnItem[], index: number, item: AiTurnItem): AiTurnItem[] {
  // After a snapshot the first change copies the list and records the copy, and later changes to
  // that copy happen in place. Sessions without snapshots have no record, so each change copies.
  // Changing a list that isn't recorded would alter a snapshot that was already handed out.
  const own = ownItems.get(session)
  const changed = own === items ? items : items.slice()
  // An index equal to the length appends the item.
  changed[index] = item
  if (own !== undefined) ownItems.set(session, changed)
  return changed
}

/** Index of each tool call in the running turn, because nearly every event refers to a call and a turn may have thousands. */
const callPlaces = new WeakMap<AiSession, { turnId: string; read: number; places: Map<string, number> }>()
/**
 * Returns the item's index, or -1 for an unknown call. Places are remembered between events and
 * only items added since are read: with 1000 items read and one new, a lookup reads one.
 */
function findToolItem(
  session: AiSession,
  { id, items }: Pick<AiTurn, 'id' | 'items'>,
  callId: string,
): number {
  let known = callPlaces.get(session)
  // Another turn or a list that became shorter makes the remembered places useless, so reading
  // starts again from 0.
  if (known?.turnId !== id || known.read > items.length) {
    known = { turnId: id, read: 0, places: new Map() }
    callPlaces.set(session, known)
  }
  for (; known.read < items.length; known.read++) {
    const item = items[known.read]!
    if (item.kind === 'tool') known.places.set(item.call.id, known.read)
  }
  const index = known.places.get(callId) ?? -1
  const item = items[index]
  // The place is checked against the item itself before it is used, since items may have moved
  // without the list getting shorter.
  if (index < 0 || (item?.kind === 'tool' && item.call.id === callId)) return index
  // A prompt that was added to the turn has divided it, so the calls that still run have other places now.
  callPlaces.delete(session)
  // This runs at most once more, because the places are now read from these very items and must
  // match.
  return findToolItem(session, { id, items }, callId)
}

/**
 * Adds the call, or updates it if the agent reports the same id again with more details. An update
 * doesn't touch the start time or the result.
 */
function startTool(
  session: AiSession,
  turn: AiTurn,
  event: Extract<AiSessionEvent, { kind: 'tool-start' }>,
): AiTurn {
  const index = findToolItem(session, turn, event.toolId)
  // For an unknown call the index is -1, which gives undefined here and makes the item go to the
  // end below.
  const known = turn.items[index]
  const before: AiToolCall =
    known?.kind === 'tool'
      ? known.call
      : {
          id: event.toolId,
          name: event.toolName,
          input: event.input ?? '',
          displayInput: null,
          output: null,
          success: null,
          streaming: true,
          kind: null,
          locations: [],
          diffs: [],
          ...(event.atMs !== undefined && { startedAtMs: event.atMs }),
        }
  // The name and output are kept unless the event brings new ones; an empty name doesn't erase the
  // known one.
  const call: AiToolCall = {
    ...mergeCall(before, event),
    name: event.toolName || before.name,
    ...(event.displayName && { displayName: event.displayName }),
    ...(event.output !== undefined && { output: event.output }),
  }
  const item: AiTurnItem = { kind: 'tool', call }
  return { ...turn, items: putItem(session, turn.items, known ? index : turn.items.length, item) }
}
/**
 * Sets the start time to that of the event which resolved a request, replacing the one from
 * tool-start. An unknown call is left alone.
 */
function restartTool(session: AiSession, { atMs, toolId }: { toolId: string; atMs: number }): void {
  withLastAssistantTurn(session, turn => {
    const index = findToolItem(session, turn, toolId)
    const known = turn.items[index]
    if (known?.kind !== 'tool') return turn
    const call = { ...known.call, startedAtMs: atMs }
    return { ...turn, items: putItem(session, turn.items, index, { kind: 'tool', call }) }
  })
}
/**
 * Finishes a call that tool-start added. Without such a call the turn stays as it is, but
 * questions with this id are still removed.
 */
function completeTool(session: AiSession, event: Extract<AiSessionEvent, { kind: 'tool-complete' }>): void {
  withLastAssistantTurn(session, turn => {
    const index = findToolItem(session, turn, event.toolId)
    const known = turn.items[index]
    if (known?.kind !== 'tool') return turn
    const call: AiToolCall = {
      ...mergeCall(known.call, event),
      output: event.output,
      success: event.success,
      streaming: false,
      ...(event.outcome && { outcome: event.outcome }),
      ...(event.atMs !== undefined && { completedAtMs: event.atMs }),
    }
    return { ...turn, items: putItem(session, turn.items, index, { kind: 'tool', call }) }
  })
  // askQuestion stores the request id as toolId, so a question goes here when its request id
  // equals the id of the call.
  dropQuestions(session, ({ toolId }) => toolId === event.toolId)
}

function dropQuestions(session: AiSession, isGone: (question: PendingQuestion) => boolean): void {
  // Most calls have no question. Returning early keeps their completion from setting the session's
  // status anew.
  if (!session.pendingQuestions.some(isGone)) return
  session.pendingQuestions = session.pendingQuestions.filter(question => !isGone(question))
  session.status = pendingInputStatus(session)
}
/** Adds an entry, or replaces the one that it repeats. */
function upsert<T>(list: readonly T[], entry: T, isSame: (known: T) => boolean): T[] {
  const index = list.findIndex(isSame)
  return index < 0 ? [...list, entry] : list.with(index, entry)
}
/**
 * Called after the request is stored. An archived session waits as well, but shows no badge.
 */
function awaitInput(session: AiSession): void {
  session.status = 'awaiting-input'
  if (!session.archived) session.unreadBadge = 'question'
}

/**
 * A source other than "tool" or "workaround" is stored as "elicitation", and only questions with
 * that source are removed by question-complete. If the request is repeated, answers given so far
 * are carried over before the old entry is replaced.
 */
function askQuestion(session: AiSession, event: Extract<AiSessionEvent, { kind: 'question-request' }>): void {
  const { requestId, questions, source, subagentSessionId, toolCallId, createdAtMs } = event
  const question: PendingQuestion = {
    toolId: requestId,
    requestId,
    source: source === 'tool' || source === 'workaround' ? source : 'elicitation',
    message: event.message ?? null,
    questions,
    answers: event.answers ? { ...event.answers } : defaultQuestionAnswers(questions),
    ...(subagentSessionId && { subagentSessionId }),
    ...(toolCallId && { toolCallId }),
    ...(createdAtMs !== undefined && { createdAtMs }),
  }
  const isSame = (known: PendingQuestion) => pendingQuestionKey(known) === requestId
  const known = session.pendingQuestions.find(isSame)
  if (known)
    question.answers = carryQuestionAnswers(known.answers, known.questions, questions, question.answers)
  session.pendingQuestions = upsert(session.pendingQuestions, question, isSame)
  awaitInput(session)
}
/**
 * Stores the event without its kind. An explicit planApproval in the event is used as it is;
 * otherwise the request's texts decide, and the result is kept for resolvePendingInput.
 */
function askPermission(
  session: AiSession,
  { kind: _, ...event }: Extract<AiSessionEvent, { kind: 'permission-request' }>,
): void {
  const permission: PendingPermission = {
    ...event,
    toolContent: event.toolContent ?? null,
    detail: event.detail ?? null,
    planApproval: isPlanApprovalPermission({ ...event, toolContent: event.toolContent ?? null }),
  }
  session.pendingPermissions = upsert(
    session.pendingPermissions,
    permission,
    ({ requestId }) => requestId === event.requestId,
  )
  awaitInput(session)
}

export function resolvePendingInput(
  session: AiSession,
  kind: PendingInputKind,
  requestId: string,
  reason: string,
): void {
  const { pendingPermissions, pendingPlan } = session
  let approvesPlan = false
  if (kind === 'permission') {
    // Looked up in the list from before the removal, since the request's planApproval flag is gone
    // afterwards.
    approvesPlan = pendingPermissions.some(known => known.requestId === requestId && known.planApproval)
    session.pendingPermissions = pendingPermissions.filter(known => known.requestId !== requestId)
  } else if (kind === 'question') {
    session.pendingQuestions = session.pendingQuestions.filter(
      question => pendingQuestionKey(question) !== requestId,
    )
  } else if (pendingPlan?.toolId === requestId) {
    // A pending plan is identified by its toolId, which plan-request fills with the request id. An
    // outdated id leaves the plan in place.
    approvesPlan = true
    session.pendingPlan = null
  }
  // Must come after the removals, because the status is worked out from the session. The last
  // argument is true only for an accepted plan, not for other accepted permissions.
  session.status = statusAfterResolution(session, reason, reason === 'accepted' && approvesPlan)
}

function applyTurnStats(
  session: AiSession,
  { kind: _, turnId, ...stats }: Extract<AiSessionEvent, { kind: 'turn-stats' }>,
): void {
  // Without a turn id, the stats go to the last assistant turn, even if other turns follow it.
  const index = session.turns.findLastIndex(
    ({ role, id }) => role === 'assistant' && (!turnId || id === turnId),
  )
  // Stops if no turn was found or if it is still streaming, so stats have to come after the event
  // that finishes the turn.
  if (session.turns[index]?.streaming !== false) return
  const { toolCallsDurationMs, thinkingDurationMs, messageGenerationDurationMs } = stats
  // If one duration is known, all three are written with 0 for the others: thinking of 300 gives
  // 0, 300 and 0. If none is known, the fields are left out, so "not measured" differs from zero.
  const phases = [toolCallsDurationMs, thinkingDurationMs, messageGenerationDurationMs]
  const completionStats: TurnCompletionStats = {
    durationMs: stats.durationMs ?? 0,
    inputTokens: stats.inputTokens ?? 0,
    outputTokens: stats.outputTokens ?? 0,
    costUsd: stats.costUsd ?? 0,
    completedAtMs: stats.completedAtMs ?? 0,
    ...(phases.some(phase => phase !== undefined) && {
      toolCallsDurationMs: toolCallsDurationMs ?? 0,
      thinkingDurationMs: thinkingDurationMs ?? 0,
      messageGenerationDurationMs: messageGenerationDurationMs ?? 0,
    }),
    ...(stats.provider && { provider: stats.provider }),
    ...(stats.model && { model: stats.model }),
    ...(stats.modelName && { modelName: stats.modelName }),
  }
  updateTurn(session, index, turn => ({ ...turn, completionStats }))
}

/**
 * These are totals that replace the old values, unlike the amounts in turn-complete, which are
 * added. With 100 stored, 150 gives 150, and a reported 0 is taken over too. Missing values change
 * nothing.
 */
function applyUsage(session: AiSession, usage: Extract<AiSessionEvent, { kind: 'usage-update' }>): void {
  session.contextUsedTokens = usage.usedTokens ?? session.contextUsedTokens
  session.contextSize = usage.contextSize ?? session.contextSize
  session.totalInputTokens = usage.inputTokens ?? session.totalInputTokens
  session.totalOutputTokens = usage.outputTokens ?? session.totalOutputTokens
  session.totalThoughtTokens = usage.thoughtTokens ?? session.totalThoughtTokens
  session.totalCachedReadTokens = usage.cachedReadTokens ?? session.totalCachedReadTokens
  session.totalCachedWriteTokens = usage.cachedWriteTokens ?? session.totalCachedWriteTokens
  session.totalCostUsd = usage.costUsd ?? session.totalCostUsd
}

/** Adds the person's prompt and an empty answer. */
function appendPrompt(session: AiSession, event: Extract<AiSessionEvent, { kind: 'user-prompt' }>): void {
  const { text, attachments, submittedAtMs } = event
  // The empty assistant turn has to be last, because the following events write into the last
  // turn. Attachments keep their path but not their content, which keeps file data out of the
  // transcript.
  session.turns.push(
    newTurn('user', {
      mode: event.mode === 'plan' ? 'plan' : 'agent',
      ...(submittedAtMs !== undefined && { submittedAtMs }),
      items: [
        { kind: 'text', segment: { id: newSegmentId(), text, streaming: false } },
        ...attachments.map(({ kind, name, mimeType, size, path }): AiTurnItem => ({
          kind: 'attachment',
          attachment: {
            id: newAttachmentId(),
            kind,
            name,
            mimeType,
            size,
            path: path ?? null,
            dataBase64: null,
            previewUrl: null,
          },
        })),
      ],
    }),
    newTurn('assistant'),
  )
}

/** Applies an event to the session, which is changed in place. */
export function reduceSessionEvent(session: AiSession, event: AiSessionEvent, join = plainJoin): void {
  switch (event.kind) {
    case 'authenticating':
      session.status = 'authenticating'
      return
    case 'init':
      session.cliSessionId = event.sessionId
      session.status = 'streaming'
      return
    case 'context-restored':
      // An unknown mode is ignored and the earlier one stays.
      if (event.mode === 'resumed' || event.mode === 'replayed' || event.mode === 'fresh')
        session.recoveredContextMode = event.mode
      return
    case 'context-compacted':
      return appendCompactionTurn(session, event.eventId, event.source)
    case 'user-prompt':
      return appendPrompt(session, event)
    case 'text-delta':
      return streamText(session, 'text', event.text, join)
    case 'reasoning-delta':
      // Reasoning is joined without the caller's function, so no line breaks are put into it.
      return streamText(session, 'reasoning', event.text, plainJoin)
    case 'text-complete':
      return completeText(session, 'text', event.text)
    case 'reasoning-complete':
      return completeText(session, 'reasoning', event.text)
    case 'tool-start':
      return withLastAssistantTurn(session, turn => startTool(session, turn, event))
    case 'tool-complete':
      return completeTool(session, event)
    case 'question-request':
      return askQuestion(session, event)
    case 'question-complete':
      return dropQuestions(
        session,
        ({ source, questions }) =>
          source === 'elicitation' && questions.some(({ id }) => id === event.elicitationId),
      )
    case 'plan-request': {
      const { requestId: toolId, planText, allowedPrompts, recoverable = false } = event
      // There is one pending plan at a time, so a new request replaces the one before.
      session.pendingPlan = { toolId, planText, recoverable, ...(allowedPrompts && { allowedPrompts }) }
      return awaitInput(session)
    }
    case 'permission-request':
      return askPermission(session, event)
    case 'pending-input-resolved':
      if (event.begins) restartTool(session, event.begins)
      return resolvePendingInput(session, event.inputKind, event.requestId, event.reason)
    case 'turn-complete':
      // These are the amounts of this turn, so they are added to the totals.
      session.totalInputTokens += event.inputTokens
      session.totalOutputTokens += event.outputTokens
      session.totalCostUsd += event.costUsd
      withLastAssistantTurn(session, finishTurnItems)
      return snapshotCompletedPlan(session)
    case 'error':
      // Requests that are still pending are not removed here, and the turn keeps what was received
      // so far.
      session.status = 'error'
      session.error = event.message
      session.turnStartedAtMs = null
      withLastAssistantTurn(session, finishTurnItems)
      return noteUnread(session)
    case 'done':
      // Set first, because the check for the unread badge below depends on it.
      session.status = pendingInputStatus(session)
      // This cost is a total and replaces the sum. A cost of 0 counts as unknown and keeps the
      // earlier one.
      session.totalCostUsd = event.costUsd || session.totalCostUsd
      withLastAssistantTurn(session, finishTurnItems)
      snapshotCompletedPlan(session)
      // A turn that was cancelled, or that left a request open, isn't reported as completed.
      if (event.reason !== 'cancelled' && session.status === 'ready') noteUnread(session)
      return
    case 'plan-update':
      session.planEntries = event.entries
      return
    case 'mode-update':
      // Agents may have modes of their own; such ids leave the session's mode as it was.
      if (event.modeId === 'agent' || event.modeId === 'plan') session.mode = event.modeId
      return
    case 'config-options-update':
      session.configOptions = event.configOptions
      return
    case 'available-commands-update':
      session.availableCommands = event.availableCommands
      return
    case 'turn-stats':
      return applyTurnStats(session, event)
    case 'usage-update':
      return applyUsage(session, event)
    // Other code handles these events.
    case 'subagent':
    case 'subagent-update':
    case 'session-message':
    case 'agent-notification':
    case 'client-tool-call':
    case 'client-tool-ended':
  }
}
