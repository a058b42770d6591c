/*
 * Defines the messages between the app and an extension's frame, and checks what the frame sends.
 * `readFrameCall` checks the envelope of a call but leaves `args` as `unknown`, so the argument
 * readers have to check those separately. The readers refuse unexpected keys instead of ignoring
 * them.
 */
import type { ExtensionRailPart } from '@shared/contract/extensions.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

/** The place of a frame. Doesn't change during the frame's lifetime. */
export type ExtensionFrameContext =
  | { kind: 'pane'; paneId: string; instanceId: string; projectId: string | null }
  | { kind: 'rail'; railItemId: string; part: ExtensionRailPart }
  | { kind: 'setup' }
export interface ExtensionFrameVisibility {
  visible: boolean
  focused: boolean
}

export interface ExtensionFrameCall {
  id: number
  method: string
  args?: unknown
}
export type ExtensionFrameMessage =
  | { type: 'reply'; id: number; value: unknown }
  | { type: 'reply'; id: number; error: string }
  | { type: 'event'; subscriptionId: number; value: unknown }
  | { type: 'closed'; reason: string }

export const FRAME_LIMITS = { bytes: 262_144, calls: 16, subscriptions: 32 }
const MAX_METHOD = 64

export const SETUP_METHODS = [
  'beginSetup',
  'inspect',
  'stageValues',
  'stageSecret',
  'clearSecret',
  'createAccount',
  'renameAccount',
  'removeAccount',
  'setLinks',
  'validateRequest',
  'setReady',
  'abort',
] as const
export type SetupMethod = (typeof SETUP_METHODS)[number]

/**
 * Ids start at 1, so 0, negative numbers, fractions and unsafe integers are refused.
 */
export function isId(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 1
}
const utf8 = new TextEncoder()
/** Whether a message is small enough for a frame. One that can't be serialized isn't sent either. */
export function fitsFrameMessage(message: unknown): boolean {
  try {
    const text = JSON.stringify(message)
    // `JSON.stringify` returns undefined for undefined, a function or a symbol. Each UTF-16 code
    // unit needs at least one byte in UTF-8, so a text with more units than the limit can't fit.
    if (text === undefined || text.length > FRAME_LIMITS.bytes) return false
    // A code unit needs at most three bytes, so a text of up to 87,381 units fits without being
    // encoded. Only longer ones are measured exactly.
    return text.length * 3 <= FRAME_LIMITS.bytes || utf8.encode(text).length <= FRAME_LIMITS.bytes
  } catch {
    // `JSON.stringify` throws on circular references and BigInt values.
    return false
  }
}

/** Validates a call from the frame. An invalid call returns its id for the error reply, if it has one. */
export function readFrameCall(
  message: unknown,
): ExtensionFrameCall | { refused: number | null; isOversized: boolean } {
  const isOversized = !fitsFrameMessage(message)
  if (!isPlainRecord(message)) return { refused: null, isOversized }
  const { args, id, method, type, ...others } = message
  const isCall =
    type === 'call' &&
    isId(id) &&
    typeof method === 'string' &&
    method.length <= MAX_METHOD &&
    !Object.keys(others).length &&
    !isOversized
  // `args` is copied only if the message has that key, so the result doesn't gain an undefined
  // one.
  if (isCall) return { id, method, ...('args' in message && { args }) }
  // Less strict than `isId`: 0 or a negative integer is refused as a call, but still returned
  // here.
  return { refused: Number.isSafeInteger(id) ? (id as number) : null, isOversized }
}
/** The value of `name`, if it is the only argument. */
export function readOnlyArgument(args: unknown, name: string): unknown {
  const isOnly = isPlainRecord(args) && Object.keys(args).length === 1 && Object.hasOwn(args, name)
  return isOnly ? args[name] : undefined
}

export interface FrameRequest {
  id: string
  value: unknown
  projectId?: string
}
export function readFrameRequest(args: unknown): FrameRequest | null {
  // `value` must be present but may hold anything, even null, and it isn't checked further here.
  if (!isPlainRecord(args) || !Object.hasOwn(args, 'value')) return null
  const { id, projectId, value, ...others } = args
  if (typeof id !== 'string' || !id || id.length > 128 || Object.keys(others).length) return null
  if (projectId === undefined) return { id, value }
  return typeof projectId === 'string' ? { id, value, projectId } : null
}
