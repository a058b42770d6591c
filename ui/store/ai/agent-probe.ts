/*
 * Finds out an agent's options and slash commands by running a short-lived session, and saves both
 * in the state and in storage. `probeAgentConfigOptions` turns away calls that aren't needed,
 * marks the agent as being probed and queues the work. `inTurn` limits how many probes run, and
 * `probe` creates, starts, reads and closes the session. Some agents report late, so a probe may
 * wait for the state to change before it goes on.
 */
import { createAiSession } from '@shared/ai/create-session.ts'
import { plainFailure, toErrorMessage } from '@shared/errors.ts'
import { createThreadId } from '@shared/ids.ts'
import { watch } from 'vue'
import { probeSessionKey } from '@/model/ai/threads/session-keys.ts'
import { getActivePlatformAdapter, invokeBackend } from '@/platform/backend-bridge.ts'
import type { AiContext } from './ai-context.ts'
import { saveAgentAvailableCommands, saveAgentConfigOptions } from './ai-storage.ts'
import { holdSession } from './sessions/held-sessions.ts'

const FRESH_MS = 3_600_000
/** How long an agent may take after its start to tell its options and commands. Some have none, and say nothing. */
const TOLD_MS = 5000
/** How many agents are probed at the same time. Each probe starts a process, and a page may probe all agents. */
const MAX_AT_ONCE = 2
/**
 * After this time, in milliseconds, the next probe may start although this one hasn't ended. It may be slow because it downloads
 * its agent.
 */
const LONGEST_TURN_MS = 15_000

export interface AgentProbe {
  /** Starts a temporary session to find out which options an agent has. Never rejects: `state.agentProbeErrors` has the error. */
  probeAgentConfigOptions: (agentId: string, cwd?: string, options?: { force?: boolean }) => Promise<void>
}

export function createAgentProbe({ state, leases }: AiContext): AgentProbe {
  // Kept in memory, so agents are probed again after a restart even if their options were stored.
  const probedAtMs = new Map<string, number>()
  const waiting: (() => void)[] = []
  let running = 0
  // `running` counts taken places. With A and B running, C waits. When A ends, its place passes to
  // C and the count stays 2. When C ends and nobody waits, it drops to 1.
  async function inTurn(work: () => Promise<void>): Promise<void> {
    if (running < MAX_AT_ONCE) running++
    else await new Promise<void>(done => waiting.push(done))
    // Must run once per probe, or a place would be given away twice. Clearing `timer` ensures
    // this: if the time limit has already freed the place, the `finally` below finds no timer and
    // skips it. The slow probe keeps running then, beside the two that hold places.
    const leave = () => {
      clearTimeout(timer)
      timer = undefined
      const next = waiting.shift()
      if (next) next()
      else running--
    }
    let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(leave, LONGEST_TURN_MS)
    await work().finally(() => timer && leave())
  }

  async function readOptions(agentId: string, sessionId: string): Promise<boolean> {
    try {
      const options = await invokeBackend('get_ai_session_config_options_by_session_id', { sessionId })
      // An empty list may mean that the agent hasn't told its options yet, so the caller waits for
      // them.
      if (!options.length) return false
      state.agentConfigOptions[agentId] = options
      saveAgentConfigOptions(state)
      return true
    } catch (error) {
      console.warn('[ai-session] failed to read back probe config options:', error)
      return false
    }
  }
  async function readCommands(agentId: string, sessionId: string): Promise<void> {
    try {
      const commands = await invokeBackend('get_ai_session_available_commands_by_session_id', { sessionId })
      state.agentAvailableCommands[agentId] = Array.isArray(commands) ? commands : []
      saveAgentAvailableCommands(state)
    } catch (error) {
      console.warn('[ai-session] failed to read back probe slash commands:', error)
    }
  }
  /** Waits for what some agents tell only after their start. */
  function waitUntil(isTold: () => boolean): Promise<void> {
    // Resolves after the time limit as well, so the caller must check for itself whether anything
    // arrived.
    return new Promise(resolve => {
      const done = () => {
        clearTimeout(timer)
        stop()
        resolve()
      }
      const timer = setTimeout(done, TOLD_MS)
      const stop = watch(isTold, is => is && done(), { flush: 'sync' })
      // Covers a condition that is already true. An immediate watcher couldn't do this, because
      // `done` would use `stop` before it is assigned.
      if (isTold()) done()
    })
  }

  async function probe(agentId: string, cwd: string | undefined, force: boolean): Promise<void> {
    const key = probeSessionKey(agentId)
    let sessionId: string | null = null
    try {
      const home = () => getActivePlatformAdapter().paths.homeDir()
      // The home folder is asked for only if there is neither a given folder nor a project.
      const folder = cwd ?? state.data.projects[0]?.path ?? (await home())
      const session = holdSession(state, key, createAiSession(agentId, folder, 'probe', createThreadId()))
      const spec = {
        agentId,
        cwd: folder,
        label: 'probe',
        threadId: session.threadId,
        maxTurns: null,
        systemPrompt: null,
        model: null,
        effort: null,
        permissionMode: null,
        purpose: 'probe' as const,
      }
      sessionId = (await invokeBackend('create_ai_session', { spec })).id
      session.backendSessionId = sessionId
      await leases.ensure(sessionId)
      // Taken before the agent starts, so options that arrive during the start count as new.
      const before = JSON.stringify(state.agentConfigOptions[agentId] ?? [])
      await invokeBackend('init_ai_session', { sessionId })
      const isRead = await readOptions(agentId, sessionId)
      const areOptionsNew = () => {
        const options = state.agentConfigOptions[agentId]
        return !!options?.length && JSON.stringify(options) !== before
      }
      if (!isRead) await waitUntil(areOptionsNew)
      // Known commands are kept unless the probe is forced. An agent that tells neither options
      // nor commands costs two waits here, 10 seconds in all.
      if (force || !state.agentAvailableCommands[agentId]?.length) {
        await waitUntil(() => session.availableCommands.length > 0)
        await readCommands(agentId, sessionId)
      }
      // Without options the probe isn't noted as fresh, so the next call tries again.
      if (isRead || areOptionsNew()) probedAtMs.set(agentId, Date.now())
    } catch (error) {
      console.warn('[ai-session] probeAgentConfigOptions failed:', error)
      state.agentProbeErrors[agentId] = plainFailure(toErrorMessage(error))
    } finally {
      // Also runs if no session was created, in which case the id is null. Removing the two state
      // entries at the end is what lets the agent be probed again.
      leases.release(sessionId)
      if (sessionId) invokeBackend('close_ai_session', { sessionId }).catch(() => {})
      delete state.aiSessions[key]
      delete state.agentProbing[agentId]
    }
  }

  return {
    async probeAgentConfigOptions(agentId, cwd, { force = false } = {}) {
      const isFresh = Date.now() - (probedAtMs.get(agentId) ?? -Infinity) < FRESH_MS
      // An empty list of commands counts as known, since some agents have none. An empty list of
      // options doesn't.
      const isKnown = !!state.agentConfigOptions[agentId]?.length && !!state.agentAvailableCommands[agentId]
      if (!force && isFresh && isKnown) return
      // Applies to forced calls, too: one agent has one probe session key, so two probes would
      // share an entry in `state.aiSessions`.
      if (state.agentProbing[agentId] || state.aiSessions[probeSessionKey(agentId)]) return
      // Set before the probe gets its turn, so a second call is turned away while the first one
      // still waits.
      state.agentProbing[agentId] = true
      delete state.agentProbeErrors[agentId]
      await inTurn(() => probe(agentId, cwd, force))
    },
  }
}
