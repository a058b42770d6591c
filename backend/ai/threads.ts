import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import { baseAgentId } from '@shared/agent-ids.ts'
import { createAiSession } from '@shared/ai/create-session.ts'
import { createSessionView } from '@shared/ai/create-view.ts'
import type { McpServer } from '@agentclientprotocol/sdk'
import type { AgentToolPolicy, AgentToolRule } from '@shared/agents/agent-definition.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { usualAgentTools } from '@shared/agents/agent-defaults.ts'
import { effectiveTools } from '@shared/agents/tool-rules.ts'
import type { AiSessionView } from '@shared/ai/session-records.ts'
import type { AiSessionSpec } from '@shared/ai/session-spec.ts'
import { type AiThreadSummary, threadSummaryToHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { UnsentPrompt } from '@shared/contract/ai.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { type FolderMoves, moveRecords, renameFolders } from '@shared/moved-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { homeFolder, toRealPath } from '@system/places.ts'
import type { AgentDefinitions } from '../agents/definitions/agent-definitions.ts'
import { findAccount } from '../agents/find-account.ts'
import { resolveAgent } from '../agents/resolve-agent.ts'
import { requireInRepository } from '../resolve-inside.ts'
import { noteSignedOut } from '../agents/sign-in.ts'
import { type AgentRules, findToolRule, toolOfKind } from '../agents/definitions/tool-rules.ts'
import { noteLimits } from '../ai-usage/limits.ts'
import { findWorktreeLoss } from '../git/trust.ts'
import { isAnswering, noteAnswering } from '../answering-folders.ts'
import { BUDGET_SPENT, findSpentBudget, toBudgetError } from '../ai-usage/budgets.ts'
import { noteAnswer, noteTurn } from '../ai-usage/note-turn.ts'
import { type Client, Interests } from '../clients.ts'
import { DISK_IS_FULL } from '../folders/free-space.ts'
import { LinkedWorktrees, type NewWorktree, whenStaying } from '../git/worktrees/linked-worktrees.ts'
import { forgetHome, settleIn } from '../git/worktrees/worktree-identity.ts'
import type { Backend } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { listProjects } from '../workspace/app-data.ts'
import { findWorktreeProject } from '../workspace/project-around.ts'
import { requireProjectFolder } from '../workspace/project-folder.ts'
import { listGeneralNotes } from './prompts/general-brief.ts'
import { storeAttachments } from './prompts/store-attachments.ts'
import { requeueUnanswered } from './prompts/untold-prompts.ts'
import { findOwnTool } from './own-tools.ts'
import { threadTitle } from './read-view.ts'
import { summarizeThread } from './summarize-thread.ts'
import { type PermissionRequest, Thread, type ThreadHost } from './thread.ts'
import type { ThreadPlace } from './thread-folder.ts'
import { settleBackground, settleInterrupted, type ThreadReader, ThreadRecord } from './thread-record.ts'
import { type StoredThread, ThreadStore } from './thread-store.ts'
import { settleUndos } from './turn-files/turn-files.ts'

/** How many idle threads stay in memory. Others are read from the database when needed. */
const MAX_IDLE = 16
/** Number of unread bytes at which a page counts as slow. It then gets fewer and larger patches. */
const MAX_UNREAD = 1024 * 1024

const DEFAULT_GOAL_RETRIES = 20

/** Tells if lists show a thread. It needs a prompt, and the assistant's work for another agent is seen in that agent's thread. */
const belongsInLists = ({ purpose, turnCount }: AiThreadSummary) =>
  turnCount > 0 && purpose !== 'orvoCompanion'

type PlaceRequest = Pick<AiSessionSpec, 'cwd' | 'threadId' | 'projectRootPath' | 'target'> &
  Partial<Pick<AiSessionView, 'link'>>

export class Threads {
  private readonly store: ThreadStore
  private readonly open = new Map<string, Thread>()
  private readonly making = new Map<string, Promise<Thread>>()
  /** Folders that are being created in place of missing ones, by the missing folder's path. */
  private readonly renewing = new Map<string, Promise<ThreadPlace>>()
  private readonly worktrees: LinkedWorktrees
  private readonly shown = new Interests()
  /** Called whenever a thread's summary has changed. */
  onSummary: ((summary: AiThreadSummary) => void) | undefined
  onWorktree: ((threadId: string, worktree: { path: string; branch: string }) => void) | undefined
  /** Returns the person's MCP servers for a project, without those that a custom agent's rules forbid. */
  listMcpServers: ((projectId?: string, rules?: AgentToolPolicy['mcp']) => Promise<McpServer[]>) | undefined
  /** Returns the folder in which a task is worked on now. Null if the task was deleted. */
  placeOfTask:
    | ((taskId: string, inPlaceOf: string) => Promise<Pick<ThreadPlace, 'cwd' | 'projectRootPath'> | null>)
    | undefined
  /** Returns additional environment variables for agents that work in a folder. */
  environmentIn: ((cwd: string) => Promise<Record<string, string>>) | undefined
  describeTools: ((threadId: string) => Promise<McpServer>) | undefined
  /** Decides about requests for permission that concern Orvo's own tools. Null if the person or their rules have to decide. */
  judgeWork: ((view: AiSessionView, request: PermissionRequest) => AgentToolRule | null) | undefined
  hasMonitors: ((threadId: string) => boolean) | undefined
  /**
   * Called when a thread is stopped. Stops agents that the thread's agent has started in threads of their own, and its calls to the
   * page.
   */
  onStopped: ((threadId: string) => void) | undefined
  /** Called once, after all work that was interrupted when Orvo last ended is settled. */
  onRecovered: (() => void) | undefined
  /** Threads whose worktree may be created although the disk is nearly full, because the person agreed. */
  private readonly mayFillDisk = new Set<string>()
  private readonly listed = new Set<string>()
  private isRecovered = false

  constructor(
    private readonly backend: Backend,
    private readonly definitions: AgentDefinitions,
  ) {
    this.store = new ThreadStore(() => backend.database)
    this.worktrees = new LinkedWorktrees(backend)
    backend.onClientGone(client => this.shown.drop(client))
  }

  readonly host: ThreadHost = {
    launch: agentId => resolveAgent(this.settings, agentId),
    accountIn: (...place) => findAccount(this.backend.database.documents, ...place),
    environmentIn: async cwd => (await this.environmentIn?.(cwd)) ?? {},
    mcpServers: async (root, threadId) => {
      await this.noteFolders()
      const rules = threadId ? this.findTools(this.get(threadId).record.view)?.mcp : undefined
      const servers = (await this.listMcpServers?.(this.findProject(root)?.id, rules)) ?? []
      const own = threadId && (await this.describeTools?.(threadId))
      return own ? [...servers, own] : servers
    },
    database: () => this.backend.database,
    // A thread that isn't in memory is only read. Keeping it could drop another one from there, even the one that asks.
    findRights: id => this.open.get(id)?.rights ?? this.store.load(id)?.view ?? null,
    storeFiles: files => storeAttachments(join(this.backend.folder, 'ai-attachments'), files),
    emitEvent: (sessionKey, event, to) => this.backend.emit('ai-session:event', { sessionKey, event }, to),
    prepareFolder: view => this.enterFolder(view),
    stopCalled: threadId => this.onStopped?.(threadId),
    hasMonitors: threadId => this.hasMonitors?.(threadId) === true,
    ruleFor: (view, request) => {
      const rule = this.judgeWork?.(view, request)
      if (rule) return rule
      const tools = this.findTools(view)
      if (!tools) return 'ask'
      const ownTool = findOwnTool(view.threadId, request)
      const kind = ownTool ? undefined : toolOfKind(request.toolKind)
      // OpenCode gets no rule for tools that the custom agent allows. If it still requests permission, the person's own settings of
      // OpenCode demand that.
      const isOwnWish =
        kind && tools[kind] === 'allow' && this.open.get(view.threadId)?.agent.session?.options.asksByRules
      return isOwnWish ? 'ask' : findToolRule(tools, request, ownTool)
    },
    toolsFor: view => this.findTools(view),
    listGeneralNotes: (agentId, root) =>
      listGeneralNotes(
        this.settings,
        agentId,
        root === null ? [] : this.definitions.skills.listOwn(this.findProject(root)?.id),
      ),
    noteAnswer: answer => noteAnswer(this.backend, answer),
    noteTurn: (view, turnId, usage) => noteTurn(this.backend, view, turnId, usage),
    findSpentBudget: agentId =>
      findSpentBudget(this.backend.database.documents, this.settings, agentId, Date.now()),
    noteLimits: (agentId, windows) => noteLimits(this.backend, agentId, windows),
    noteSignedOut: agentId => noteSignedOut(this.backend, agentId),
    maxTurns: agentId => (baseAgentId(agentId) === 'omp' ? null : (this.settings.aiMaxTurns ?? null)),
    maxGoalRetries: () => this.settings.aiGoalMaxRetries ?? DEFAULT_GOAL_RETRIES,
  }
  /** Returns the rules of a thread's custom agent, or of the assistant that works for an agent. Null for an ordinary agent. */
  findTools({ agent, purpose }: Partial<Pick<AiSessionView, 'agent' | 'purpose'>>): AgentRules | null {
    // The agent for which the assistant works changes files and runs commands itself, because its thread shows them.
    if (purpose === 'orvoCompanion') return { ...usualAgentTools(), edit: 'off', execute: 'off' }
    if (!agent) return null
    const own = this.definitions.list().agents.find(({ id }) => id === agent.id)
    // If the custom agent's file is missing, its rules are unknown. So the person is asked about everything.
    return own
      ? { ...effectiveTools(own), ...(!own.runtimeSkills && { withoutSkills: true }) }
      : { ...usualAgentTools(), read: 'ask', app: { '*': 'ask' }, mcp: { '*': 'ask' } }
  }
  /**
   * Checks which project folders can be reached, before agents and skills are read from them. Reading a lost network disk would
   * block the backend.
   */
  noteFolders(): Promise<void> {
    return noteAnswering(listProjects(this.backend.database.documents).map(({ path }) => path))
  }
  private findProject(root: string): Project | undefined {
    return listProjects(this.backend.database.documents).find(({ path }) => path === root)
  }
  findProjectId(threadId: string): string | undefined {
    const { projectRootPath, cwd } = this.get(threadId).record.view
    return this.findProject(projectRootPath ?? cwd)?.id
  }
  private get settings(): ReturnType<typeof readSettings> {
    return readSettings(this.backend.database.documents)
  }
  private readonly reader: ThreadReader = {
    patch: patch => {
      const viewers = this.shown.clientsOf(patch.threadId)
      if (viewers.length) this.backend.emit('ai-session-view:patch', patch, viewers)
    },
    whole: view => this.tellWhole(view),
    summary: summary => this.tellSummary(summary),
    get isBehind() {
      return process.stdout.writableLength > MAX_UNREAD
    },
  }
  private tellWhole(view: AiSessionView, to = this.shown.clientsOf(view.threadId)): void {
    const { threadId, revision, viewEpoch } = view
    if (to.length) this.backend.emit('ai-session-view:changed', { threadId, revision, viewEpoch, view }, to)
  }

  /** Sends a thread's summary to the lists of threads. */
  private tellSummary(summary: AiThreadSummary): void {
    this.onSummary?.(summary)
    const { threadId } = summary
    const isListed = belongsInLists(summary)
    if (isListed) this.backend.emit('ai-thread-summary:changed', { summary })
    else if (this.listed.has(threadId)) this.backend.emit('ai-thread-summary:removed', { threadId })
    this.listed[isListed ? 'add' : 'delete'](threadId)
  }

  /** Settles the threads that were working when Orvo last ended. Has to run before any thread is read. */
  private recover(): void {
    if (this.isRecovered) return
    this.isRecovered = true
    for (const id of this.store.listInterrupted()) {
      const stored = this.store.load(id)
      if (!stored) continue
      const { view, details, rows } = stored
      // The agent for which the assistant worked has ended, too.
      if (view.purpose === 'orvoCompanion') {
        this.store.delete(id)
        continue
      }
      const cut = view.turns.findLastIndex(({ role, streaming }) => role === 'assistant' && streaming)
      requeueUnanswered(view, details)
      settleInterrupted(view)
      // If the person has turned next steps off, the question whether to continue isn't shown. So the thread must not wait for
      // its answer.
      if (this.settings.aiNextStepSuggestions === false) view.nextStep = null
      const turn = view.turns[cut]
      if (turn) details.openFilesTurn = turn.id
      if (view.goal?.status === 'active') view.goal = { ...view.goal, status: 'paused' }
      view.revision++
      this.store.save({ view, details, rows }, summarizeThread(view, details))
    }
    setImmediate(() => void this.summarizeInterrupted())
  }
  /** Lists the files that interrupted turns have changed. Done after the threads are listed, because it may take long. */
  private async summarizeInterrupted(): Promise<void> {
    for (const id of this.store.listUnlisted()) this.find(id)?.record.tellSummary()
    this.onRecovered?.()
    this.continuePaid()
    await settleUndos(this.backend.database)
    for (const id of this.store.listUnsummarized()) {
      const thread = this.find(id)
      const turnId = thread?.record.details.openFilesTurn
      if (turnId) await thread.files.summarizeInterrupted(turnId)
    }
  }

  /** Called when budgets have changed or begun anew. Sends the prompts and resumes the goals that a spent budget has held back. */
  continuePaid(): void {
    const ids = new Set([...this.open.keys(), ...this.store.listContaining(BUDGET_SPENT)])
    for (const id of ids) this.find(id)?.continuePaid()
  }

  find(id: string): Thread | null {
    this.recover()
    const known = this.open.get(id)
    if (known) return known
    const stored = this.store.load(id)
    if (stored) settleBackground(stored.view)
    return stored && this.keep(stored)
  }
  get(id: string): Thread {
    const thread = this.find(id)
    if (!thread) throw new Error('This conversation no longer exists.')
    return thread
  }
  /** Throws the error by which the page asks the person, if the budget of an agent's account is spent. */
  requireBudget(account: string): void {
    const spent = this.host.findSpentBudget(account)
    if (spent) throw toBudgetError(spent)
  }
  /** Changes a thread's record, and tells its pages at once. */
  change(id: string, work: (view: AiSessionView) => void): null {
    const { record } = this.get(id)
    record.change(work)
    record.answer()
    return null
  }
  /** Finds a thread by the id of its running session, by its own id, or by "ai:" and its own id. */
  findBySession(key: string): Thread | null {
    const running = [...this.open.values()].find(({ record }) => record.view.backendSessionId === key)
    return running ?? this.find(key.replace(/^ai:/, ''))
  }
  /** Returns the threads of custom agents whose run hasn't ended. */
  listOpenRuns(): Thread[] {
    return this.store.listOpenRuns().flatMap(id => this.find(id) ?? [])
  }
  listOpen(): Thread[] {
    return [...this.open.values()]
  }
  listWorkingIn(folder: string): Thread[] {
    return this.listOpen().filter(
      ({ isWorking, record }) => isWorking && isPathInside(record.view.cwd, folder),
    )
  }
  private keep(stored: StoredThread): Thread {
    const thread = new Thread(new ThreadRecord(stored, this.store, this.reader), this.host)
    this.open.set(stored.view.threadId, thread)
    this.forgetIdle()
    return thread
  }
  private forgetIdle(): void {
    const idle = [...this.open].filter(([id, thread]) => !thread.isInUse && !this.shown.has(id))
    for (const [id, { record }] of idle.slice(0, -MAX_IDLE)) {
      record.answer()
      record.save()
      record.drop()
      this.open.delete(id)
    }
  }

  /** Returns the thread with the given id, and creates it if there is none. Calls at the same time create it only once. */
  ensure(spec: AiSessionSpec, allowLowDisk = false): Promise<Thread> {
    const { threadId } = spec
    // The person's consent to fill the disk is also needed for an existing thread, if it hasn't created its worktree yet.
    if (allowLowDisk) this.mayFillDisk.add(threadId)
    const known = this.find(threadId)
    if (known) return Promise.resolve(known)
    const making =
      this.making.get(threadId) ?? this.create(spec, allowLowDisk).finally(() => this.making.delete(threadId))
    this.making.set(threadId, making)
    return making
  }
  private async create(given: AiSessionSpec, allowLowDisk: boolean): Promise<Thread> {
    const named = [given.cwd, given.projectRootPath ?? '']
    await noteAnswering(named.filter(Boolean))
    // Accounts, worktrees and changes are found by real paths, but these may lead through a link.
    const [root = '', around] = named.map(path => {
      if (!path || !isAnswering(path)) return path
      requireInRepository(path)
      return toRealPath(path)
    })
    const spec = { ...given, cwd: root, projectRootPath: around || null }
    const { target } = spec
    // A worktree is only created with the first prompt, so that no worktree or branch is left when an unused thread is closed.
    const isForLater = target === 'newWorktree' && !!root && (spec.projectRootPath ?? root) === root
    const place = isForLater
      ? { cwd: root, projectRootPath: root, target }
      : await this.prepareFolder(spec, allowLowDisk)
    const session = createAiSession(spec.agentId, place.cwd, spec.label, spec.threadId, {
      ...place,
      model: spec.model ?? null,
      effort: spec.effort ?? null,
      speed: spec.speed ?? null,
      mode: spec.mode ?? 'agent',
      permissionMode: spec.permissionMode === 'agent-default' ? null : (spec.permissionMode ?? null),
      extendedContext: spec.extendedContext ?? false,
      purpose: spec.purpose ?? 'default',
    })
    const now = Date.now()
    const thread = this.keep({
      view: createSessionView(session),
      details: {
        createdAtMs: now,
        updatedAtMs: now,
        generatedTitle: null,
        firstPrompt: null,
        pinned: false,
        systemPrompt: spec.systemPrompt ?? null,
        lastTurnCompletedAtMs: null,
      },
      rows: [],
    })
    thread.record.save()
    thread.record.tellSummary()
    return thread
  }
  private async enterFolder(view: AiSessionView): Promise<ThreadPlace> {
    const { threadId } = view
    const root = view.projectRootPath ?? view.cwd
    await noteAnswering([root])
    if (isAnswering(root)) await requireProjectFolder(this.backend.database.documents, root)
    try {
      const place = await this.prepareFolder(view, this.mayFillDisk.has(threadId))
      this.mayFillDisk.delete(threadId)
      const { cwd, projectRootPath } = place
      const others = this.listWorkingIn(cwd).filter(thread => thread.record.view.threadId !== threadId)
      if (projectRootPath && cwd !== projectRootPath && !others.length)
        // A failure doesn't prevent the turn: the next pull request would only list commits again that were merged already.
        await this.worktrees
          .leaveArrivedCommits(projectRootPath, cwd)
          .catch((error: unknown) => console.error('[git] arrived commits stay in a worktree:', error))
      return place
    } catch (error) {
      const message = toErrorMessage(error)
      // The prefix of this error makes the page ask when a thread is opened. During a turn, only the plain error is shown.
      if (!message.startsWith(DISK_IS_FULL)) throw error
      throw new Error(message.slice(DISK_IS_FULL.length), { cause: error })
    }
  }
  /**
   * Returns the folder in which a thread's agent works. Creates the thread's worktree if needed, also when an earlier one is
   * missing.
   */
  async prepareFolder(spec: PlaceRequest, allowLowDisk = false): Promise<ThreadPlace> {
    const { link, target = 'local', threadId } = spec
    // A thread without a project works in the person's home folder.
    const cwd = spec.cwd || homeFolder()
    await whenStaying(cwd)
    await noteAnswering([cwd])
    const { documents } = this.backend.database
    const home = isAnswering(cwd) ? findWorktreeProject(documents, cwd)?.path : undefined
    const projectRootPath = spec.projectRootPath ?? home ?? null
    const root = projectRootPath ?? cwd
    const place = { cwd, projectRootPath, target }
    if (cwd === root) return target === 'local' ? place : this.makeWorktree({ cwd, threadId, allowLowDisk })
    // A pull request's checkout is found by its path, and the page sends the chat there.
    const isOfPull = link?.kind === 'pullRequestChat'
    const findLoss = () =>
      isOfPull ? findWorktreeLoss(cwd) : this.worktrees.findLoss({ id: threadId, folder: cwd })
    if (!isAnswering(cwd) || !findLoss()) return place
    // An automation's folder is part of its definition, so a missing one isn't replaced.
    if (target === 'local' && (link?.kind === 'automation' || !existsSync(root))) return place
    const before = this.renewing.get(cwd)
    if (before) {
      // Another thread is bringing the same folder back. A second worktree would be created if this thread didn't wait for it.
      await before.catch(() => {})
      return this.prepareFolder(spec, allowLowDisk)
    }
    const renewing = this.renewFolder(place, root, spec, allowLowDisk).finally(() =>
      this.renewing.delete(cwd),
    )
    this.renewing.set(cwd, renewing)
    return renewing
  }
  private async renewFolder(
    place: ThreadPlace,
    root: string,
    { link, threadId }: PlaceRequest,
    allowLowDisk: boolean,
  ): Promise<ThreadPlace> {
    await this.leaveFolder(place.cwd, threadId)
    if (await this.worktrees.restore(root, { id: threadId, folder: place.cwd })) return place
    const ofTask = link?.kind === 'task' && (await this.placeOfTask?.(link.taskId as string, place.cwd))
    if (ofTask) return { ...ofTask, target: ofTask.cwd === root ? 'local' : 'newWorktree' }
    return this.makeWorktree({ cwd: root, threadId, inPlaceOf: place.cwd, allowLowDisk })
  }
  private async makeWorktree(
    request: Pick<NewWorktree, 'cwd' | 'inPlaceOf' | 'allowLowDisk'> & { threadId: string },
  ): Promise<ThreadPlace> {
    const { details, view } = this.find(request.threadId)?.record ?? {}
    const { path, branch, folder } = await this.worktrees.create({
      ...request,
      threadTitle: view && details && threadTitle(view, details),
      nameHint: null,
    })
    settleIn(this.backend.database.documents, { id: request.threadId, folder }, !!request.inPlaceOf)
    this.onWorktree?.(request.threadId, { path, branch: branch ?? basename(path) })
    return { cwd: folder, projectRootPath: request.cwd, target: 'newWorktree' }
  }
  /**
   * Replaces the paths of moved folders in loaded threads and in stored turns, and ends agents that run at an old path. Called
   * after all other stored records have the new paths.
   */
  async followMoves(moves: FolderMoves): Promise<void> {
    const move = moveRecords(moves)
    const left = this.listOpen().filter(({ record }) => {
      const { turns: _, ...fields } = record.view
      const { cwd } = fields
      const moved = Object.entries(fields).map(([name, value]) => [name, move(value)])
      record.change(view => Object.assign(view, Object.fromEntries(moved)))
      record.answer()
      return record.view.cwd !== cwd
    })
    const ends = left.map(thread => thread.leaveFolder())
    const folders = Object.values(moves)
    const rename = renameFolders(moves)
    for (const summary of this.listSummaries()) {
      const places = [summary.cwd, summary.projectRootPath]
      if (!places.some(path => path && folders.some(folder => isPathInside(path, folder)))) continue
      this.tellSummary(summary)
      this.store.renameFolders(summary.threadId, rename)
      // Items without a moved path stay the same objects, so that only changed items are sent to the page.
      this.open.get(summary.threadId)?.record.change(view => {
        view.turns = view.turns.map(({ items, ...turn }) => ({ ...move(turn), items: items.map(move) }))
      })
      // Lets other work run between two threads, because there may be thousands.
      await nextRound()
    }
    await Promise.all(ends)
  }
  /**
   * Ends the agents in a folder that is missing or about to be. A process can't continue there, even after the folder was created
   * again.
   */
  private async leaveFolder(folder: string, threadId: string): Promise<void> {
    const there = this.listOpen().filter(({ isWorking, record: { view } }) => {
      return view.cwd === folder && (!isWorking || view.threadId === threadId)
    })
    await Promise.all(there.map(({ agent }) => agent.close()))
  }
  /** Removes a thread's worktree and its branch, if they still exist. */
  async removeWorktree(threadId: string, path: string): Promise<void> {
    const thread = this.get(threadId)
    const { cwd, projectRootPath } = thread.record.view
    const root = projectRootPath ?? cwd
    // Ends the agent first, because a running process can prevent its folder from being removed.
    await thread.close()
    const known = await this.worktrees.list(root)
    const endOthers = () => this.leaveFolder(path, threadId)
    if (known.some(worktree => worktree.path === path)) await this.worktrees.remove(root, path, endOthers)
  }
  /**
   * Lists texts that the person typed into new threads but never sent, the latest first. If `project` is null, returns those of
   * all projects.
   */
  listUnstarted(project: string | null): UnsentPrompt[] {
    return this.store
      .listUnstarted()
      .filter(({ archived, link, purpose }) => !archived && !link && purpose === 'default')
      .filter(({ cwd, projectRootPath }) => project === null || (projectRootPath ?? cwd) === project)
      .toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt))
      .flatMap(summary => {
        const { attachments, text } = this.find(summary.threadId)!.record.view.composer
        const written = text.trim() || attachments.map(({ name }) => name).join(', ')
        return written ? { ...threadSummaryToHistoryEntry(summary), text: written } : []
      })
  }

  isShown(threadId: string): boolean {
    return this.shown.has(threadId)
  }
  /**
   * Notes which threads a page shows. A thread that it didn't show before is sent as a whole, because the page has missed its
   * patches.
   */
  show(client: Client, threadIds: readonly string[], resync: readonly string[] | undefined): void {
    const before = this.shown.of(client)
    // Sends waiting patches before the whole thread, which includes their changes already. Sent after it, they would be applied
    // twice.
    for (const id of threadIds) if (!before.has(id)) this.open.get(id)?.record.answer()
    this.shown.set(client, threadIds)
    for (const id of this.shown.of(client))
      if (!before.has(id) || !resync || resync.includes(id)) {
        const thread = this.find(id)
        if (thread) this.tellWhole(thread.record.answer(), [client])
      }
  }

  listSummaries(): AiThreadSummary[] {
    this.recover()
    const summaries = this.store.listSummaries().filter(belongsInLists)
    for (const { threadId } of summaries) this.listed.add(threadId)
    return summaries
  }
  /**
   * Called when a client closes the pane of a thread. Deletes the thread if it has no prompt and no unsent text, unless another
   * client shows it: the next prompt written there would have no thread.
   */
  async detach(id: string, client: Client): Promise<void> {
    const thread = this.find(id)
    if (!thread || thread.isWorking || this.shown.clientsOf(id).some(viewer => viewer !== client)) return
    const { turns, composer, link, queuedPrompts } = thread.record.view
    // The chat of a task or pull request isn't deleted, because it is found again by its id.
    if (link?.kind.endsWith('Chat')) return
    if (!turns.length && !queuedPrompts.length && !composer.text.trim() && !composer.attachments.length)
      await this.delete(id)
  }
  async delete(id: string): Promise<void> {
    const thread = this.find(id)
    // An automation may await the thread's work, and the agents that it has called may go on.
    thread?.work.stop(true)
    await thread?.close()
    thread?.record.drop()
    this.open.delete(id)
    this.store.delete(id)
    forgetHome(this.backend.database.documents, id)
    this.backend.emit('ai-thread-summary:removed', { threadId: id })
  }

  /**
   * Ends all agents when Orvo quits. Their turns stay open in the database, and the next start settles them as it does after a
   * crash.
   */
  async end(): Promise<void> {
    const agents = [...this.open.values()].map(thread => {
      thread.record.answer()
      thread.record.drop()
      return thread.agent.close()
    })
    await Promise.all(agents)
  }
}
