import { randomUUID } from 'node:crypto'
import type { GitCommitSplitPlan } from '@shared/contract/commit-split.ts'
import { reasonOf, toErrorMessage } from '@shared/errors.ts'
import { SPLIT_CHAT_PREFIX } from '@shared/ids.ts'
import type { AgentWork, WorkEnd } from '../../ai/work-threads.ts'
import type { SplitChanges } from './split-changes.ts'
import { gitClient } from '../git-client.ts'
import type { Backend, Service } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { findProject } from '../../workspace/app-data.ts'
import { createSplitTools, type SplitDesk } from './split-tools.ts'

const KIND = 'commit-split'
/** Prefix of the ids of threads that plan a split. Only their agents get the tools for splitting. */
const THREAD = 'split-'
const SOURCE = { kind: 'kickoff', feature: 'commitSplit' } as const
const UNFINISHED = 'The run stopped without finishing the plan.'
const FORGOTTEN =
  'You did not call `finish_commit_plan`, so the plan is not ready. Assign any remaining chunks with `commit`, then call `finish_commit_plan` exactly once. Then stop — nothing else is needed.'

interface StoredSplit {
  cwd: string
  /** The commit that was checked out when the changes were captured. */
  base: string
  plan: GitCommitSplitPlan
  /** The captured commit of what was staged before the first planned commit. */
  staged?: string
  /** The last created commit. The index was updated to it after an interruption, which must not happen twice. */
  caughtUp?: string
  /** The plan that this one replaces. It is restored when this one fails or is cancelled. */
  former?: { base: string; plan: GitCommitSplitPlan }
}
const countCreated = ({ applied }: GitCommitSplitPlan) => applied?.createdShas.length ?? 0

const writePrompt = (subjects: readonly string[]) =>
  `Arrange the uncommitted changes of this folder into a series of commits that a person can review one by one.

Look at them with \`list_changed_files\` and \`get_file_diff\`, then write each commit with \`commit\`: one purpose each, in an order in which every step makes sense by itself. Every chunk belongs to one commit. Use no other tools: neither change files nor run commands. When all is assigned, call \`finish_commit_plan\` exactly once, then stop.
${subjects.length ? `\nThe latest commits are worded so:\n${subjects.map(subject => `- ${subject}`).join('\n')}\n` : ''}`

/** Lets an agent propose how to split a folder's changes into several commits, and creates them. */
export function createCommitSplitService(backend: Backend, work: AgentWork): Service {
  const documents = () => backend.database.documents
  const find = (cwd: string) => documents().get<StoredSplit>(KIND, cwd)
  const tell = (cwd: string) => backend.emit('git:commit-split-changed', { cwd })
  function put(split: StoredSplit): GitCommitSplitPlan {
    documents().put(KIND, split.cwd, split)
    tell(split.cwd)
    return split.plan
  }
  function require(cwd: string, split = find(cwd)): StoredSplit {
    if (!split) throw new Error('There is no plan for this folder any more.')
    return split
  }
  /**
   * Finds the plan that a thread works on. A plan has two threads: the agent's that made it, and the chat in which the person
   * asks for changes.
   */
  const findOf = (threadId: string) =>
    documents()
      .list<StoredSplit>(KIND)
      .find(
        ({ plan }) =>
          [plan.threadId, plan.chatThreadId].includes(threadId) &&
          ['drafting', 'ready'].includes(plan.status),
      )
  let held: Promise<unknown> = Promise.resolve()
  /**
   * Protects the captured commits of a folder's plans from git's garbage collection. Failures are ignored, because git keeps new
   * objects for two weeks anyway. Calls run one at a time, so that the last one decides.
   */
  const hold = (cwd: string) => {
    held = held.then(() => {
      const { former, plan, staged = [] } = find(cwd) ?? {}
      const shas = [plan, former?.plan].flatMap(known => known?.worktreeSnapshotSha ?? []).concat(staged)
      return gitClient.run('holdCaptured', { cwd, shas: [...new Set(shas)] }).catch(() => {})
    })
  }
  function drop(cwd: string): void {
    const { chatThreadId } = find(cwd)?.plan ?? {}
    documents().delete(KIND, cwd)
    if (chatThreadId) work.archive(chatThreadId)
    hold(cwd)
    tell(cwd)
  }
  /** Changes a plan. Reads it from the database first, because it may have changed during the caller's `await`. */
  function change(cwd: string, changes: Partial<GitCommitSplitPlan>): GitCommitSplitPlan {
    const split = require(cwd)
    const { plan } = split
    const revision = (plan.revision ?? 0) + (changes.commits ? 1 : 0)
    return put({ ...split, plan: { ...plan, ...changes, revision } })
  }
  function draft(threadId: string, changes: Partial<GitCommitSplitPlan>): void {
    const split = findOf(threadId)
    if (split) change(split.cwd, changes)
  }
  /** Records that planning failed. If the plan was to replace an older one, the older one is restored. */
  function fail(split: StoredSplit, failure: GitCommitSplitPlan['failure']): StoredSplit {
    const { cwd, former, plan } = split
    put({ ...(former ? { cwd, ...former } : split), plan: { ...(former?.plan ?? plan), failure } })
    if (former) hold(cwd)
    return require(cwd)
  }

  const running = new Map<string, { cwd: string; turns: number; activity: string | null }>()
  /** Work in progress on the commits of a folder ("created", "undone"), for the message that refuses other work. */
  const busy = new Map<string, string>()
  function requireStill(cwd: string): void {
    const doing = busy.get(cwd)
    if (doing) throw new Error(`The commits are being ${doing}.`)
  }
  const findCreated = ({ base, cwd, plan: { commits, worktreeSnapshotSha: sha } }: StoredSplit) =>
    gitClient.run('findCreatedCommits', { cwd, base, sha, commits })
  /** Updates the index after an interruption. Done only once for each commit, or it would undo what the person staged since. */
  async function catchUp({ base, caughtUp, cwd, staged = base }: StoredSplit, sha: string): Promise<void> {
    if (caughtUp === sha) return
    await gitClient.run('catchUpIndex', { cwd, sha, staged })
    const now = find(cwd)
    if (now) documents().put(KIND, cwd, { ...now, caughtUp: sha })
  }
  /** Corrects the status of a plan if Orvo quit while an agent was drafting it, or while its commits were created. */
  async function settle(cwd: string): Promise<StoredSplit | undefined> {
    const split = find(cwd)
    if (!split) return undefined
    const { former, plan } = split
    if (plan.status === 'drafting' && former && !running.has(plan.threadId))
      return fail(split, { message: UNFINISHED })
    if (plan.status !== 'applying') return split
    // Creating the commits was interrupted. Counts those that exist.
    const { commits } = plan
    const createdShas = await findCreated(split)
    if (createdShas.length) await catchUp(split, createdShas.at(-1)!)
    const isDone = createdShas.length === commits.length
    const applied = {
      createdShas,
      error: isDone ? null : 'Orvo was interrupted while it created the commits.',
    }
    return { ...split, plan: { ...plan, status: isDone ? 'applied' : 'failed', applied } }
  }
  /** Refuses other work on the folder's plan and its commits until `work` ends. */
  async function whileBusy<T>(
    cwd: string,
    doing: string,
    work: (split: StoredSplit) => Promise<T>,
  ): Promise<T> {
    requireStill(cwd)
    busy.set(cwd, doing)
    try {
      return await work(require(cwd, await settle(cwd)))
    } finally {
      busy.delete(cwd)
      tell(cwd)
    }
  }
  const changes = new Map<string, Promise<SplitChanges>>()
  function readChanges({ base, cwd, plan }: StoredSplit): Promise<SplitChanges> {
    const known = changes.get(plan.snapshotId)
    if (known) return known
    const read = gitClient.run('readSplitChanges', { cwd, base, sha: plan.worktreeSnapshotSha })
    changes.set(plan.snapshotId, read)
    read.catch(() => changes.delete(plan.snapshotId))
    return read
  }

  function deskOf(threadId: string): SplitDesk | undefined {
    const split = findOf(threadId)
    if (!split) return undefined
    const { base, cwd, plan } = split
    return {
      get commits() {
        return findOf(threadId)?.plan.commits ?? []
      },
      readChanges: () => readChanges(split),
      async readPatch(path) {
        const file = (await readChanges(split)).files.find(known => known.path === path)
        if (!file) throw new Error(`${path} has not changed.`)
        const paths = [path, file.previousPath].filter(known => known !== null)
        return await gitClient.run('readSplitPatch', { cwd, base, sha: plan.worktreeSnapshotSha, paths })
      },
      note(activity, commits) {
        const run = running.get(threadId)
        if (run) run.activity = activity
        if (commits) draft(threadId, { commits })
        else tell(cwd)
      },
      finish() {
        const found = findOf(threadId)
        if (!found) return
        const { former, ...split } = found
        put({ ...split, plan: { ...split.plan, status: 'ready' } })
        if (former?.plan.chatThreadId) work.archive(former.plan.chatThreadId)
        hold(cwd)
      },
    }
  }
  const tools = createSplitTools(deskOf)
  // A chat's agent keeps its other tools, while an agent that only plans has these alone. The longer prefix is registered first,
  // because the first match counts.
  work.offerTools(SPLIT_CHAT_PREFIX, tools)
  work.offerTools(THREAD, tools, { alone: true })

  async function follow(threadId: string, cwd: string, begin: () => Promise<WorkEnd>): Promise<void> {
    const run = { cwd, turns: 0, activity: null }
    running.set(threadId, run)
    const isOpen = () => findOf(threadId)?.plan.status === 'drafting'
    const failure = { message: UNFINISHED, deniedToolCalls: 0 }
    try {
      let end = await begin()
      if (end.outcome === 'done' && isOpen()) {
        run.turns++
        end = await work.say(threadId, FORGOTTEN, SOURCE)
      }
      failure.message = end.error ?? failure.message
      failure.deniedToolCalls = end.refusals ?? 0
    } catch (error) {
      failure.message = toErrorMessage(error)
    }
    running.delete(threadId)
    const split = findOf(threadId)
    if (split?.plan.status === 'drafting') fail(split, failure)
    tell(cwd)
  }
  function end(cwd: string): void {
    for (const [threadId, run] of running) if (run.cwd === cwd) work.stop(threadId)
  }

  return {
    handlers: {
      async start_git_commit_split({ cwd, projectId }) {
        requireStill(cwd)
        const { gitCommitSplitEffort, gitCommitSplitModel, gitCommitSplitProvider } =
          readSettings(documents())
        const { base, sha } = await gitClient.run('captureChanges', { cwd })
        const { recentSubjects = [] } = (await gitClient.run('readChangeDigest', { cwd })) ?? {}
        const known = await settle(cwd)
        requireStill(cwd)
        const isKept = known && ['failed', 'ready'].includes(known.plan.status) && !countCreated(known.plan)
        const former = isKept ? { base: known.base, plan: known.plan } : known?.former
        end(cwd)
        const threadId = `${THREAD}${randomUUID()}`
        const snapshotId = randomUUID()
        const link = { kind: 'gitCommitSplit', gitCwd: cwd, gitSplitSnapshotId: snapshotId }
        const begin = () =>
          work.run(
            {
              threadId,
              title: 'Split commits',
              cwd,
              projectRootPath: findProject(documents(), projectId).path,
              agent: {
                agentId: gitCommitSplitProvider ?? null,
                model: gitCommitSplitModel ?? null,
                effort: gitCommitSplitEffort ?? null,
                speed: null,
              },
              readOnly: true,
              permissionMode: null,
              link,
              source: SOURCE,
            },
            writePrompt(recentSubjects),
          )
        const plan = {
          status: 'drafting',
          snapshotId,
          worktreeSnapshotSha: sha,
          threadId,
          commits: [],
        } as const
        put({ cwd, base, plan: { ...plan, commits: [] }, ...(former && { former }) })
        hold(cwd)
        void follow(threadId, cwd, begin)
        tell(cwd)
        return { threadId }
      },
      cancel_git_commit_split({ cwd }) {
        const split = find(cwd)
        if (split?.plan.status === 'drafting') {
          if (split.former) {
            put({ cwd, ...split.former })
            hold(cwd)
          } else drop(cwd)
        }
        end(cwd)
        tell(cwd)
        return null
      },
      async get_git_commit_split_plan({ cwd }) {
        const plan = (busy.has(cwd) ? find(cwd) : await settle(cwd))?.plan
        if (!plan) return null
        const run = running.get(plan.threadId)
        const isRunning = run && plan.status === 'drafting'
        return isRunning ? { ...plan, progress: { turns: run.turns, activity: run.activity } } : plan
      },
      async get_git_commit_split_snapshot({ cwd, snapshotId }) {
        const split = find(cwd)
        return split?.plan.snapshotId === snapshotId ? { snapshotId, ...(await readChanges(split)) } : null
      },
      async get_git_commit_split_staleness({ cwd }) {
        const { base, plan } = require(cwd)
        return await gitClient.run('checkSplit', { cwd, base, sha: plan.worktreeSnapshotSha })
      },
      set_git_commit_split_commit_message({ commitId, cwd, message }) {
        requireStill(cwd)
        const { plan } = require(cwd)
        if (!message.trim()) throw new Error('A commit needs a message.')
        const index = plan.commits.findIndex(({ id }) => id === commitId)
        if (index < 0) throw new Error('This commit is no longer in the plan.')
        if (!['failed', 'ready'].includes(plan.status) || index < countCreated(plan))
          throw new Error('This commit was created already.')
        const commits = plan.commits.map(commit =>
          commit.id === commitId ? { ...commit, message: message.trim() } : commit,
        )
        change(cwd, { commits })
        return null
      },
      discard_git_commit_split_plan({ cwd }) {
        requireStill(cwd)
        end(cwd)
        changes.clear()
        drop(cwd)
        return null
      },
      link_ai_thread_to_git_commit_split_chat({ cwd, threadId }) {
        const split = require(cwd)
        const { chatThreadId, snapshotId } = split.plan
        // Two panes may begin a chat about the same plan at the same time. The first one's thread is kept for both.
        if (chatThreadId) return { snapshotId, chatThreadId }
        work.link(threadId, { kind: 'gitCommitSplitChat', gitCwd: cwd, gitSplitSnapshotId: snapshotId })
        put({ ...split, plan: { ...split.plan, chatThreadId: threadId } })
        return { snapshotId, chatThreadId: threadId }
      },
      apply_git_commit_split: ({ cwd, noVerify, revision, snapshotId }) =>
        whileBusy(cwd, 'created', async split => {
          const { base, plan } = split
          if (plan.snapshotId !== snapshotId || (plan.revision ?? 0) !== revision)
            throw new Error('The plan has changed. Look at it again.')
          const createdShas = plan.applied?.createdShas ?? []
          const staged =
            (createdShas.length ? split.staged : null) ?? (await gitClient.run('captureStaged', { cwd }))
          const { failure: _, ...rest } = plan
          put({ ...split, staged, plan: { ...rest, status: 'applying' } })
          hold(cwd)
          const { commits, worktreeSnapshotSha: sha } = plan
          try {
            const request = { cwd, base, sha, commits, createdShas, noVerify }
            const applied = await gitClient.run('applySplit', request)
            return change(cwd, { status: applied.error ? 'failed' : 'applied', applied })
          } catch (error) {
            // The git process may have been killed after some commits, so those that exist are counted. All other failures come
            // before the first commit.
            const isCut = reasonOf(error) === 'unanswered'
            const created = isCut ? await findCreated(split).catch(() => []) : []
            if (created.length <= createdShas.length) change(cwd, { status: plan.status })
            throw error
          }
        }),
      undo_git_commit_split: ({ cwd }) =>
        whileBusy(cwd, 'taken back', async ({ base, plan, staged = base }) => {
          const { createdShas = [] } = plan.applied ?? {}
          if (createdShas.length) await gitClient.run('undoSplit', { cwd, base, createdShas, staged })
          return change(cwd, { status: 'ready', applied: undefined })
        }),
    },
  }
}
