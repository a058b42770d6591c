import { randomUUID } from 'node:crypto'
import type { GitCommitSplitPlan } from '@shared/contract/commit-split.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { SPLIT_CHAT_PREFIX } from '@shared/ids.ts'
import type { AgentWork, WorkEnd } from '../../ai/work-threads.ts'
import type { SplitChanges } from './split-changes.ts'
import { gitClient } from '../git-client.ts'
import type { Backend, Service } from '../../service.ts'
import { readSettings } from '../../settings/settings-service.ts'
import { findProject } from '../../workspace/app-data.ts'
import { createSplitTools, type SplitDesk } from './split-tools.ts'

const KIND = 'commit-split'
/** Threads of splits begin so; only their agents have its tools. */
const THREAD = 'split-'
const SOURCE = { kind: 'kickoff', feature: 'commitSplit' } as const
const FORGOTTEN =
  'You did not call `finish_commit_plan`, so the plan is not ready. Assign any remaining chunks with `commit`, then call `finish_commit_plan` exactly once. Then stop — nothing else is needed.'

interface StoredSplit {
  cwd: string
  /** The commit on which the changes were made. */
  base: string
  plan: GitCommitSplitPlan
  /** What there was before a new plan was asked for. */
  former?: { base: string; plan: GitCommitSplitPlan }
}

const writePrompt = (subjects: readonly string[]) =>
  `Arrange the uncommitted changes of this folder into a series of commits that a person can review one by one.

Look at them with \`list_changed_files\` and \`get_file_diff\`, then write each commit with \`commit\`: one purpose each, in an order in which every step makes sense by itself. Every chunk belongs to one commit. Use no other tools: neither change files nor run commands. When all is assigned, call \`finish_commit_plan\` exactly once, then stop.
${subjects.length ? `\nThe latest commits are worded so:\n${subjects.map(subject => `- ${subject}`).join('\n')}\n` : ''}`

/** Lets an agent propose how the changes of a folder could be committed in steps, and creates those commits. */
export function createCommitSplitService(
  backend: Backend,
  work: AgentWork,
  linkThread: (threadId: string, link: { kind: string; [detail: string]: unknown }) => void,
): Service {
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
  /** The plan on which the agent of a thread works; once it is ready, the person may ask for changes there or in a chat. */
  const findOf = (threadId: string) =>
    documents()
      .list<StoredSplit>(KIND)
      .find(
        ({ plan }) =>
          [plan.threadId, plan.chatThreadId].includes(threadId) &&
          ['drafting', 'ready'].includes(plan.status),
      )
  /** Keeps what the plans of a folder were made from. Where that fails, git still has it for two weeks. */
  const hold = (cwd: string) => {
    const { former, plan } = find(cwd) ?? {}
    const shas = new Set([plan, former?.plan].flatMap(known => known?.worktreeSnapshotSha ?? []))
    void gitClient.run('holdCaptured', { cwd, shas: [...shas] }).catch(() => {})
  }
  function drop(cwd: string): void {
    const { chatThreadId } = find(cwd)?.plan ?? {}
    documents().delete(KIND, cwd)
    if (chatThreadId) work.archive(chatThreadId)
    hold(cwd)
    tell(cwd)
  }
  function draft(threadId: string, change: Partial<GitCommitSplitPlan>): void {
    const split = findOf(threadId)
    if (split) put({ ...split, plan: { ...split.plan, ...change } })
  }

  /** What agents are at now, by thread. */
  const running = new Map<string, { cwd: string; turns: number; activity: string | null }>()
  const applying = new Set<string>()
  function requireStill(cwd: string): void {
    if (applying.has(cwd)) throw new Error('The commits are being created.')
  }
  const findCreated = ({ base, cwd, plan: { commits } }: StoredSplit) =>
    gitClient.run('findCreatedCommits', { cwd, base, commits })
  /** After whoever created the commits was killed, the folder tells how far it came. */
  async function findSettled(cwd: string): Promise<StoredSplit | undefined> {
    const split = find(cwd)
    if (split?.plan.status !== 'applying' || applying.has(cwd)) return split
    const { plan } = split
    const { commits } = plan
    const createdShas = await findCreated(split)
    const isDone = createdShas.length === commits.length
    const applied = {
      createdShas,
      error: isDone ? null : 'Orvo was interrupted while it created the commits.',
    }
    return { ...split, plan: { ...plan, status: isDone ? 'applied' : 'failed', applied } }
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
      readPatch: path => gitClient.run('readSplitPatch', { cwd, base, sha: plan.worktreeSnapshotSha, path }),
      note(activity, commits) {
        const run = running.get(threadId)
        if (run) run.activity = activity
        if (commits) draft(threadId, { commits })
        else tell(cwd)
      },
      finish: () => draft(threadId, { status: 'ready' }),
    }
  }
  const tools = createSplitTools(deskOf)
  // Whoever talks with the person may ask for more than these. The narrower name is looked for first.
  work.offerTools(SPLIT_CHAT_PREFIX, tools)
  work.offerTools(THREAD, tools, { alone: true })

  async function follow(threadId: string, cwd: string, begin: () => Promise<WorkEnd>): Promise<void> {
    const run = { cwd, turns: 0, activity: null }
    running.set(threadId, run)
    const isOpen = () => findOf(threadId)?.plan.status === 'drafting'
    const failure = { message: 'The run stopped without finishing the plan.', deniedToolCalls: 0 }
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
    if (isOpen()) draft(threadId, { failure })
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
        requireStill(cwd)
        end(cwd)
        const former = find(cwd)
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
        const isKept = former?.plan.status === 'ready'
        const split = { cwd, base, plan: { ...plan, commits: [] } }
        put(isKept ? { ...split, former: { base: former.base, plan: former.plan } } : split)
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
        const plan = (await findSettled(cwd))?.plan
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
        const split = require(cwd)
        if (!message.trim()) throw new Error('A commit needs a message.')
        const commits = split.plan.commits.map(commit =>
          commit.id === commitId ? { ...commit, message: message.trim() } : commit,
        )
        put({ ...split, plan: { ...split.plan, commits } })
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
        // Of two panes that begin one at once, the first keeps it.
        if (chatThreadId) return { snapshotId, chatThreadId }
        linkThread(threadId, { kind: 'gitCommitSplitChat', gitCwd: cwd, gitSplitSnapshotId: snapshotId })
        put({ ...split, plan: { ...split.plan, chatThreadId: threadId } })
        return { snapshotId, chatThreadId: threadId }
      },
      async apply_git_commit_split({ cwd, noVerify, snapshotId }) {
        const split = require(cwd, await findSettled(cwd))
        const { plan } = split
        if (plan.snapshotId !== snapshotId) throw new Error('The plan has changed. Look at it again.')
        if (applying.has(cwd)) throw new Error('The commits are being created already.')
        applying.add(cwd)
        try {
          put({ ...split, plan: { ...plan, status: 'applying' } })
          const applied = await gitClient.run('applySplit', {
            cwd,
            base: split.base,
            sha: plan.worktreeSnapshotSha,
            commits: plan.commits,
            createdShas: plan.applied?.createdShas ?? [],
            noVerify,
          })
          return put({ ...split, plan: { ...plan, status: applied.error ? 'failed' : 'applied', applied } })
        } catch (error) {
          // Git may have been killed after some of them.
          const created = await findCreated(split).catch(() => [])
          if (created.length <= (plan.applied?.createdShas.length ?? 0)) put(split)
          throw error
        } finally {
          applying.delete(cwd)
          tell(cwd)
        }
      },
      async undo_git_commit_split({ cwd }) {
        requireStill(cwd)
        const split = require(cwd, await findSettled(cwd))
        const { applied, ...plan } = split.plan
        if (applied?.createdShas.length)
          await gitClient.run('undoSplit', { cwd, base: split.base, createdShas: applied.createdShas })
        return put({ ...split, plan: { ...plan, status: 'ready' } })
      },
    },
  }
}
