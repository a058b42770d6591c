import { stat } from 'node:fs'
import { outliveTerminal } from '@system/own-start.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { createAgentsService } from './agents/agents-service.ts'
import { createAiService } from './ai/ai-service.ts'
import { createSentPrompts } from './ai/prompts/sent-prompts.ts'
import { createReviewCommentTools } from './ai/tools/review-comment-tools.ts'
import { createAssistantService } from './assistant/assistant-service.ts'
import { createAiUsageService } from './ai-usage/ai-usage-service.ts'
import { createAppService } from './app/app-service.ts'
import { createAutomationsService } from './automations/automations-service.ts'
import type { ShellRequest } from './automations/shell.ts'
import { serveShell, SHELL_PROCESS, ShellClient } from './automations/shell-process.ts'
import { finishChanges } from './git/alone.ts'
import { createCommitSplitService } from './git/commit-split/commit-split-service.ts'
import { answerAboutEnvironment, askForEnvironmentBy, environmentOf } from './environment.ts'
import { sharedCargoTarget } from './disk-space/cargo-target.ts'
import { DISK_PROCESS, MEASURE_PROCESS } from './folders/disk-client.ts'
import { createDiskSpaceService } from './disk-space/disk-space-service.ts'
import { createMeasureTasks, diskTasks } from './disk-space/disk-tasks.ts'
import { createExtensionsService } from './extensions/extensions-service.ts'
import { createExtensionTasks, EXTENSION_PROCESS } from './extensions/running/extension-tasks.ts'
import { GIT_PROCESS, gitClient } from './git/git-client.ts'
import { createGitTasks } from './git/git-tasks.ts'
import { createGitService } from './git/git-service.ts'
import { createTrustQuestions } from './git/trust-questions.ts'
import { askAboutFilesBy, requireTrustedFiles, type TrustInFiles } from './git/trust.ts'
import { serveHost } from './serve-host.ts'
import { createLibraryService } from './library/library-service.ts'
import { pullTasks } from './pull-requests/git/pull-tasks.ts'
import { createPullRequestsService } from './pull-requests/pull-requests-service.ts'
import { createRemoteControlService } from './remote-control/remote-control-service.ts'
import type { Ask, Backend, Handler, Handlers, Invoke, Service } from './service.ts'
import { createSettingsService } from './settings/settings-service.ts'
import { serveTasks } from './task-client.ts'
import { createTasksService } from './tasks/tasks-service.ts'
import { createCommandSuggestions } from './terminals/command-suggestions.ts'
import { createInlineCompletion } from './terminals/completion/inline-completion.ts'
import { createTerminalCompletion } from './terminals/completion/completion-service.ts'
import { createCommandHistoryService } from './terminals/history/history-service.ts'
import type { EnvironmentUse } from './terminals/program-environment.ts'
import { createTerminalsService } from './terminals/terminals-service.ts'
import { createTunnelsService } from './terminals/tunnels-service.ts'
import { createWorkspaceService } from './workspace/workspace-service.ts'

/** Creates all services of the backend. If two of them have the same command, that of the later one is used. */
function createAreas(backend: Backend, ask: Ask): Service[] {
  const ai = createAiService(backend)
  const tasks = createTasksService(backend, ai.work, folder => terminals.isUsedIn(folder), ai.endIdleAgentsIn)
  ai.useTaskPlaces(tasks.goOn)
  ai.followBudgets(tasks.continuePaid)
  const sharedTargetIn = (cwd: string) =>
    sharedCargoTarget(backend, cwd, checkout => invoke('find_task_for_worktree', { cwd: checkout }))
  ai.useEnvironment(sharedTargetIn)
  /** Returns the variables of a folder for scripts. Shells find them themselves. */
  async function environmentIn(
    cwd: string,
    { isShell, loads, signal }: EnvironmentUse,
  ): Promise<NodeJS.ProcessEnv> {
    await requireTrustedFiles(cwd)
    loads?.()
    return { ...(!isShell && (await environmentOf(cwd, signal))), ...(await sharedTargetIn(cwd)) }
  }
  const commandHistory = createCommandHistoryService(backend, scope => terminals.forgetCommands(scope))
  const terminals = createTerminalsService(backend, {
    started: key => ai.terminalListener.started(key),
    printed: (key, bytes) => ai.terminalListener.printed(key, bytes),
    ended: (key, exitCode, stopped) => ai.terminalListener.ended(key, exitCode, stopped),
    commandRun: commandHistory.note,
    environmentIn,
  })
  /** Data about a terminal that is used to complete what a person types in it. */
  const written = {
    history: commandHistory.query,
    async folderOf(sessionId: string | null) {
      const panes = (await terminals.handlers.list_terminal_pane_states?.(null)) ?? []
      const pane = panes.find(one => one.sessionId === sessionId)
      return pane ? pane.liveCwd || pane.cwd : null
    },
  }
  const pullRequests = createPullRequestsService(backend, ai.work)
  tasks.useForge(pullRequests.taskForge)
  pullRequests.tell(tasks.pulls)
  const library = createLibraryService(backend)
  ai.offerTools(library.createTools(ai.describeArtifactAsker, ai.artifactPageTools))
  const listActivity = () => [terminals, ai].flatMap(area => area.listActivity?.() ?? [])
  const areas = [
    createAppService(backend),
    createSettingsService(backend),
    createWorkspaceService(backend, pullRequests, moves => {
      ai.followMoves(moves)
      terminals.followMoves(moves)
      tasks.followMoves()
    }),
    terminals,
    createTunnelsService(backend),
    createCommandSuggestions(ai.work),
    commandHistory,
    createTerminalCompletion({ backend, ...written }),
    createInlineCompletion(backend, { work: ai.work, ...written }),
    createAgentsService(backend),
    ai,
    createSentPrompts(backend),
    createGitService(backend, {
      findLogins: pullRequests.gitLogins,
      endWorktree: ai.endWorktree,
      trailerIn: tasks.commitTrailerIn,
      archiveThreadsIn: ai.archiveThreadsIn,
      findWorkerIn: ai.findWorkerIn,
      titleOfThread: ai.titleOfThread,
      stopThreadsIn: ai.stopThreadsIn,
      endIdleAgentsIn: ai.endIdleAgentsIn,
      stopTerminalsIn: terminals.stopIn,
      isTerminalUsedIn: terminals.isUsedIn,
      leaveWorktree: tasks.leaveWorktree,
      noteMerged: tasks.noteMerged,
      notePushed: pullRequests.notePushed,
    }),
    createTrustQuestions(backend, {
      isAtWorkIn: folder => terminals.isAtWorkIn(folder) || ai.isAtWorkIn(folder),
      noteTrusted: pullRequests.lookNow,
    }),
    createCommitSplitService(backend, ai.work),
    pullRequests,
    tasks,
    library,
    createAiUsageService(backend),
    createDiskSpaceService(backend, (name, payload) => invoke(name, payload), listActivity),
    createExtensionsService(backend, (name, payload) => invoke(name, payload)),
    createAssistantService(backend, (name, payload) => invoke(name, payload), ai.offerAssistantTools),
  ]
  gitClient.onQuestion = answerAboutEnvironment(gitClient.onQuestion)
  const handlers = Object.assign({}, ...areas.map(area => area.handlers)) as Handlers
  const invoke: Invoke = async (name, payload) => {
    const handler = handlers[name] as Handler<typeof name> | undefined
    if (!handler) throw new Error(`Unknown command: ${name}`)
    return await handler(payload)
  }
  const shell = new ShellClient()
  const around = {
    work: ai.work,
    invoke,
    commentOnTask: tasks.comment,
    findTaskWork: tasks.findWork,
    async runShell(request: ShellRequest) {
      const ofFolder = await environmentIn(request.cwd, request)
      return await shell.run({ ...request, env: { ...personEnvironment(), ...request.env, ...ofFolder } })
    },
  }
  const automations = createAutomationsService(backend, around)
  tasks.useAutomations(automations.workflows)
  automations.workflows.onChange(pullRequests.noteWaiting)
  Object.assign(handlers, automations.handlers)
  pullRequests.followAgents(invoke)
  ai.offerTools(createReviewCommentTools(invoke, id => ai.findThread(id)!.view.cwd))
  ai.followAround(invoke, () => terminals.listActivity?.() ?? [])
  return [
    ...areas,
    automations,
    createRemoteControlService(backend, invoke, ask, ai.findThread),
    { handlers: {}, close: () => shell.close() },
  ]
}

// The first use of the file system fixes the number of threads. After that, the variable is removed, because it isn't meant for
// programs that this process starts.
if (process.env.ORVO_THREADS) {
  stat('/', () => {})
  delete process.env.UV_THREADPOOL_SIZE
}
outliveTerminal()
if (process.argv[2] === GIT_PROCESS)
  serveTasks((report, ask) => {
    askAboutFilesBy(question => ask(question) as Promise<TrustInFiles>)
    askForEnvironmentBy(ask)
    return { ...createGitTasks(report), ...pullTasks }
  }, finishChanges)
else if (process.argv[2] === DISK_PROCESS) serveTasks(() => diskTasks, finishChanges)
else if (process.argv[2] === MEASURE_PROCESS) serveTasks(createMeasureTasks)
else if (process.argv[2] === EXTENSION_PROCESS) serveTasks(createExtensionTasks)
else if (process.argv[2] === SHELL_PROCESS) serveShell()
else serveHost(createAreas)
