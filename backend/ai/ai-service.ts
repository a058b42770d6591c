import { baseAgentId } from '@shared/agent-ids.ts'
import type { AgentToolRule } from '@shared/agents/agent-definition.ts'
import { ARTIFACT_PAGE_TOOLS } from '@shared/assistant/artifact-page-tools.ts'
import { CLIENT_TOOLS } from '@shared/assistant/client-tools.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import { SecretFilter } from '../hide-secrets.ts'
import { McpServers } from '../agents/mcp/mcp-servers.ts'
import { createSkillHandlers } from '../agents/skills/skill-handlers.ts'
import { listEnabledAgents } from '../agents/resolve-agent.ts'
import { findOwnToolRule } from '../agents/definitions/tool-rules.ts'
import { describeThread } from './describe-thread.ts'
import type { ArtifactAsker } from '../library/artifact-tools.ts'
import type { Backend, Handlers, Invoke, Service } from '../service.ts'
import { listStoredSecrets } from '../settings/setting-secrets.ts'
import type { FolderMoves } from '@shared/moved-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { readSettings } from '../settings/settings-service.ts'
import type { TerminalListener } from '../terminals/terminals-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { AgentCalls } from './agent-calls.ts'
import { AgentRuns } from './agent-runs.ts'
import { describeArtifactAsker } from './artifact-asker.ts'
import { createDefinitionHandlers } from './definitions/definition-handlers.ts'
import { openDefinitions } from './definitions/known-definitions.ts'
import { BudgetWatch } from '../ai-usage/budget-watch.ts'
import { createThreadHandlers } from './thread-handlers.ts'
import { createThreadListHandlers } from './thread-list-handlers.ts'
import { createPendingInputHandlers } from './requests/pending-input-handlers.ts'
import { createPageSessionHandlers } from './page-session-handlers.ts'
import { createChosenSettingsHandlers } from './chosen-settings-handlers.ts'
import { MonitorNews } from './monitors/monitor-news.ts'
import { MonitorTargets } from './monitors/monitor-targets.ts'
import { Monitors } from './monitors/monitors.ts'
import { noteArguments } from './own-tools.ts'
import { PageSessions } from './page-sessions.ts'
import { threadTitle } from './read-view.ts'
import type { ThreadRecord } from './thread-record.ts'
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
import { wakeThread } from './monitors/wake-thread.ts'
import { type AgentWork, WorkThreads } from './work-threads.ts'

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
  const definitions = openDefinitions(backend)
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
  const budgets = new BudgetWatch(backend)
  budgets.follow(() => threads.continuePaid())
  const hasMonitors = () => settings().aiMonitors !== false
  const monitors = new Monitors(backend, (threadId, wake) => wakeThread(threads, threadId, wake), hasMonitors)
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
        () => settings().aiBrowserTools === true,
        // Asking again would show a second question for the call.
        (threadId, tool) => ownToolRules(threadId)(tool) === 'ask',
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
    // A custom agent has rules for its tools. Any other agent asks only if the tool has a question.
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
  const work = new WorkThreads(threads, definitions, sessions, tools, () => backend.database, settings)
  threads.judgeWork = (view, request) =>
    work.judge(view, request) ?? judgeClientTool(view, request) ?? judgeBrowserTool(view, request)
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
    followBudgets: listener => budgets.follow(listener),
    followAround(invoke, listTerminals) {
      openBrowser = url => invoke('open_url', { url })
      news.follow(backend, invoke)
      targets.follow(invoke, listTerminals)
    },
    handlers: {
      ...lookingIntoProjects(createDefinitionHandlers(backend, definitions, runs, monitors)),
      ...lookingIntoProjects(createSkillHandlers(backend, definitions.skills)),
      ...mcp.handlers,
      ...createThreadHandlers(backend, definitions, threads, work, runs, calls, clientCalls),
      ...createThreadListHandlers(backend, threads, work, monitors),
      ...createPendingInputHandlers(threads, sessions, work, runs, clientCalls),
      ...createPageSessionHandlers(backend, threads, sessions),
      ...createChosenSettingsHandlers(backend, threads),
    },
    listActivity: () => threads.listOpen().flatMap(thread => describeThread(thread) ?? []),
    async close() {
      budgets.close()
      monitors.close()
      tools.close()
      mcp.signIns.close()
      await Promise.all([sessions.closeAll(), threads.end()])
    },
  }
}
