import {
  carryQuestionAnswers,
  pendingQuestionKey,
  questionFieldType,
  questionKey,
} from '@shared/ai/questions.ts'
import type {
  AiSessionView,
  PendingQuestion,
  QuestionAnswer,
  QuestionAnswers,
} from '@shared/ai/session-records.ts'
import { until } from '@vueuse/core'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'

const SEND_DELAY_MS = 250
/** While the user types without a pause, the answer is still sent this often, in milliseconds. A crash then loses little. */
const LONGEST_UNSENT_MS = 1000
/** An answer that was changed within this time, in milliseconds, counts as unfinished. */
const WRITING_MS = 2000

export interface PendingAnswerSync {
  record: (sessionKey: string, questionKey: string, answers: QuestionAnswers, before: QuestionAnswers) => void
  /** Returns the incoming view with the answers that are still being typed on this page. */
  carry: <V extends AiSessionView>(sessionKey: string, held: PageAiSession | undefined, incoming: V) => V
  /**
   * Returns text that was typed for questions that disappeared before it was sent: their turn ended, or another device answered
   * them.
   */
  takeUnsent: (held: PageAiSession | undefined, incoming: AiSessionView) => string
  /** Call when a question is being answered or dismissed. Text that is typed into its field afterwards belongs to the prompt. */
  noteAnswered: (question: PendingQuestion) => void
  cancel: (sessionKey: string, questionKey: string) => void
}

/** Picks the answers typed on this page, as another device may be filling in the other fields. */
const ownAnswers = ({ answers, keys }: { answers: QuestionAnswers; keys: ReadonlySet<string> }) =>
  Object.fromEntries(Object.entries(answers).filter(([key]) => keys.has(key)))
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** The text that was typed after the answer was sent. */
const textAfter = (text: string, sent: QuestionAnswer | undefined): string =>
  typeof sent === 'string' && text.startsWith(sent) ? text.slice(sent.length) : text

/** Sends answers to agents' questions to the backend at each pause in typing. New views from the backend don't overwrite them. */
export function createPendingAnswerSync(
  state: Pick<AppState, 'aiSessions' | 'backendHealth'>,
  refresh: (threadId: string) => Promise<void>,
): PendingAnswerSync {
  interface Typed {
    answers: QuestionAnswers
    keys: ReadonlySet<string>
    timer: ReturnType<typeof setTimeout> | null
    sinceMs: number
  }
  const typed = new Map<string, Map<string, Typed>>()
  /** By question, for answers typed on this page: when they last changed, and what was submitted. */
  const begun = new Map<string, { at: number; sent?: QuestionAnswers }>()

  function cancel(sessionKey: string, questionKey: string): void {
    const entries = typed.get(sessionKey)
    const entry = entries?.get(questionKey)
    if (entry?.timer) clearTimeout(entry.timer)
    entries?.delete(questionKey)
    if (entries?.size === 0) typed.delete(sessionKey)
  }
  async function send(sessionKey: string, requestId: string, entry: Typed): Promise<void> {
    entry.timer = null
    const { threadId } = state.aiSessions[sessionKey] ?? {}
    if (!threadId) return
    try {
      const request = { threadId, requestId, answers: ownAnswers(entry) }
      await invokeBackend('update_ai_pending_question_answers', request)
    } catch (error) {
      console.error('[ai-session] update question answers failed:', error)
      const isAway = () => state.backendHealth.status !== 'ready'
      if (!isAway()) return
      await until(isAway).toBe(false)
      // Another device may have filled in other fields while the connection was lost.
      await refresh(threadId)
      const isLatest = typed.get(sessionKey)?.get(requestId) === entry && !entry.timer
      if (isLatest) await send(sessionKey, requestId, entry)
    }
  }
  function sendAll(): void {
    for (const [sessionKey, entries] of typed)
      for (const [requestId, entry] of entries) {
        if (entry.timer === null) continue
        clearTimeout(entry.timer)
        void send(sessionKey, requestId, entry)
      }
  }
  if (typeof window !== 'undefined') window.addEventListener('pagehide', sendAll)
  return {
    cancel,
    noteAnswered(question) {
      begun.set(pendingQuestionKey(question), { at: -Infinity, sent: question.answers })
    },
    takeUnsent(held, incoming) {
      const asked = new Set(incoming.pendingQuestions.map(pendingQuestionKey))
      const isOver = incoming.lastPendingInputResolution?.resolvedBy.kind === 'turn'
      const written = (held?.pendingQuestions ?? []).flatMap(question => {
        const key = pendingQuestionKey(question)
        const known = begun.get(key)
        if (!known || asked.has(key)) return []
        begun.delete(key)
        const sent = isOver ? undefined : known.sent
        if (!isOver && !sent && performance.now() - known.at >= WRITING_MS) return []
        return question.questions
          .filter(field => questionFieldType(field) === 'text' && !field.options?.length)
          .flatMap(field => {
            const answer = question.answers[questionKey(field)]
            if (typeof answer !== 'string' || answer === field.defaultValue) return []
            return [textAfter(answer, sent?.[questionKey(field)])]
          })
      })
      return written.filter(text => text.trim()).join('\n')
    },
    record(sessionKey, questionKey, answers, before) {
      if (!isAiSessionView(state.aiSessions[sessionKey])) return
      begun.set(questionKey, { ...begun.get(questionKey), at: performance.now() })
      const entries = typed.get(sessionKey) ?? new Map<string, Typed>()
      typed.set(sessionKey, entries)
      const former = entries.get(questionKey)
      if (former?.timer) clearTimeout(former.timer)
      const now = performance.now()
      const changed = Object.keys(answers).filter(key => !isSame(answers[key], before[key]))
      const entry: Typed = {
        answers,
        keys: new Set([...(former?.keys ?? []), ...changed]),
        timer: null,
        sinceMs: former?.timer ? former.sinceMs : now,
      }
      const delay = Math.min(SEND_DELAY_MS, entry.sinceMs + LONGEST_UNSENT_MS - now)
      entry.timer = setTimeout(() => void send(sessionKey, questionKey, entry), delay)
      entries.set(questionKey, entry)
    },
    carry(sessionKey, held, incoming) {
      const entries = typed.get(sessionKey)
      if (!entries) return incoming
      const asked = new Set(incoming.pendingQuestions.map(pendingQuestionKey))
      for (const key of entries.keys()) if (!asked.has(key)) cancel(sessionKey, key)
      const pendingQuestions = incoming.pendingQuestions.map(question => {
        const key = pendingQuestionKey(question)
        const entry = entries.get(key)
        if (!entry) return question
        const own = ownAnswers(entry)
        const isTaken = Object.keys(own).every(field => isSame(own[field], question.answers[field]))
        if (!entry.timer && isTaken) {
          cancel(sessionKey, key)
          return question
        }
        const before = held?.pendingQuestions.find(other => pendingQuestionKey(other) === key) ?? question
        entry.answers = carryQuestionAnswers(own, before.questions, question.questions, question.answers)
        return { ...question, answers: entry.answers }
      })
      return { ...incoming, pendingQuestions }
    },
  }
}
