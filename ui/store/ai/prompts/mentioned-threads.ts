/*
 * Turns the threads that a prompt mentions into text contexts and appends them to the contexts it
 * already has. The threads are fetched from the backend at the same time, and one failed fetch
 * rejects the whole call.
 */
import type { PaneContext, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import { PROMPT_CONTEXT_CHAR_LIMIT, threadContext } from '@/model/ai/prompt/pane-contexts.ts'
import { totalContextTextLength } from '@/model/workspace/tabs/text-elision.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

async function describe(threadId: string): Promise<PaneContext> {
  const { title, project, lastActivity, turns } = await invokeBackend('describe_ai_thread_for_context', {
    threadId,
  })
  const pieces = [
    `Thread: ${title}`,
    `Project: ${project?.name ?? 'None'}`,
    `Last activity: ${lastActivity === undefined ? 'None' : JSON.stringify(lastActivity)}`,
    ...turns.map(({ role, text }) => `${role}: ${text}`),
  ]
  return { ...threadContext(threadId, pieces.join('\n\n')), label: title, detail: `Thread: ${title}` }
}

/** Returns the threads that a prompt mentions as contexts for the agent. Rejects if a thread can't be read. */
async function describeMentionedThreads(segments: readonly PromptDisplaySegment[]): Promise<PaneContext[]> {
  // `in` throws on a string, so the target's type is checked first.
  const ids = segments.flatMap(segment =>
    segment.kind === 'mention' && typeof segment.target === 'object' && 'thread' in segment.target
      ? [segment.target.thread]
      : [],
  )
  // A thread that is mentioned twice is fetched and added once, at the place of its first mention.
  return Promise.all([...new Set(ids)].map(describe))
}
export async function withMentionedThreads(
  contexts: readonly PaneContext[],
  segments: readonly PromptDisplaySegment[],
): Promise<PaneContext[]> {
  const all = [...contexts, ...(await describeMentionedThreads(segments))]
  const length = totalContextTextLength(all)
  // The contexts passed in count too. A total of exactly the limit is still accepted.
  if (length > PROMPT_CONTEXT_CHAR_LIMIT) throw new Error('Mentioned threads exceed the context limit')
  return all
}
