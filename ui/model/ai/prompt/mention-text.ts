import type { MentionTarget } from '@shared/ai/prompt-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

/** Reads the target of a stored mention; null if it is invalid, for example because an older version stored it. */
export function normalizeMentionTarget(value: unknown): MentionTarget | null {
  if (value === 'orvo') return value
  if (!isPlainRecord(value)) return null
  const { agentId, thread, file } = value
  if (typeof agentId === 'string' && agentId) return { agentId }
  if (typeof thread === 'string' && thread) return { thread }
  return typeof file === 'string' && file ? { file } : null
}
export function formatMentionText(target: MentionTarget, label = ''): string {
  if (target === 'orvo') return '@orvo'
  if ('file' in target) return `@${target.file}`
  const id = 'agentId' in target ? target.agentId : target.thread
  return `@${(label || id).replace(/^@/, '')}`
}
