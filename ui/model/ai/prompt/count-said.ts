import type { AiSession } from '@shared/ai/session-records.ts'

/** Counts how often a prompt with this text was sent to a thread or is queued in it. */
export const countSaid = (
  { queuedPrompts, turns }: Pick<AiSession, 'queuedPrompts' | 'turns'>,
  text: string,
): number =>
  queuedPrompts.filter(prompt => prompt.text === text).length +
  turns.filter(
    ({ items, role }) =>
      role === 'user' && items.some(item => item.kind === 'text' && item.segment.text === text),
  ).length
