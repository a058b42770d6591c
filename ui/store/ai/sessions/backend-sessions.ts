import { isPathInside, isSameFolder } from '@shared/paths.ts'
import { toRaw } from 'vue'
import { clearStreamingFields } from '@shared/ai/reduce-session-event.ts'
import type { AiSession, AiSessionView } from '@shared/ai/session-records.ts'
import {
  isAiSessionView,
  isSessionBegun,
  isSessionViewReply,
  type PageAiSession,
} from '@/model/ai/page-session.ts'
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { buildAiSessionSpec } from '@/model/ai/models/session-spec.ts'
import { findAiPaneForThread } from '@/model/ai/threads/find-thread-pane.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { withTimeLimit } from '@/model/app/time-limit.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { attempt } from '../../app/attempt.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import { listNewWorktree } from '../../git/new-worktrees.ts'
import { isHardDiskRefusal, runWithWorktreeSpaceCheck } from '../../disk-space/worktree-space-check.ts'
import { type AiContext, createLossGuard } from '../ai-context.ts'
import { usualPermissionMode } from '../ai-storage.ts'
import { holdSession } from './held-sessions.ts'
import { discardTurnTiming } from '../turn-timings.ts'

/**
 * Time limit for loading a thread. If the thread needs a new worktree, that may take longer, but the next attempt finds the
 * thread.
 */
const ENSURE_VIEW_TIMEOUT_MS = 15_000

export interface BackendSessions {
  /**
   * Creates or loads the thread for a session. Concurrent calls share one request. Resolves with null if the reply is outdated or
   * contains no thread.
   */
  ensureBackendSessionView: (key: string, session: AiSession) => Promise<AiSessionView | null>
  ensureBackendSessionStarted: (key: string, session: PageAiSession) => Promise<void>
  /** Whether the session's agent can start. It can't if it needs a new worktree, but belongs to no project. */
  ensureWorktreeTarget: (key: string, session: AiSession) => boolean
  /**
   * Moves a thread without prompts, and its unsent text, to another folder of the project. If `cwd` is null, the thread gets a
   * new worktree with its first prompt. Returns false if it couldn't be moved.
   */
  moveUnsentThread: (threadId: string, cwd: string | null) => Promise<boolean>
  /**
   * Call when the backend has moved a thread, for example to a new worktree in place of a deleted one. Updates its panes and the
   * list of worktrees.
   */
  followMovedThread: (key: string, view: AiSessionView) => Promise<void>
  /** Reloads the list of worktrees if the thread's worktree is missing there, as it may have been created again. */
  findRemadeWorktree: (key: string, view: AiSessionView) => void
  /** Detaches the session from its agent, so that the next prompt starts a new one. */
  resetBackendSession: (
    session: AiSession,
    options?: { clearTurns?: boolean; clearMetrics?: boolean; clearConfigOptions?: boolean },
  ) => void
}

export function createBackendSessions(context: AiContext): BackendSessions {
  const { state, store, ai, leases, inflight, syncPaneStatusesAround: synced } = context
  const projectOf = ({ projectRootPath, cwd }: AiSession) => store.getProjectForCwd(projectRootPath ?? cwd)
  const specOf = (session: AiSession) => buildAiSessionSpec(session, state.settings)

  function listMadeWorktree(place: Pick<AiSession, 'threadId' | 'cwd' | 'projectRootPath' | 'target'>): void {
    const project = store.getProjectForCwd(place.projectRootPath ?? place.cwd)
    if (!project || place.target !== 'newWorktree') return
    // Until its first prompt, the thread has the project's own folder. If that was listed as a worktree, it would seem to be
    // removed as soon as the list is loaded, and the thread would be closed.
    if (!isSameFolder(place.cwd, project.path)) listNewWorktree(state, project.id, place.cwd, place.threadId)
  }
  async function readNewWorktree(session: AiSession, target: AiSession['target'] | undefined): Promise<void> {
    const project = projectOf(session)
    if (project && target === 'newWorktree') await store.refreshProjectEnvs(project.id)
  }

  function followPlace(threadId: string): void {
    const pane = findAiPaneForThread(allTabs(state), threadId)
    if (pane?.isActiveThread) store.followShownAiThread(pane.tabId, pane.paneId)
  }

  /**
   * Checks the disk space before a new worktree is created, and asks if there is little. The time limit excludes that question.
   */
  async function createWithWorktreeCheck<Reply>(
    session: AiSession,
    create: (allowance: { allowLowDisk?: true }) => Promise<Reply>,
  ): Promise<Reply> {
    const project = session.target === 'newWorktree' ? projectOf(session) : null
    if (!project) return create({})
    const { cwd } = session
    const worktrees = state.git.linkedWorktrees[project.id]
    const isMissing = worktrees && !worktrees.some(({ path }) => isSameFolder(path, cwd))
    if (isMissing || isSameFolder(cwd, session.projectRootPath?.trim() || project.path))
      return runWithWorktreeSpaceCheck(state, project.id, create)
    try {
      return await create({})
    } catch (error) {
      if (!isHardDiskRefusal(error)) throw error
      return runWithWorktreeSpaceCheck(state, project.id, create, { force: true })
    }
  }

  async function ensureView(key: string, session: AiSession) {
    const isCurrent = createStaleResultGuard(state)
    const before = session.cwd
    // The default permission mode is for a thread that was deleted and is created again. An existing thread keeps its own.
    const usual = session.recovering && { permissionMode: usualPermissionMode(state, session.provider) }
    const spec = specOf({ ...session, ...usual })
    const view = await createWithWorktreeCheck(session, allowance =>
      synced(() =>
        withTimeLimit(
          invokeBackend('ensure_ai_session_view', { spec, ...allowance }),
          ENSURE_VIEW_TIMEOUT_MS,
          'Timed out loading this conversation.',
        ),
      ),
    )
    if (!isCurrent() || !isSessionViewReply(view)) return null
    const threadKey = aiThreadSessionKey(view.threadId)
    const held = state.aiSessions[key]
    if (threadKey !== key && held) {
      ai.stopSettingsWatch(key)
      holdSession(state, threadKey, held)
      delete state.aiSessions[key]
    }
    const { threadId, cwd, projectRootPath, target, provider } = view
    const { model, effort, speed, mode, permissionMode, extendedContext } = view
    const where = { threadId, cwd, projectRootPath, target, provider }
    if (before !== cwd) listMadeWorktree(view)
    ai.updateSessionBindings(key, { ...where, model, effort, speed, mode, permissionMode, extendedContext })
    ai.applyView(view)
    await ai.applyEarlySettings(threadKey)
    await readNewWorktree(view, target)
    if (before !== cwd) followPlace(threadId)
    return view
  }

  async function startOwnSession(key: string, session: PageAiSession, check: () => void): Promise<void> {
    const created = await createWithWorktreeCheck(session, allowance =>
      synced(() => invokeBackend('create_ai_session', { spec: specOf(session), ...allowance })),
    )
    check()
    if (!Object.values(state.aiSessions).some(held => toRaw(held) === toRaw(session))) {
      // The session was closed meanwhile, and nothing else would stop its agent.
      await invokeBackend('close_ai_session', { sessionId: created.id })
      throw new Error('The conversation was closed.')
    }
    session.backendSessionId = created.id
    // The page must receive the session's events before the agent starts. The first ones would otherwise be lost.
    await leases.ensure(created.id)
    check()
    if (session.backendSessionId !== created.id) return leases.release(created.id)
    const { cwd, projectRootPath = null, target = session.target, threadId } = created.spec
    const settled = { cwd, projectRootPath, target, threadId }
    const isChanged = Object.entries(settled).some(([name, value]) => session[name as 'cwd'] !== value)
    Object.assign(session, settled)
    if (isChanged) ai.updateSessionBindings(key, settled)
    ai.broadcastPromptState(session)
    await readNewWorktree(session, target)
    check()
    await synced(() => invokeBackend('init_ai_session', { sessionId: created.id }))
    check()
  }

  function resetBackendSession(
    session: AiSession,
    { clearTurns = false, clearMetrics = false, clearConfigOptions = false } = {},
  ): void {
    const former = session.backendSessionId
    leases.release(former)
    clearStreamingFields(session)
    discardTurnTiming(session)
    Object.assign(session, {
      backendSessionId: null,
      cliSessionId: null,
      pendingPermissions: [],
      pendingQuestions: [],
      planEntries: [],
      pendingPlan: null,
      error: null,
      turnStartedAtMs: null,
      status: 'ready',
      ...(clearTurns && { turns: [], queuedPrompts: [] }),
      ...(clearMetrics && {
        totalInputTokens: 0,
        totalOutputTokens: 0,
        totalCostUsd: 0,
        totalThoughtTokens: 0,
        totalCachedReadTokens: 0,
        totalCachedWriteTokens: 0,
        contextUsedTokens: null,
        contextSize: null,
      }),
      ...(clearConfigOptions && { configOptions: [] }),
    } satisfies Partial<AiSession>)
    if (former)
      synced(() => invokeBackend('close_ai_session', { sessionId: former })).catch((error: unknown) =>
        console.warn('[ai-session] close backend session failed:', error),
      )
  }

  async function followMovedThread(
    key: string,
    { threadId, cwd, projectRootPath, target }: AiSessionView,
  ): Promise<void> {
    listMadeWorktree({ threadId, cwd, projectRootPath, target })
    ai.updateSessionBindings(key, { threadId, cwd, projectRootPath, target })
    const session = state.aiSessions[key]
    if (session) await readNewWorktree(session, target)
    followPlace(threadId)
  }

  return {
    ensureBackendSessionView(key, session) {
      const running = inflight.get(key) as Promise<AiSessionView | null> | undefined
      if (running) return running
      const run = ensureView(key, session).finally(() => {
        if (inflight.get(key) === run) inflight.delete(key)
      })
      inflight.set(key, run)
      return run
    },
    async ensureBackendSessionStarted(key, session) {
      const check = createLossGuard(context, createStaleResultGuard(state))
      if (isAiSessionView(session)) {
        const { threadId } = session
        const view = await synced(() => invokeBackend('start_ai_session_runtime', { threadId }))
        check()
        ai.applyView(view)
      } else if (session.backendSessionId) {
        await leases.ensure(session.backendSessionId)
        check()
      } else await startOwnSession(key, session, check)
    },
    ensureWorktreeTarget(key, session) {
      if (session.target !== 'newWorktree') return true
      if (!session.turns.length && !session.backendSessionId) {
        const project = projectOf(session)
        if (!project) {
          state.error = 'Cannot create AI worktree without a Git project.'
          return false
        }
        session.projectRootPath = project.path
        ai.updateSessionBindings(key, { projectRootPath: project.path, target: 'newWorktree' })
      }
      const root = session.projectRootPath
      if (!root || isSameFolder(session.cwd, root)) return true
      const project = store.getProjectForCwd(root)
      const worktrees = project && state.git.linkedWorktrees[project.id]
      const isThere = worktrees?.some(({ path }) => isSameFolder(path, session.cwd))
      if (!worktrees || isThere) return true
      // The session's worktree was deleted. It is detached from its agent, and gets a new worktree with the next prompt.
      resetBackendSession(session)
      session.cwd = root
      ai.updateSessionBindings(key, { cwd: root, projectRootPath: root, target: 'newWorktree' })
      return true
    },
    resetBackendSession,
    async moveUnsentThread(threadId, cwd) {
      const key = aiThreadSessionKey(threadId)
      const findUnsent = () => {
        const session = state.aiSessions[key]
        const isPlain = session?.purpose === 'default' && !(isAiSessionView(session) && session.link)
        return isPlain && !isSessionBegun(session) ? session : null
      }
      if (!findUnsent()) return false
      const move = async () => {
        await inflight.get(key)
        const session = findUnsent()
        const project = session && projectOf(session)
        if (!isAiSessionView(session) || !project) return
        const target = cwd === null ? 'newWorktree' : 'local'
        const place = { cwd: cwd ?? project.path, projectRootPath: project.path, target } as const
        ai.applyView(await invokeBackend('move_ai_session_thread', { threadId, ...place }))
      }
      // Failures are shown, because the next prompt would otherwise run in an unexpected folder.
      await attempt(state, move, 'The thread stays where it was.')
      const session = state.aiSessions[key]
      return cwd === null ? session?.target === 'newWorktree' : session?.cwd === cwd
    },
    followMovedThread,
    findRemadeWorktree(key, view) {
      const project = projectOf(view)
      const worktrees = project && state.git.linkedWorktrees[project.id]
      if (!worktrees || view.target !== 'newWorktree' || isSameFolder(view.cwd, project.path)) return
      if (!worktrees.some(({ path }) => isPathInside(view.cwd, path))) void followMovedThread(key, view)
    },
  }
}
