/*
 * Routes the person's answers to a page session or to the thread that owns the session id. Saving
 * partial answers changes just the thread's view, while the client tool commands go straight to
 * `clientCalls`, together with `from`.
 */
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { Handlers } from '../../service.ts'
import type { AgentRuns } from '../agent-runs.ts'
import type { PageSessions } from '../page-sessions.ts'
import { preparePlanContinuation } from './plan-continuation.ts'
import type { Threads } from '../threads.ts'
import type { ClientToolCalls } from '../tools/client-tool-calls.ts'
import { recordHistory } from '../transcript.ts'
import type { WorkThreads } from '../work-threads.ts'

/** Commands that answer what agents ask: the person's answers, and the page's results of tools that run there. */
export function createPendingInputHandlers(
  threads: Threads,
  sessions: PageSessions,
  work: WorkThreads,
  runs: AgentRuns,
  clientCalls: ClientToolCalls,
): Handlers {
  return {
    respond_ai_pending_input({ sessionId, requestId, feedback, ...given }) {
      if (sessions.has(sessionId)) sessions.answer(sessionId, requestId, given)
      else {
        const thread = threads.findBySession(sessionId)
        if (!thread) throw new Error('This conversation no longer exists.')
        // If no agent session takes the answer, `respond` turns it into a prompt for a new one. It
        // throws if the request is no longer pending.
        work.goOn(thread, () => thread.requests.respond(requestId, given, feedback))
        if (feedback) thread.record.change(view => recordHistory(view, feedback))
        // If the agent ended when Orvo quit, the answer starts it again. When that agent belongs to a run, the run continues.
        void runs.resume(thread)
        thread.record.answer()
      }
      return null
    },
    update_ai_pending_question_answers: ({ threadId, requestId, answers }) =>
      threads.change(threadId, view => {
        // Merges by key: saved {a: 1} and new {a: 2, b: 3} give {a: 2, b: 3}. An unknown
        // `requestId` changes no question. Nothing is sent to the agent here.
        view.pendingQuestions = view.pendingQuestions.map(question =>
          pendingQuestionKey(question) === requestId
            ? { ...question, answers: { ...question.answers, ...answers } }
            : question,
        )
      }),
    // Changes no thread: it just returns the prompt, and for a plan approved in mode 'plan' also
    // the switch to 'agent'.
    prepare_ai_plan_continuation: ({ request }) => preparePlanContinuation(request),
    list_ai_client_tool_calls: (_, from) => clientCalls.list(from),
    take_ai_client_tool_call: ({ requestId }, from) => clientCalls.take(requestId, from),
    ask_for_ai_client_tool_call({ requestId, question }, from) {
      clientCalls.ask(requestId, question, from)
      return null
    },
    respond_ai_client_tool({ requestId, result }, from) {
      clientCalls.respond(requestId, result, from)
      return null
    },
  }
}
