import type { AiSession } from '@shared/ai/session-records.ts'

/** How often a text was said in a thread, or waits there. */
export const countSaid = (
  { queuedPrompts, turns }: Pick<AiSession, 'queuedPrompts' | 'turns'>,
  text: string,
): number =>
  queuedPrompts.filter(prompt => prompt.text === text).length +
  turns.filter(
    ({ items, role }) =>
      role === 'user' && items.some(item => item.kind === 'text' && item.segment.text === text),
  ).length
