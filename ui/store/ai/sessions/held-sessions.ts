import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { shallowReactive, toRaw } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import type { AiAreaState } from '@/model/ai/state.ts'

/**
 * Updates the stored session field by field, so that effects that read only its status don't run for each piece of streamed text.
 * The session is shallowly reactive: lists inside must be replaced, not changed.
 */
export function holdSession(
  { aiSessions }: Pick<AiAreaState, 'aiSessions'>,
  key: string,
  next: PageAiSession,
): PageAiSession {
  const held = aiSessions[key]
  if (!held) return (aiSessions[key] = shallowReactive({ ...toRaw(next) }))
  if (toRaw(held) === toRaw(next)) return held
  dropFields(held, next)
  Object.assign(held, toRaw(next))
  return held
}
function dropFields(held: object, next: object): void {
  const fields = held as Record<string, unknown>
  for (const name of Object.keys(toRaw(held))) if (!Object.hasOwn(next, name)) delete fields[name]
}

/** Updates the stored summary of a thread field by field. Each event brings new objects, so fields are compared by content. */
export function holdSummary(
  { aiThreadSummaries }: Pick<AiAreaState, 'aiThreadSummaries'>,
  next: AiThreadSummary,
): void {
  const held = aiThreadSummaries[next.threadId]
  if (!held) {
    aiThreadSummaries[next.threadId] = shallowReactive({ ...toRaw(next) })
    return
  }
  dropFields(held, next)
  const old = toRaw(held) as unknown as Record<string, unknown>
  const changed = Object.entries(toRaw(next)).filter(
    ([name, value]) =>
      value !== old[name] &&
      (typeof value !== 'object' || JSON.stringify(value) !== JSON.stringify(old[name])),
  )
  Object.assign(held, Object.fromEntries(changed))
}

/** Returns the key of a stored session. If the session is no longer stored, returns the key of its thread. */
export function sessionKeyOf(
  { aiSessions }: Pick<AiAreaState, 'aiSessions'>,
  session: PageAiSession,
): string {
  const found = Object.keys(aiSessions).find(key => toRaw(aiSessions[key]) === toRaw(session))
  return found ?? `ai:${session.threadId}`
}
