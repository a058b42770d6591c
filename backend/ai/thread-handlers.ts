/*
 * Translates commands into calls on the objects that hold the state, mostly by looking a thread up
 * in `threads`, acting on it and returning `record.answer()` or null. What is decided here is
 * mainly the order of steps: budgets are checked before a prompt or a goal starts, and refusals
 * follow the prompt that replaces them. One map is shared between calls: correcting a queued
 * prompt fills it, and the callback for clients that have gone empties it. Handlers that use
 * `threads.find` instead of `threads.get` accept an unknown thread.
 */
import { basename } from 'node:path'
import type { Backend, Handlers } from '../service.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import type { AgentCalls } from './agent-calls.ts'
import type { AgentRuns } from './agent-runs.ts'
import { specOfDefinition, summaryOfDefinition } from './definitions/definition-spec.ts'
import { react } from './reactions.ts'
import { hasMovedOn, threadTitle, turnText } from './read-view.ts'
import type { Threads } from './threads.ts'
import { withUsualAgent } from './usual-agent.ts'
import type { WorkThreads } from './work-threads.ts'
import type { ClientToolCalls } from './tools/client-tool-calls.ts'

/**
 * Counted from the end and without system turns: of 30 user and assistant turns, the first 10 are
 * left out.
 */
const MAX_DESCRIBED_TURNS = 20
/**
 * Applies to each turn, not to the sum, so a description has at most 20 × 2000 = 40,000 characters
 * of text. The start of a turn's text is kept and its end is cut.
 */
const MAX_DESCRIBED_TEXT = 2000

/** Commands that work on one thread: its prompts, queue, settings, goal, changed files and the agents that it has called. */
export function createThreadHandlers(
  backend: Backend,
  definitions: AgentDefinitions,
  threads: Threads,
  work: WorkThreads,
  runs: AgentRuns,
  calls: AgentCalls,
  clientCalls: ClientToolCalls,
): Handlers {
  /** The queued prompt that each page has open for editing. */
  const opened = new Map<Client, { threadId: string; id: string }>()
  // A page that has gone can't send the null correction that ends its editing, so this is done for
  // it. The empty object covers pages that had no prompt open, and `find` covers a thread that
  // doesn't exist any more.
  backend.onClientGone(client => {
    const { threadId, id } = opened.get(client) ?? {}
    opened.delete(client)
    if (threadId && id) threads.find(threadId)?.queue.close(id)
  })
  return {
    async ensure_ai_session_view({ spec, allowLowDisk }) {
      const { agentDefinitionId, ...plain } = spec
      const agent = agentDefinitionId ? definitions.find(agentDefinitionId) : null
      // Has to be asked before `ensure`, after which the thread is found in either case.
      const isNew = !threads.find(spec.threadId)
      const usual = withUsualAgent(readSettings(backend.database.documents), {
        agentId: spec.agentId,
        model: null,
      })
      // The definition's fields are spread last, so they win over the same fields of the request.
      // If the definition isn't found, the thread opens with the plain request.
      const full = agent
        ? {
            ...plain,
            ...specOfDefinition(definitions, agent, usual, {
              root: spec.projectRootPath ?? spec.cwd,
              cwd: spec.cwd,
            }),
          }
        : plain
      const { record } = await threads.ensure(full, allowLowDisk)
      // A thread that existed before keeps the agent summary it has, even if the definition has
      // been edited since.
      if (agent && isNew) record.change(view => (view.agent = summaryOfDefinition(agent)))
      return record.answer()
    },
    get_ai_session_view: ({ threadId }) => threads.find(threadId)?.record.answer() ?? null,
    list_ai_session_views: () => threads.listOpen().map(({ record }) => record.answer()),
    async start_ai_session_runtime({ threadId }) {
      await threads.get(threadId).prepareAgent()
      return threads.get(threadId).record.answer()
    },
    async send_ai_session_prompt({ threadId, request, budgetOverride }, from = OWN_WINDOW) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      // Checks the budgets of mentioned agents, too: they may run in another account, with a budget of its own.
      const require = budgetOverride ? () => {} : (account: string) => threads.requireBudget(account)
      // If the prompt goes to mentioned agents, the thread's own agent gets nothing: its budget
      // isn't checked, `reply` is null, and its runs aren't resumed below.
      const isForOthers = await runs.answerMentions(threadId, request, require)
      if (!isForOthers) require(thread.agent.account)
      const send = () => thread.send(request, budgetOverride && { mayExceedBudget: true })
      // A prompt sent while the next step is blocked counts as the answer to it. `work.goOn` then
      // gets `send` as a function, so that it decides when the prompt is sent.
      const isAnswer = thread.record.view.nextStep?.blocked === true
      const reply = isForOthers ? null : isAnswer ? work.goOn(thread, send) : send()
      // Requests for permission that the prompt answers are refused only after it was queued. A refusal can end the turn, and
      // then an older queued prompt would begin first.
      for (const refused of request.inPlaceOf ?? []) {
        // Both are told, without finding out first which of them holds the request.
        thread.requests.refuse(refused)
        calls.refuse(threadId, refused.requestId)
      }
      // Not awaited, so the page gets its answer without waiting for the resumed runs.
      if (!isForOthers) void runs.resume(thread)
      return { ...reply, ...thread.record.answer() }
    },
    stop_ai_session_thread({ threadId, pauseGoal, userTurnId }) {
      const thread = threads.get(threadId)
      // A stop that names a turn is meant for that turn only. If the thread has moved on
      // meanwhile, the stop is dropped, because it would end a later turn.
      if (userTurnId && hasMovedOn(thread.record.view, userTurnId)) return null
      // A missing `pauseGoal` counts as true; only an explicit false leaves the goal as it is.
      thread.stop(pauseGoal !== false)
      return null
    },
    async move_ai_session_thread({ threadId, ...place }) {
      const thread = threads.get(threadId)
      await thread.chooseTarget(place)
      return thread.record.answer()
    },
    async clear_ai_session_thread({ threadId }) {
      await threads.get(threadId).clear()
      return threads.get(threadId).record.answer()
    },
    async close_ai_session_thread({ threadId }) {
      await threads.find(threadId)?.close()
      return null
    },
    async detach_ai_session_thread({ threadId }, from = OWN_WINDOW) {
      await threads.detach(threadId, from)
      return null
    },
    store_ai_attachment: file => threads.host.storeFiles([file])[0]!,
    update_ai_session_composer({ threadId, text, attachments, document, over }) {
      const { composer } = threads.get(threadId).record.view
      // `over` lists the texts that the sender agrees to replace. With "Fix the test" stored,
      // `over` as ["Fix"] and the new text "Fix it", the stored draft stays and is returned, so
      // that the sender can take it over. Without `over`, or with a blank draft stored, the new
      // text is taken.
      if (over && composer.text.trim() && ![...over, text].includes(composer.text)) return composer
      // Runs only when the draft goes from blank to text: "" to "F" warms up, "F" to "Fi" doesn't.
      // A refused update has returned already and starts nothing.
      if (text.trim() && !composer.text.trim()) void threads.get(threadId).warmUp()
      return threads.change(threadId, view => {
        view.composer = { text, attachments: threads.host.storeFiles(attachments), document }
      })
    },
    async update_ai_session_settings({ threadId, update }) {
      await threads.get(threadId).changeSettings(update)
      return threads.get(threadId).record.answer()
    },
    mutate_ai_session_queue({ threadId, action }, from = OWN_WINDOW) {
      clientCalls.noteAsker(threadId, from)
      threads.get(threadId).queue.change(action)
      return threads.get(threadId).record.answer()
    },
    correct_queued_ai_prompt({ threadId, id, correction }, from = OWN_WINDOW) {
      // Null ends the editing. Any other correction marks the prompt as open in this page, and as
      // the map has one entry per page, it replaces the page's earlier one.
      if (correction === null) opened.delete(from)
      else opened.set(from, { threadId, id })
      threads.get(threadId).queue.correct(id, correction)
      return null
    },
    mark_ai_session_seen: ({ threadId }) => threads.change(threadId, view => (view.unreadBadge = null)),
    mark_ai_session_unread: ({ threadId }) =>
      threads.change(threadId, view => (view.unreadBadge = 'completion')),
    async revert_turn_files({ threadId, turnId, choices }) {
      const thread = threads.get(threadId)
      const undone = await thread.files.revert(turnId, choices)
      thread.record.answer()
      return undone
    },
    async redo_turn_files({ threadId, turnId }) {
      const thread = threads.get(threadId)
      await thread.files.redo(turnId)
      thread.record.answer()
      return null
    },
    get_turn_file_texts: ({ threadId, turnId, path }) => threads.get(threadId).files.readTexts(turnId, path),
    react_to_message_turn: ({ threadId, turnId, emoji, active }) =>
      threads.change(
        threadId,
        view => (view.messageReactions = react(view.messageReactions, turnId, emoji, active)),
      ),
    dismiss_ai_next_step: ({ threadId, nextStepId }) =>
      threads.change(threadId, view => {
        // The id is compared because another step may have taken the place of the dismissed one,
        // and that one has to stay.
        if (view.nextStep?.id === nextStepId) view.nextStep = null
      }),
    start_ai_thread_goal(
      { threadId, operationId, objective, initialPrompt, budgetOverride },
      from = OWN_WINDOW,
    ) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      // The result isn't used, so only an exception from `requireBudget` keeps the goal from
      // starting. It therefore has to come before `startGoal`.
      if (!budgetOverride) threads.requireBudget(thread.agent.account)
      thread.startGoal(operationId, objective, initialPrompt, budgetOverride === true)
      return threads.get(threadId).record.answer()
    },
    pause_ai_thread_goal({ threadId, goalId }) {
      threads.get(threadId).goal.change(goalId, 'pause')
      return threads.get(threadId).record.answer()
    },
    resume_ai_thread_goal({ threadId, goalId, budgetOverride }, from = OWN_WINDOW) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      // Resuming is checked like starting, because it makes the agent work again. Pausing and
      // ending need no budget.
      if (!budgetOverride) threads.requireBudget(thread.agent.account)
      thread.resumeGoal(goalId, budgetOverride === true)
      return threads.get(threadId).record.answer()
    },
    end_ai_thread_goal({ threadId, goalId }) {
      threads.get(threadId).goal.change(goalId, 'end')
      return threads.get(threadId).record.answer()
    },
    describe_ai_thread_for_context({ threadId }) {
      const { view, details } = threads.get(threadId).record
      const root = view.projectRootPath ?? view.cwd
      // A folder that isn't in the project list is named after its last part: "/work/shop" becomes
      // "shop".
      const project = listProjects(backend.database.documents).find(({ path }) => path === root)
      // System turns are removed before the cut, so they don't use up any of the described turns.
      const turns = view.turns.filter(({ role }) => role !== 'system').slice(-MAX_DESCRIBED_TURNS)
      return {
        id: threadId,
        title: threadTitle(view, details),
        project: { name: project?.name ?? basename(root) },
        lastActivity: new Date(details.updatedAtMs).toISOString(),
        turns: turns.map(turn => ({ role: turn.role, text: turnText(turn).slice(0, MAX_DESCRIBED_TEXT) })),
      }
    },
    stop_agent_run({ threadId, runId }) {
      runs.stop(threadId, runId)
      return null
    },
    async discard_agent_run_worktree({ threadId, runId }) {
      await runs.discardWorktree(threadId, runId)
      return null
    },
    stop_ai_subagent_thread({ threadId, subagentSessionId }) {
      threads.get(threadId).stopSubagent(subagentSessionId)
      return null
    },
    async stop_ai_background_task({ threadId, taskId }) {
      await threads.get(threadId).unprompted.stopCommand(taskId)
      return null
    },
    get_ai_background_task_output: async ({ threadId, taskId }) => ({
      text: await threads.get(threadId).background.readOutput(taskId),
    }),
    // Everything in the command except the two ids is passed on as the decision.
    respond_agent_call({ threadId, requestId, ...decision }) {
      calls.respond(threadId, requestId, decision)
      return null
    },
  }
}
