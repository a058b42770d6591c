/*
 * Holds what a person types in reply to an agent's questions, by session and question, and sends
 * it to the backend after short pauses. `record` keeps the newest answers and restarts the timer,
 * and `carry` lays them over each incoming view, so that an older view doesn't undo the typing. An
 * entry outlives its sending: it goes once a view confirms the answers or lacks the question, or
 * when `cancel` is called.
 */
import { carryQuestionAnswers, pendingQuestionKey } from '@shared/ai/questions.ts'
import type { AiSessionView, QuestionAnswers } from '@shared/ai/session-records.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import type { AiAreaState } from '@/model/ai/state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

const SEND_DELAY_MS = 250
/** Who writes on without a pause loses no more than that when everything ends at once. */
const LONGEST_UNSENT_MS = 1000

export interface PendingAnswerSync {
  record: (sessionKey: string, questionKey: string, answers: QuestionAnswers) => void
  /** The incoming view with what the person has typed since. */
  carry: <V extends AiSessionView>(sessionKey: string, held: PageAiSession | undefined, incoming: V) => V
  cancel: (sessionKey: string, questionKey: string) => void
}

/** Answers that are being typed survive the views that arrive meanwhile, and reach the backend at each pause. */
export function createPendingAnswerSync({ aiSessions }: Pick<AiAreaState, 'aiSessions'>): PendingAnswerSync {
  interface Typed {
    answers: QuestionAnswers
    /** Null once sent. */
    timer: ReturnType<typeof setTimeout> | null
    /** When the first of what isn't sent was typed. */
    sinceMs: number
  }
  // Keyed by session, then by question. An inner map is removed with its last entry.
  const typed = new Map<string, Map<string, Typed>>()

  function cancel(sessionKey: string, questionKey: string): void {
    const entries = typed.get(sessionKey)
    const entry = entries?.get(questionKey)
    if (entry?.timer) clearTimeout(entry.timer)
    entries?.delete(questionKey)
    if (entries?.size === 0) typed.delete(sessionKey)
  }
  return {
    cancel,
    record(sessionKey, questionKey, answers) {
      const session = aiSessions[sessionKey]
      if (!isAiSessionView(session)) return
      const entries = typed.get(sessionKey) ?? new Map<string, Typed>()
      typed.set(sessionKey, entries)
      const former = entries.get(questionKey)
      if (former?.timer) clearTimeout(former.timer)
      const now = performance.now()
      // A running timer means that earlier typing is still unsent, so its start time carries over.
      // Once that was sent, the count begins anew.
      const entry: Typed = { answers, timer: null, sinceMs: former?.timer ? former.sinceMs : now }
      // If typing began at 0 ms and goes on at 900 ms, the delay is min(250, 0 + 1000 - 900) =
      // 100, so the answers leave at 1000 ms.
      const delay = Math.min(SEND_DELAY_MS, entry.sinceMs + LONGEST_UNSENT_MS - now)
      entry.timer = setTimeout(() => {
        entry.timer = null
        // The answers are read from the entry only now, because `carry` may have replaced them
        // since the timer was set.
        const request = { threadId: session.threadId, requestId: questionKey, answers: entry.answers }
        invokeBackend('update_ai_pending_question_answers', request).catch((error: unknown) =>
          console.error('[ai-session] update question answers failed:', error),
        )
      }, delay)
      entries.set(questionKey, entry)
    },
    carry(sessionKey, held, incoming) {
      const entries = typed.get(sessionKey)
      if (!entries) return incoming
      const asked = new Set(incoming.pendingQuestions.map(pendingQuestionKey))
      // A question that is no longer pending takes its timer along, so nothing more is sent for
      // it. Deleting from a Map while iterating over its keys is allowed.
      for (const key of entries.keys()) if (!asked.has(key)) cancel(sessionKey, key)
      const pendingQuestions = incoming.pendingQuestions.map(question => {
        const key = pendingQuestionKey(question)
        const entry = entries.get(key)
        if (!entry) return question
        // Equal answers confirm the entry only once its timer has run. The JSON texts are
        // compared, so the order of keys matters.
        if (!entry.timer && JSON.stringify(entry.answers) === JSON.stringify(question.answers)) {
          cancel(sessionKey, key)
          return question
        }
        // The questions as they were when the answers were typed. Without a held version, the
        // incoming question stands for both.
        const before = held?.pendingQuestions.find(other => pendingQuestionKey(other) === key) ?? question
        // The result is stored in the entry, so that a timer still running sends it and the next
        // view builds on it.
        entry.answers = carryQuestionAnswers(
          entry.answers,
          before.questions,
          question.questions,
          question.answers,
        )
        return { ...question, answers: entry.answers }
      })
      return { ...incoming, pendingQuestions }
    },
  }
}
