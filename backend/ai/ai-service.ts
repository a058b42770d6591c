import { baseAgentId } from '@shared/agent-ids.ts'
import { basename } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { ARTIFACT_PAGE_TOOLS } from '@shared/assistant/artifact-page-tools.ts'
import { CLIENT_TOOLS } from '@shared/assistant/client-tools.ts'
import type { AiPromptState } from '@shared/ai/session-spec.ts'
import { threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import { pendingQuestionKey } from '@shared/ai/questions.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import { SecretFilter } from '../agents/hide-secrets.ts'
import { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import { McpServers } from '../agents/mcp/mcp-servers.ts'
import { createSkillHandlers } from '../agents/skills/skill-handlers.ts'
import { listEnabledAgents } from '../agents/resolve-agent.ts'
import { findOwnToolRule } from '../agents/definitions/tool-rules.ts'
import { startOfDay, toBudgetError } from '../ai-usage/budgets.ts'
import { isAnswering } from '../answering-folders.ts'
import { describeThread } from '../app/activity.ts'
import type { Invoke } from '../automations/run-context.ts'
import type { ArtifactAsker } from '../library/artifact-tools.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import type { Backend, Handlers, Service } from '../service.ts'
import { specOfDefinition, summaryOfDefinition } from './definitions/definition-spec.ts'
import { listStoredSecrets } from '../settings/setting-secrets.ts'
import type { FolderMoves } from '@shared/moved-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { readSettings, storeSettings } from '../settings/settings-service.ts'
import { linkToTask } from '../tasks/task-link.ts'
import type { TerminalListener } from '../terminals/terminals-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { AgentCalls } from './agent-calls.ts'
import { AgentRuns } from './agent-runs.ts'
import { describeArtifactAsker } from './artifact-asker.ts'
import { turnText } from './build-prompt.ts'
import { createDefinitionHandlers } from './definitions/definition-handlers.ts'
import { MonitorNews } from './monitors/monitor-news.ts'
import { MonitorTargets } from './monitors/monitor-targets.ts'
import { Monitors } from './monitors/monitors.ts'
import { noteArguments } from './own-tools.ts'
import { PageSessions } from './page-sessions.ts'
import { preparePlanContinuation } from './plan-continuation.ts'
import { react } from './reactions.ts'
import { resolveNotification } from './runtime-notification.ts'
import { threadTitle, hasMovedOn } from './read-view.ts'
import { summarizeThread } from './summarize-thread.ts'
import type { ThreadRecord } from './thread-record.ts'
import { normalizeTitle, prepareTitle } from './thread-titles.ts'
import { COMPANION, mayDoAll } from './thread-rights.ts'
import { Threads } from './threads.ts'
import { createAgentTools } from './tools/agent-tools.ts'
import { AssistantHelp } from './tools/ask-orvo.ts'
import { createBrowserTools, judgeBrowserTool } from './tools/browser-tools.ts'
import { ClientToolCalls } from './tools/client-tool-calls.ts'
import {
  createClientTools,
  createPageTools,
  isAssistantThread,
  judgeClientTool,
} from './tools/client-tools.ts'
import { createDraftTool } from './tools/draft-agent.ts'
import { createMonitorTools } from './tools/monitor-tools.ts'
import { createPersonTools } from './tools/person-tools.ts'
import { createThreadActionTools } from './tools/thread-action-tools.ts'
import { createThreadTools } from './tools/thread-tools.ts'
import { type AgentTool, ToolServer } from './tools/tool-server.ts'
import { recordHistory } from './transcript.ts'
import { wakeThread } from './monitors/wake-thread.ts'
import { withUsualAgent } from './usual-agent.ts'
import { type AgentWork, WorkThreads } from './work-threads.ts'

const SEEN_AGENT = 'seen-agent'
const AGENT_FILE = 'agent-file'
const MINUTE_MS = 60_000
const MAX_DESCRIBED_TURNS = 20
const MAX_DESCRIBED_TEXT = 2000

export function createAiService(backend: Backend): Service & {
  work: AgentWork
  endWorktree: AgentRuns['endWorktree']
  archiveThreadsIn: WorkThreads['archiveIn']
  findWorkerIn: WorkThreads['findWorkerIn']
  /** Tells if an agent works in a folder, or a server that it has left there. */
  isAtWorkIn: (folder: string) => boolean
  titleOfThread: (threadId: string) => string | null
  findThread: (threadId: string) => ThreadRecord | null
  stopThreadsIn: WorkThreads['stopIn']
  endIdleAgentsIn: WorkThreads['endIdleIn']
  linkThread: (threadId: string, link: NonNullable<AiSessionView['link']>) => void
  offerAssistantTools: (tools: readonly AgentTool[]) => void
  offerTools: (tools: readonly AgentTool[]) => void
  describeArtifactAsker: (threadId: string) => ArtifactAsker
  artifactPageTools: readonly AgentTool[]
  terminalListener: TerminalListener
  /** Connects monitors to the other services. Called once these exist, because they are created later. */
  followAround: (invoke: Invoke, listTerminals: () => ActivityItem[]) => void
  useEnvironment: (environmentIn: NonNullable<Threads['environmentIn']>) => void
  followMoves: (moves: FolderMoves) => void
  useTaskPlaces: (placeOfTask: NonNullable<Threads['placeOfTask']>) => void
  /** Calls the listener when budgets have changed or a new budget period has begun. */
  followBudgets: (listener: () => void) => void
} {
  const settings = () => readSettings(backend.database.documents)
  const listAnswering = () => listProjects(backend.database.documents).filter(({ path }) => isAnswering(path))
  const definitions = new AgentDefinitions(listAnswering, {
    isTrusted: version => backend.database.documents.get(SEEN_AGENT, version) === true,
    trust: version => backend.database.documents.put(SEEN_AGENT, version, true),
    findFile: id => backend.database.documents.get<string>(AGENT_FILE, id) ?? null,
    noteFile: (id, path) => backend.database.documents.put(AGENT_FILE, id, path),
    listOff: () => settings().disabledAgents ?? [],
    switchOff(id, isOff) {
      const stored = settings() as AppSettings
      const others = (stored.disabledAgents ?? []).filter(known => known !== id)
      storeSettings(backend, { ...stored, disabledAgents: isOff ? [...others, id] : others })
    },
  })
  const threads = new Threads(backend, definitions)
  const lookingIntoProjects = (handlers: Handlers): Handlers => {
    const entries = Object.entries(handlers).map(([name, handle]) => [
      name,
      async (...request: [never]) => {
        await threads.noteFolders()
        return await handle(...request)
      },
    ])
    return Object.fromEntries(entries) as Handlers
  }
  const runs = new AgentRuns(threads, definitions)
  const calls = new AgentCalls(threads, definitions, runs)
  const requireBudget = (agentId: string) => {
    const spent = threads.host.findSpentBudget(agentId)
    if (spent) throw toBudgetError(spent)
  }
  const budgetsNow = () => {
    const { aiUsageBudgetAction, aiUsageDailyBudgets, aiUsageWeeklyCap } = settings()
    // Each budget begins anew with a day.
    const day = startOfDay(Date.now()).getTime()
    return JSON.stringify([aiUsageBudgetAction, aiUsageDailyBudgets, aiUsageWeeklyCap, day])
  }
  let budgets: string | undefined
  let continueTasks = () => {}
  const noteBudgets = () => {
    const now = budgetsNow()
    if (budgets === now) return
    budgets = now
    threads.continuePaid()
    continueTasks()
  }
  backend.onEvent('settings:changed', noteBudgets)
  const budgetTimer = setInterval(noteBudgets, MINUTE_MS).unref()
  const hasMonitors = () => settings().aiMonitors !== false
  const monitors = new Monitors(
    backend,
    (threadId, wake) => wakeThread(threads, threadId, wake, requireBudget),
    hasMonitors,
  )
  threads.hasMonitors = threadId =>
    monitors.list().some(({ ownerThreadId, status }) => ownerThreadId === threadId && status === 'active')
  const news = new MonitorNews(monitors, threads)
  const targets = new MonitorTargets(threads, backend)
  const clientCalls = new ClientToolCalls(threads, backend)
  const help = new AssistantHelp(threads)
  threads.onStopped = threadId => {
    // Open calls to the page or the assistant are dropped, because some agents end a turn only after all of its tool calls were
    // answered.
    clientCalls.drop(threadId)
    help.drop(threadId)
    runs.stopCalledBy(threadId)
  }
  const tools = new ToolServer(
    [
      help.tool,
      ...createThreadTools(threads, backend.emit, definitions, () =>
        listProjects(backend.database.documents),
      ),
      ...createThreadActionTools(threads),
      ...createAgentTools(calls),
      createDraftTool(threads, definitions, () =>
        listEnabledAgents(settings()).flatMap(({ availability, id }) =>
          availability || id !== baseAgentId(id) ? [] : id,
        ),
      ),
      ...createPersonTools(threads, () => settings()),
      ...createMonitorTools(monitors, targets).map(tool => ({
        ...tool,
        isOffered: hasMonitors,
      })),
      ...createClientTools(threads, clientCalls),
      ...createBrowserTools(
        clientCalls,
        // If the rule for a tool is "ask", the person has just allowed the call. Asking again would show a second question for
        // it.
        (threadId, tool) => settings().aiBrowserTools === true || ownToolRules(threadId)(tool) === 'ask',
        async (threadId, title, input, kind) => {
          const { agent, record } = threads.get(threadId)
          const isAllowed = (await agent.session?.askPerson(title, input, kind)) === true
          if (isAllowed) record.details.allowedForGood = true
          return isAllowed
        },
        threadId => threads.get(threadId).record.view.cwd,
      ),
    ],
    text => new SecretFilter(listStoredSecrets(backend.database.documents)).clean(text),
  )
  tools.onCall = (threadId, ...call) =>
    threads.find(threadId)?.record.change(view => noteArguments(view, ...call))
  tools.onChanged = (...use) => help.noteAction(...use)
  threads.describeTools = threadId => tools.describe(threadId)
  let openBrowser = (_url: string): Promise<unknown> => Promise.reject(new Error('Orvo is still starting.'))
  const mcp = new McpServers(backend, url => openBrowser(url))
  threads.listMcpServers = (projectId, rules) => mcp.listFor(projectId, rules)
  /** Names of the tools that ordinary agents don't have. */
  const assistantTools = new Set<string>(CLIENT_TOOLS.map(({ name }) => name))
  /** Returns the rules of a thread's custom agent for the app's own tools. */
  const ownToolRules = (threadId: string): ((name: string) => AgentToolRule) => {
    // The agent for which the assistant works uses the other tools itself, with its own rights.
    if (threadId.startsWith(COMPANION)) return name => (assistantTools.has(name) ? 'allow' : 'off')
    const rules = threads.findTools(threads.get(threadId).record.view)
    return (name: string) =>
      rules && !work.handsInBy(threadId, name) ? findOwnToolRule(rules, name) : 'allow'
  }
  tools.rulesFor = ownToolRules
  tools.askFirst = async (threadId, tool, args) => {
    const { agent, rights } = threads.get(threadId)
    const question = tool.questionFor?.(threadId, args)
    // A custom agent has rules for its tools. Any other agent asks before it deletes something for good.
    const mustAsk = rights.agent ? ownToolRules(threadId)(tool.name) === 'ask' : question && !mayDoAll(rights)
    if (!mustAsk) return true
    return (await agent.session?.askFor(tool.name, question ? undefined : args, question)) === true
  }
  threads.onSummary = summary => {
    news.noteThread(summary)
    runs.noteSummary(summary)
    work.noteSummary(summary.threadId, summary.pending.length > 0)
    help.noteSummary(summary.threadId)
    // The thread's turn has ended, so nobody waits for the answers to its tool calls any more.
    if (summary.busy) return
    calls.drop(summary.threadId)
    clientCalls.drop(summary.threadId)
    help.drop(summary.threadId)
  }
  const sessions = new PageSessions(threads.host)
  /** Stops the running one-shot requests. The key is the `threadId` of a request's `spec`. */
  const stops = new Map<string, AbortController>()
  /** The queued prompt that each page has open for editing. */
  const opened = new Map<Client, { threadId: string; id: string }>()
  backend.onClientGone(client => {
    sessions.heard.drop(client)
    const { threadId, id } = opened.get(client) ?? {}
    opened.delete(client)
    if (threadId && id) threads.find(threadId)?.queue.close(id)
  })
  const work = new WorkThreads(threads, definitions, sessions, tools, () => backend.database, settings)
  threads.judgeWork = (view, request) =>
    work.judge(view, request) ?? judgeClientTool(view, request) ?? judgeBrowserTool(view, request)
  const promptStates = new Map<string, AiPromptState>()
  /** Replaces the folder in a page's state with the one in the thread's record, because the page may know an older one. */
  function withPlace(state: AiPromptState): AiPromptState {
    const { cwd, projectRootPath, target } = threads.find(state.threadId)?.record.view ?? state
    return { ...state, cwd, projectRootPath, target }
  }
  const answer = (threadId: string) => threads.get(threadId).record.answer()
  const change = (threadId: string, work: (view: AiSessionView) => void): null => {
    const { record } = threads.get(threadId)
    record.change(work)
    record.answer()
    return null
  }

  const threadHandlers: Handlers = {
    async ensure_ai_session_view({ spec, allowLowDisk }) {
      const { agentDefinitionId, ...plain } = spec
      const agent = agentDefinitionId ? definitions.find(agentDefinitionId) : null
      const isNew = !threads.find(spec.threadId)
      const usual = withUsualAgent(settings(), { agentId: spec.agentId, model: null })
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
      if (agent && isNew) record.change(view => (view.agent = summaryOfDefinition(agent)))
      return record.answer()
    },
    get_ai_session_view: ({ threadId }) => threads.find(threadId)?.record.answer() ?? null,
    list_ai_session_views: () => threads.listOpen().map(({ record }) => record.answer()),
    async start_ai_session_runtime({ threadId }) {
      await threads.get(threadId).prepareAgent()
      return answer(threadId)
    },
    async send_ai_session_prompt({ threadId, request, budgetOverride }, from = OWN_WINDOW) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      // Checks the budgets of mentioned agents, too: they may run in another account, with a budget of its own.
      const require = budgetOverride ? () => {} : requireBudget
      const isForOthers = await runs.answerMentions(threadId, request, require)
      if (!isForOthers) require(thread.agent.account)
      const send = () => thread.send(request, budgetOverride && { mayExceedBudget: true })
      const isAnswer = thread.record.view.nextStep?.blocked === true
      const reply = isForOthers ? null : isAnswer ? work.goOn(thread, send) : send()
      // Requests for permission that the prompt answers are refused only after it was queued. A refusal can end the turn, and
      // then an older queued prompt would begin first.
      for (const refused of request.inPlaceOf ?? []) {
        thread.refuse(refused)
        calls.refuse(threadId, refused.requestId)
      }
      if (!isForOthers) void runs.resume(thread)
      return { ...reply, ...answer(threadId) }
    },
    stop_ai_session_thread({ threadId, pauseGoal, userTurnId }) {
      const thread = threads.get(threadId)
      if (userTurnId && hasMovedOn(thread.record.view, userTurnId)) return null
      thread.stop(pauseGoal !== false)
      return null
    },
    async clear_ai_session_thread({ threadId }) {
      await threads.get(threadId).clear()
      return answer(threadId)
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
      if (over && composer.text.trim() && ![...over, text].includes(composer.text)) return composer
      return change(threadId, view => {
        view.composer = { text, attachments: threads.host.storeFiles(attachments), document }
      })
    },
    async update_ai_session_settings({ threadId, update }) {
      await threads.get(threadId).changeSettings(update)
      return answer(threadId)
    },
    mutate_ai_session_queue({ threadId, action }, from = OWN_WINDOW) {
      clientCalls.noteAsker(threadId, from)
      threads.get(threadId).queue.change(action)
      return answer(threadId)
    },
    correct_queued_ai_prompt({ threadId, id, correction }, from = OWN_WINDOW) {
      if (correction === null) opened.delete(from)
      else opened.set(from, { threadId, id })
      threads.get(threadId).queue.correct(id, correction)
      return null
    },
    mark_ai_session_seen: ({ threadId }) => change(threadId, view => (view.unreadBadge = null)),
    mark_ai_session_unread: ({ threadId }) => change(threadId, view => (view.unreadBadge = 'completion')),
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
      change(threadId, view => (view.messageReactions = react(view.messageReactions, turnId, emoji, active))),
    dismiss_ai_next_step: ({ threadId, nextStepId }) =>
      change(threadId, view => {
        if (view.nextStep?.id === nextStepId) view.nextStep = null
      }),
    link_ai_thread_to_task({ threadId, taskId }) {
      const link = linkToTask(backend.database, taskId)
      return change(threadId, view => (view.link = link))
    },
    start_ai_thread_goal(
      { threadId, operationId, objective, initialPrompt, budgetOverride },
      from = OWN_WINDOW,
    ) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      if (!budgetOverride) requireBudget(thread.agent.account)
      thread.startGoal(operationId, objective, initialPrompt, budgetOverride === true)
      return answer(threadId)
    },
    pause_ai_thread_goal({ threadId, goalId }) {
      threads.get(threadId).goal.change(goalId, 'pause')
      return answer(threadId)
    },
    resume_ai_thread_goal({ threadId, goalId, budgetOverride }, from = OWN_WINDOW) {
      const thread = threads.get(threadId)
      clientCalls.noteAsker(threadId, from)
      if (!budgetOverride) requireBudget(thread.agent.account)
      thread.resumeGoal(goalId, budgetOverride === true)
      return answer(threadId)
    },
    end_ai_thread_goal({ threadId, goalId }) {
      threads.get(threadId).goal.change(goalId, 'end')
      return answer(threadId)
    },
    describe_ai_thread_for_context({ threadId }) {
      const { view, details } = threads.get(threadId).record
      const root = view.projectRootPath ?? view.cwd
      const project = listProjects(backend.database.documents).find(({ path }) => path === root)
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
      await threads.get(threadId).background.stop(taskId)
      return null
    },
    get_ai_background_task_output: async ({ threadId, taskId }) => ({
      text: await threads.get(threadId).background.readOutput(taskId),
    }),
    respond_agent_call({ threadId, requestId, ...decision }) {
      calls.respond(threadId, requestId, decision)
      return null
    },
  }

  const inputHandlers: Handlers = {
    respond_ai_pending_input({ sessionId, requestId, feedback, ...given }) {
      if (sessions.has(sessionId)) sessions.answer(sessionId, requestId, given)
      else {
        const thread = threads.findBySession(sessionId)
        if (!thread) throw new Error('This conversation no longer exists.')
        work.goOn(thread, () => thread.respond(requestId, given, feedback))
        if (feedback) thread.record.change(view => recordHistory(view, feedback))
        // If the agent ended when Orvo quit, the answer starts it again. When that agent belongs to a run, the run continues.
        void runs.resume(thread)
        thread.record.answer()
      }
      return null
    },
    update_ai_pending_question_answers: ({ threadId, requestId, answers }) =>
      change(threadId, view => {
        view.pendingQuestions = view.pendingQuestions.map(question =>
          pendingQuestionKey(question) === requestId
            ? { ...question, answers: { ...question.answers, ...answers } }
            : question,
        )
      }),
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

  const sessionHandlers: Handlers = {
    async create_ai_session({ spec, allowLowDisk }) {
      const settled = { ...spec, ...(await threads.prepareFolder(spec, allowLowDisk)) }
      return { id: sessions.create(settled), spec: settled }
    },
    async init_ai_session({ sessionId }) {
      await sessions.init(sessionId)
      return null
    },
    async close_ai_session({ sessionId }) {
      await sessions.close(sessionId)
      return null
    },
    async stop_ai_session({ sessionId }) {
      await sessions.stop(sessionId)
      return null
    },
    send_ai_prompt({ sessionId, prompt, attachments, mode, budgetOverride }) {
      sessions.send(sessionId, prompt, attachments, mode, budgetOverride)
      return null
    },
    // The protocol between Orvo and agents has no request for compacting the context. Agents do it themselves.
    compact_ai_session_context: () => ({ compacted: false }),
    // The page keeps the transcripts of these sessions, so nothing has to be stored here.
    snapshot_ai_session_state: () => null,
    record_ai_turn_stats: () => null,
    async set_ai_config_option({ sessionId, configId, value }) {
      await sessions.setOption(sessionId, configId, value)
      return null
    },
    async update_ai_session_spec({ sessionId, update }) {
      await sessions.updateSpec(sessionId, update)
      return null
    },
    get_ai_session_config_options_by_session_id: ({ sessionId }) => sessions.configOptions(sessionId),
    get_ai_session_available_commands_by_session_id: ({ sessionId }) => sessions.commands(sessionId),
    send_ai_prompt_and_collect: ({ sessionId, ...question }) => sessions.collect(sessionId, question),
    async run_warmable_ephemeral_ai_request({ warmupKey, spec, ...question }) {
      const stop = new AbortController()
      stops.set(spec.threadId, stop)
      try {
        return await sessions.runOnce(warmupKey, spec, { ...question, signal: stop.signal })
      } finally {
        stops.delete(spec.threadId)
      }
    },
    stop_ephemeral_ai_request({ threadId }) {
      stops.get(threadId)?.abort()
      return null
    },
    prewarm_ephemeral_ai_request({ warmupKey, spec }) {
      sessions.prewarm(warmupKey, spec)
      return null
    },
    broadcast_ai_prompt_state({ payload }) {
      promptStates.set(payload.threadId, payload)
      backend.emit('ai-session:prompt-state-changed', withPlace(payload))
      return null
    },
    async move_ai_session_thread({ threadId, ...place }) {
      await threads.get(threadId).chooseTarget(place)
      return answer(threadId)
    },
    list_active_ai_prompt_states: () => [...promptStates.values()].map(withPlace),
    set_ai_event_interest({ sessionIds }, from = OWN_WINDOW) {
      sessions.heard.set(from, sessionIds)
      return null
    },
  }

  const historyHandlers: Handlers = {
    prepare_ai_title_generation: ({ cwd, userPrompt }) => prepareTitle(settings(), cwd, userPrompt),
    normalize_generated_ai_title: ({ raw }) => normalizeTitle(raw),
    set_ai_session_generated_title({ threadId, title }) {
      const { record } = threads.get(threadId)
      record.details.generatedTitle = title.trim() || null
      record.tellSummary()
      return null
    },
    async list_ai_thread_summaries() {
      const summaries = threads.listSummaries()
      // Lets other requests be answered before the list is sent, because reading and sending thousands of summaries both take
      // long.
      await nextRound()
      return summaries
    },
    list_ai_session_history: () =>
      threads.listSummaries().map(summary => ({
        ...threadSummaryToHistoryEntry(summary),
        generatedTitle: summary.generatedTitle ?? null,
      })),
    list_unsent_ai_prompts: ({ root }) => threads.listUnsent(root),
    set_ai_session_archived({ threadId, archived }) {
      threads.get(threadId).setArchived(archived)
      return null
    },
    set_ai_session_pinned({ threadId, pinned }) {
      const { record } = threads.get(threadId)
      record.details.pinned = pinned
      record.tellSummary()
      return null
    },
    async delete_ai_session_history_entry({ threadId }) {
      monitors.forget(threadId)
      await threads.delete(threadId)
      // A task or an automation may wait for an answer there.
      work.stop(threadId)
      return null
    },
    async resolve_ai_runtime_notification({ sessionKey, event }) {
      const thread = threads.findBySession(sessionKey)
      if (!thread) return null
      const { view, details } = thread.record
      // No notification for the turn of a task's step, because the task has notifications of its own.
      const asked = view.turns.findLast(({ role }) => role === 'user')
      const isStep = asked?.source?.kind === 'taskStep'
      if (isStep && event.kind !== 'agent-notification') return null
      const projects = listProjects(backend.database.documents)
      if (event.kind === 'done') {
        // Only once the turn is closed, it is known if the agent goes on with its goal or with a prompt that waited.
        if (!view.turns.at(-1)?.streaming) await thread.work.whenIdle()
        // "Finished" would otherwise be the last that the person hears of an agent that now asks them something.
        if (thread.isWorking || thread.work.state === 'waits') return null
      }
      const isOfGoal = view.goal?.status === 'active' || details.goalTurnId === view.turns.at(-1)?.id
      const goal = isOfGoal ? view.goal : null
      // No "finished" notification if the agent has sent one itself in this turn. Nor for a turn that a monitor has started: its
      // agent sends a notification only if there is news.
      const toldAtMs = details.agentNotification?.createdAtMs ?? 0
      const tellsItself = asked?.author?.kind === 'monitor' || toldAtMs > (asked?.submittedAtMs ?? Infinity)
      if (event.kind === 'done' && !goal && tellsItself) return null
      return resolveNotification(settings(), projects, summarizeThread(view, details), event, goal)
    },
    set_ai_session_interest({ threadIds, resyncThreadIds }, from = OWN_WINDOW) {
      threads.show(from, threadIds, resyncThreadIds)
      return null
    },
  }

  return {
    work,
    endWorktree: (threadId, end) => runs.endWorktree(threadId, end),
    archiveThreadsIn: folder => work.archiveIn(folder),
    findWorkerIn: folder => work.findWorkerIn(folder),
    isAtWorkIn: folder =>
      threads
        .listOpen()
        .some(
          ({ agent, isWorking, record }) =>
            (isWorking || agent.isServing) && isPathInside(record.view.cwd, folder),
        ),
    titleOfThread(threadId) {
      const record = threads.find(threadId)?.record
      return record ? threadTitle(record.view, record.details) : null
    },
    findThread: threadId => threads.find(threadId)?.record ?? null,
    stopThreadsIn: folder => work.stopIn(folder),
    endIdleAgentsIn: folder => work.endIdleIn(folder),
    linkThread: (threadId, link) => void change(threadId, view => (view.link = link)),
    offerAssistantTools(given) {
      for (const { name } of given) assistantTools.add(name)
      tools.add(given.map(tool => ({ ...tool, isOffered: id => isAssistantThread(threads, id) })))
    },
    offerTools: given => tools.add(given),
    describeArtifactAsker: threadId => describeArtifactAsker(threads, backend.database, threadId),
    artifactPageTools: createPageTools(ARTIFACT_PAGE_TOOLS, clientCalls),
    terminalListener: news,
    useEnvironment: environmentIn => (threads.environmentIn = environmentIn),
    followMoves(moves) {
      threads.followMoves(moves).catch((error: unknown) => {
        console.error('[ai] threads of a moved project stay behind:', error)
      })
    },
    useTaskPlaces: placeOfTask => (threads.placeOfTask = placeOfTask),
    followBudgets: listener => void (continueTasks = listener),
    followAround(invoke, listTerminals) {
      openBrowser = url => invoke('open_url', { url })
      news.follow(backend, invoke)
      targets.follow(invoke, listTerminals)
    },
    handlers: {
      ...lookingIntoProjects(createDefinitionHandlers(backend, definitions, runs, monitors)),
      ...lookingIntoProjects(createSkillHandlers(backend, definitions.skills)),
      ...mcp.handlers,
      ...threadHandlers,
      ...inputHandlers,
      ...sessionHandlers,
      ...historyHandlers,
    },
    listActivity: () => threads.listOpen().flatMap(thread => describeThread(thread) ?? []),
    async close() {
      clearInterval(budgetTimer)
      monitors.close()
      tools.close()
      mcp.signIns.close()
      await Promise.all([sessions.closeAll(), threads.end()])
    },
  }
}
