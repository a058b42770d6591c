/*
 * Computes and applies the changes between two revisions of a session view, so that a reader can
 * follow it without getting all of it again. On the writing side, `snapshotView` keeps the state
 * last sent and `diffSessionViews` compares it with the current one by identity, so a turn, item
 * or field must be replaced by a new object to be noticed. On the reading side, `applyPatchToView`
 * checks epoch and revision and runs the operations in order on a copy. If one doesn't fit, it
 * asks for the full view and the held one stays in use.
 */
import { noteSharedTurns, textSinceSnapshot } from './reduce-session-event.ts'
import type { AiSessionView, AiSubagent, AiTurn, AiTurnItem } from './session-records.ts'

/**
 * The operations of a patch run in order, so an index refers to the view as the earlier ones have
 * left it. An index equal to the length appends.
 */
export type AiViewPatchOp =
  | { kind: 'upsertTurn'; index: number; turn: AiTurn }
  /** A single item, because a long turn may have hundreds of tool calls. */
  | { kind: 'upsertItem'; turnIndex: number; index: number; item: AiTurnItem }
  /** Completes a text with its last piece. The reader has the rest, which may be very long. */
  | { kind: 'finishText'; turnIndex: number; index: number; text: string }
  /** Changes fields of a turn without sending its items. */
  | { kind: 'updateTurn'; index: number; fields: Partial<AiTurn>; removed: string[] }
  | { kind: 'upsertSubagent'; index: number; child: AiSubagent }
  | { kind: 'truncateTurns'; len: number }
  | { kind: 'appendStreaming'; text?: string; reasoning?: string }
  | {
      /**
       * Replaces all four streaming fields at once, for changes that appending can't express, such
       * as a new segment or a text that is cleared on completion.
       */
      kind: 'setStreaming'
      text: string
      textSegmentId: string | null
      reasoning: string
      reasoningSegmentId: string | null
    }
  | { kind: 'setFields'; fields: Partial<AiSessionView> }
  | { kind: 'removeFields'; keys: string[] }

/** The changes from `baseRevision` to `revision`. */
export interface AiViewPatch {
  threadId: string
  /**
   * Revisions can be compared only within one epoch.
   */
  viewEpoch: number
  baseRevision: number
  revision: number
  ops: AiViewPatchOp[]
}

type Numbered = { revision?: number; viewEpoch?: number }

export function shouldReplaceSessionView(held: Numbered | null | undefined, incoming: Numbered): boolean {
  if (!held || (held.viewEpoch ?? 0) !== (incoming.viewEpoch ?? 0)) return true
  // Comparing with NaN or undefined gives false, so without this line such a view would never
  // replace the held one.
  if (!Number.isFinite(incoming.revision)) return true
  return incoming.revision! > (held.revision ?? -1)
}

/**
 * The length itself is allowed, for appending. With 2 entries, 0 to 2 are valid, while 3 would
 * leave a hole.
 */
const isValidIndex = (index: number, length: number) =>
  Number.isInteger(index) && index >= 0 && index <= length

/** Appends to the text item that is being written. The turn is copied, because older views may share it. */
function growSegment(
  view: AiSessionView,
  kind: 'text' | 'reasoning',
  id: string | null,
  delta: string,
): void {
  const turn = view.turns.at(-1)
  if (!turn || !id || !delta) return
  // Searches from the end, because other items such as tool calls may follow the segment. If it
  // isn't found, -1 leads to an undefined item and nothing is changed here.
  const index = turn.items.findLastIndex(item => item.kind === kind && item.segment.id === id)
  const item = turn.items[index]
  if (item?.kind !== kind) return
  const segment = { ...item.segment, text: item.segment.text + delta }
  view.turns[view.turns.length - 1] = { ...turn, items: turn.items.with(index, { kind, segment }) }
}

/** Copies a turn before its first change. */
function ownTurn(view: AiSessionView, index: number, own: Set<AiTurn>): AiTurn {
  // The caller must have checked that the turn exists. `own` remembers the copies, so a patch with
  // many items for one turn copies it once; `items` is copied too, because entries are assigned in
  // place.
  const turn = view.turns[index]!
  if (own.has(turn)) return turn
  const copy = (view.turns[index] = { ...turn, items: turn.items.slice() })
  own.add(copy)
  return copy
}

/** Changes the view in place, but copies its turns, except those in `own`. False when the operation doesn't fit the view. */
export function applyAiSessionViewPatch(
  view: AiSessionView,
  op: AiViewPatchOp,
  own = new Set<AiTurn>(),
): boolean {
  // The operations before a refused one have already changed the view, so a caller that gets false
  // must drop it.
  switch (op.kind) {
    case 'upsertTurn':
      if (!isValidIndex(op.index, view.turns.length)) return false
      // Not added to `own`, so a later operation on its items copies the turn instead of changing
      // the patch's object.
      view.turns[op.index] = op.turn
      return true
    case 'upsertItem': {
      const turn = view.turns[op.turnIndex]
      if (!turn || !isValidIndex(op.index, turn.items.length)) return false
      ownTurn(view, op.turnIndex, own).items[op.index] = op.item
      return true
    }
    case 'finishText': {
      const item = view.turns[op.turnIndex]?.items[op.index]
      if (item?.kind !== 'text' && item?.kind !== 'reasoning') return false
      // A new segment, because older views may still show the old one.
      const segment = { ...item.segment, text: item.segment.text + op.text, streaming: false }
      ownTurn(view, op.turnIndex, own).items[op.index] = { kind: item.kind, segment }
      return true
    }
    case 'updateTurn': {
      const turn = view.turns[op.index]
      if (!turn) return false
      // The new turn shares `items` with the old one. It isn't in `own`, so a later `upsertItem`
      // copies the items before writing to them.
      const changed = { ...turn, ...op.fields } as unknown as Record<string, unknown>
      for (const key of op.removed) delete changed[key]
      view.turns[op.index] = changed as unknown as AiTurn
      return true
    }
    case 'upsertSubagent': {
      // Copied here because `snapshotView` copies only the list of turns.
      const subagents = [...(view.subagents ?? [])]
      if (!isValidIndex(op.index, subagents.length)) return false
      subagents[op.index] = op.child
      view.subagents = subagents
      return true
    }
    case 'truncateTurns':
      // Setting a greater length would add empty places to the list.
      if (op.len < view.turns.length) view.turns.length = op.len
      return true
    case 'appendStreaming': {
      const { text = '', reasoning = '' } = op
      // The text being written is held twice, as running text of the view and in its item, so both
      // grow. The item is found by the segment id already held, which is why this must run before
      // `setStreaming` changes the ids.
      view.currentStreamingText += text
      view.currentReasoningText += reasoning
      growSegment(view, 'text', view.currentStreamingTextSegmentId, text)
      growSegment(view, 'reasoning', view.currentStreamingReasoningSegmentId, reasoning)
      return true
    }
    case 'setStreaming':
      view.currentStreamingText = op.text
      view.currentStreamingTextSegmentId = op.textSegmentId
      view.currentReasoningText = op.reasoning
      view.currentStreamingReasoningSegmentId = op.reasoningSegmentId
      return true
    case 'setFields':
      Object.assign(view, op.fields)
      return true
    case 'removeFields':
      for (const key of op.keys) delete (view as unknown as Record<string, unknown>)[key]
      return true
    default:
      // An unknown operation is refused rather than skipped, so the reader gets the full view
      // instead of one that lacks a change.
      return false
  }
}

/** A copy that later changes of `view` don't affect. */
export function snapshotView(view: AiSessionView): AiSessionView {
  // The turns themselves stay shared, which makes the copy cheap and lets the diff skip unchanged
  // ones. It holds only while shared turns are copied before they are changed.
  noteSharedTurns(view)
  return { ...view, turns: [...view.turns] }
}

export function applyPatchToView(
  held: AiSessionView | null | undefined,
  patch: AiViewPatch,
): AiSessionView | 'stale' | 'needs-full' {
  if (!held || (held.viewEpoch ?? 0) !== patch.viewEpoch) return 'needs-full'
  const revision = held.revision ?? -1
  // Comes before the check of the base. With revision 5 held, a patch from 4 to 5 brings nothing
  // new and is stale, but one from 6 to 7 leaves a gap and needs the full view.
  if (patch.revision <= revision) return 'stale'
  if (revision !== patch.baseRevision) return 'needs-full'
  const view = snapshotView(held)
  const own = new Set<AiTurn>()
  // Stops at the first operation that doesn't fit. The half-changed copy is dropped, and `held` is
  // untouched.
  if (!patch.ops.every(op => applyAiSessionViewPatch(view, op, own))) return 'needs-full'
  view.revision = patch.revision
  return view
}

const STREAMING_FIELDS = [
  'currentStreamingText',
  'currentStreamingTextSegmentId',
  'currentReasoningText',
  'currentStreamingReasoningSegmentId',
] as const
/** Fields that are changed by their own operations or by the patch itself. */
const HANDLED_FIELDS = new Set<string>([...STREAMING_FIELDS, 'turns', 'subagents', 'revision', 'viewEpoch'])

/** The text added to the segment that both views are writing, if the item hasn't changed otherwise. */
function appendedText(
  before: AiSessionView,
  after: AiSessionView,
  was: AiTurnItem | undefined,
  item: AiTurnItem,
): { kind: 'text' | 'reasoning'; delta: string } | null {
  if ((item.kind !== 'text' && item.kind !== 'reasoning') || was?.kind !== item.kind) return null
  const [text, id] =
    item.kind === 'text'
      ? (['currentStreamingText', 'currentStreamingTextSegmentId'] as const)
      : (['currentReasoningText', 'currentStreamingReasoningSegmentId'] as const)
  const { segment } = item
  // The reader finds the item by the id it holds, so the segment must be the current one both
  // before and after. A change of `streaming` is left to `finishText`.
  const isSameSegment =
    before[id] === segment.id &&
    after[id] === segment.id &&
    was.segment.id === segment.id &&
    was.segment.streaming === segment.streaming
  if (!isSameSegment) return null
  const { text: old } = was.segment
  const known = textSinceSnapshot(after, item.kind)
  // If the lengths add up, the noted text is taken as the addition, which saves comparing a long
  // text from its start.
  const isKnown = known !== undefined && old.length + known.length === segment.text.length
  const delta = isKnown ? known : segment.text.slice(old.length)
  // One operation grows both the item and the running text, so both must have grown equally. From
  // "Some " to "Some more." the addition is "more.", and 5 + 5 = 10 must be the new length of the
  // running text.
  const fits =
    (isKnown || segment.text.startsWith(old)) && before[text].length + delta.length === after[text].length
  return fits ? { kind: item.kind, delta } : null
}

/** The last piece of a text that has just been completed. */
function lastPiece(was: AiTurnItem | undefined, item: AiTurnItem): string | null {
  if ((item.kind !== 'text' && item.kind !== 'reasoning') || was?.kind !== item.kind) return null
  const [old, now] = [was.segment, item.segment]
  const isEnd = old.id === now.id && old.streaming && !now.streaming && now.text.startsWith(old.text)
  // Empty if the text was completed unchanged. That is a result too, so the caller compares with
  // null.
  return isEnd ? now.text.slice(old.text.length) : null
}

/** Changes of a turn except for its items; null when there are none. */
function diffTurnFields(was: AiTurn, turn: AiTurn, index: number): AiViewPatchOp | null {
  const [old, now] = [was, turn] as unknown as [Record<string, unknown>, Record<string, unknown>]
  const isOther = (key: string) => key !== 'items' && old[key] !== now[key]
  const changed = Object.keys(now).filter(key => isOther(key) && now[key] !== undefined)
  // A field that became undefined is listed by name, because JSON would drop it from `fields`.
  const removed = Object.keys(old).filter(key => isOther(key) && now[key] === undefined)
  if (!changed.length && !removed.length) return null
  const fields = Object.fromEntries(changed.map(key => [key, now[key]])) as Partial<AiTurn>
  return { kind: 'updateTurn', index, fields, removed }
}

/**
 * The operations between two states of a thread. Turns, items and fields are compared by identity, so the cost doesn't grow with
 * the length of the conversation.
 */
export function diffSessionViews(before: AiSessionView, after: AiSessionView): AiViewPatchOp[] {
  const ops: AiViewPatchOp[] = []
  const grown = { text: '', reasoning: '' }
  // The append runs first and reaches only the reader's last turn, so it can be used only if the
  // number of turns is the same. With 3 turns before and 4 after, this is -1 and grown texts are
  // sent as whole items.
  const last = before.turns.length === after.turns.length ? after.turns.length - 1 : -1
  if (after.turns.length < before.turns.length) ops.push({ kind: 'truncateTurns', len: after.turns.length })
  for (const [index, turn] of after.turns.entries()) {
    const was = before.turns[index]
    if (was === turn) continue
    // No operation removes items, so a turn that has lost some is sent whole, as is a new one or
    // one with another id.
    if (!was || was.id !== turn.id || was.items.length > turn.items.length) {
      ops.push({ kind: 'upsertTurn', index, turn })
      continue
    }
    const fields = diffTurnFields(was, turn, index)
    if (fields) ops.push(fields)
    for (let place = 0; place < turn.items.length; place++) {
      const item = turn.items[place]!
      if (was.items[place] === item) continue
      const more = index === last ? appendedText(before, after, was.items[place], item) : null
      const text = lastPiece(was.items[place], item)
      if (more) grown[more.kind] = more.delta
      else if (text !== null) ops.push({ kind: 'finishText', turnIndex: index, index: place, text })
      else ops.push({ kind: 'upsertItem', turnIndex: index, index: place, item })
    }
  }
  // Comes first, because it applies to the last turn before new ones are added.
  if (grown.text || grown.reasoning) ops.unshift({ kind: 'appendStreaming', ...grown })
  // Whether the append alone brings the reader to the new streaming fields. When 5004 characters
  // are cleared on completion, 5004 + 0 isn't 0, so `setStreaming` follows.
  const isTold =
    before.currentStreamingText.length + grown.text.length === after.currentStreamingText.length &&
    before.currentReasoningText.length + grown.reasoning.length === after.currentReasoningText.length &&
    before.currentStreamingTextSegmentId === after.currentStreamingTextSegmentId &&
    before.currentStreamingReasoningSegmentId === after.currentStreamingReasoningSegmentId
  if (!isTold)
    ops.push({
      kind: 'setStreaming',
      text: after.currentStreamingText,
      textSegmentId: after.currentStreamingTextSegmentId,
      reasoning: after.currentReasoningText,
      reasoningSegmentId: after.currentStreamingReasoningSegmentId,
    })

  // No operation shortens this list, so a shorter one is sent whole.
  if (after.subagents.length < before.subagents.length)
    ops.push({ kind: 'setFields', fields: { subagents: after.subagents } })
  else
    for (const [index, child] of after.subagents.entries())
      if (before.subagents[index] !== child) ops.push({ kind: 'upsertSubagent', index, child })

  const [old, now] = [before, after] as unknown as Record<string, unknown>[] as [
    Record<string, unknown>,
    Record<string, unknown>,
  ]
  const changed = Object.keys(now).filter(
    key => !HANDLED_FIELDS.has(key) && now[key] !== undefined && now[key] !== old[key],
  )
  if (changed.length)
    ops.push({ kind: 'setFields', fields: Object.fromEntries(changed.map(key => [key, now[key]])) })
  // Undefined counts as absent here as well, since such a value wouldn't survive JSON.
  const gone = Object.keys(old).filter(key => old[key] !== undefined && now[key] === undefined)
  if (gone.length) ops.push({ kind: 'removeFields', keys: gone })
  return ops
}
