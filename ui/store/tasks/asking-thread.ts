/*
 * Finds the thread in which a task waits for an answer: the last one of its workflow with a
 * pending item whose kind isn't excluded, or null.
 */
import type { Task } from '@shared/contract/task-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveAiThreadEntry } from '@/model/ai/threads/thread-entries.ts'

const NO_QUESTIONS = new Set(['agentCall', 'nextStep'])

export function findAskingThread(
  state: AppState,
  { workflow }: Task,
): ReturnType<typeof resolveAiThreadEntry> | null {
  const id = Object.values(workflow.threads)
    .flat()
    .findLast(known => state.aiThreadSummaries[known]?.pending.some(({ kind }) => !NO_QUESTIONS.has(kind)))
  return id ? resolveAiThreadEntry(state, id) : null
}
