/*
 * Runs the scripts and shells of panes and keeps their states in step with the backend. Answers to
 * commands, pushed events and full reloads all end in `apply`, which drops stale states, stores
 * the pane and copies its run into the runtime entry of its key. `forget` is the reverse. The
 * `starting` and `stopping` maps put the commands for a pane in order: a run waits for a stop, a
 * stop waits for a run, and repeated calls share a promise. Requests whose answer is stored take a
 * guard first, so that an outdated answer is ignored.
 */
import type { TerminalPaneState } from '@shared/contract/terminals.ts'
import { paneThreadTabs } from '@shared/ai/thread-tabs.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { markRaw, shallowReactive } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { ensureScriptRuntimeEntry, hasProgram } from '@/model/terminals/script-status.ts'
import { listRunnablePanes } from '@/model/workspace/panes/pane-lookups.ts'
import { findPaneNode, getTab } from '@/model/workspace/tabs/tab-lookup.ts'
import { findScriptKey, scriptIdAliases } from '@/model/terminals/script-ids.ts'
import { writeTerminalPaneStatus } from '@/model/terminals/session-runtimes.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { createStaleResultGuard } from '../app/stale-results.ts'
import { createPaneStatusSync } from './pane-status-sync.ts'

export interface TerminalSessionsSlice {
  loadTerminalHistories: () => Promise<void>
  /** Stores the state of a terminal's pane, unless a newer one is known. */
  handleTerminalState: (event: { state: TerminalPaneState }) => void
  /** Tells the backend about a terminal's pane. Nothing is started. */
  ensureTerminalPane: (paneId: string) => Promise<void>
  /**
   * Starts the pane's script, after a stop that is in progress. While a start or restart runs,
   * returns its promise instead of sending another request.
   */
  runScript: (paneId: string) => Promise<void>
  /**
   * Restarts the pane's script. If a start is already in progress, no restart follows it: both
   * calls share one promise.
   */
  restartScript: (paneId: string) => Promise<void>
  /** Stops a script. Resolves when all of its processes have ended. A second call ends a script at once that still saves. */
  stopScript: (paneId: string) => Promise<void>
  /** Whether the script is about to start. It may still be waiting for its previous run to end. */
  isScriptStarting: (paneId: string) => boolean
  /**
   * Stays false while a stop still waits for a start to finish.
   */
  isScriptStopping: (paneId: string) => boolean
  /** Whether a restart is in progress. Stopping the script during that time stops the new run. */
  isScriptRestarting: (paneId: string) => boolean
  runAllInActiveTab: () => Promise<void>
  restartAllInActiveTab: () => Promise<void>
  stopAllInActiveTab: () => Promise<void>
  clearTerminalPane: (paneId: string) => Promise<void>
  /** Tells the backend that panes were closed. Their processes continue. Panes that show something else by now are kept. */
  detachRemovedPanes: (panes: readonly { paneId: string; key: string | null }[]) => Promise<void>
  /** If several panes show the same terminal, the one in which the user types controls it. Call this at input. */
  claimScriptOwner: (runtimeKey: string, paneId: string) => void
  resetScriptStatus: (runtimeKey: string) => void
  markBackendRuntimesLost: (message: string) => void
}
type Command = 'start_terminal_panes' | 'restart_terminal_panes' | 'stop_terminal_panes'

/** Whether `next` is older than the stored state. States can only be compared within the same session. */
function isStaleTerminalPaneState(next: TerminalPaneState, held: TerminalPaneState): boolean {
  if (next.key !== held.key || next.sessionId !== held.sessionId) return false
  // With epoch 1 and `stateSeq` 5 stored, (1, 5) and (0, 99) are stale, while (1, 6) and (2, 0)
  // are newer.
  return next.epoch < held.epoch || (next.epoch === held.epoch && next.stateSeq <= held.stateSeq)
}

export function createTerminalSessionsSlice(
  state: AppState,
  statuses: { loadPaneStatuses: () => Promise<void> },
): TerminalSessionsSlice {
  const { syncPaneStatusesAround } = createPaneStatusSync(statuses)
  const ensuring = new Map<string, Promise<void>>()
  // Reactive, so that computed values that call `isScriptStarting` run again when an entry comes
  // or goes.
  const starting = shallowReactive(new Map<string, Promise<void>>())
  const stopping = new Map<string, Promise<void>>()
  const restarting = shallowReactive(new Set<string>())

  // Removes a pane's state, and the runtime of its key once no other pane has the same key.
  // `knownKey` serves panes without a stored state.
  function forget(paneId: string, knownKey: string | null = null): void {
    const held = state.terminalPanes[paneId]
    const key = held?.key ?? knownKey
    delete state.terminalPanes[paneId]
    if (!key || Object.values(state.terminalPanes).some(pane => pane.key === key)) return
    delete state.scriptRuntime[findScriptKey(state.scriptRuntime, key)]
    if (held?.sessionId) delete state.sessionScriptMap[held.sessionId]
  }
  function apply(next: TerminalPaneState): void {
    const held = state.terminalPanes[next.paneId]
    if (held && isStaleTerminalPaneState(next, held)) return
    // The pane shows something else now. Without this, the runtime of the old key could stay
    // behind.
    if (held && held.key !== next.key) forget(next.paneId)
    // Raw, so it must be replaced as a whole: Vue doesn't see changes of single fields.
    state.terminalPanes[next.paneId] = markRaw(next)
    Object.assign(ensureScriptRuntimeEntry(state, next.key), {
      sessionId: next.sessionId ?? undefined,
      sessionKind: next.accessKind,
      status: next.status,
      exitCode: next.exitCode,
      lastExitSuccess: next.lastExitSuccess,
      ownerPaneId: next.paneId,
    })
    writeTerminalPaneStatus(state, next.key, next.displayStatus)
    if (next.sessionId) state.sessionScriptMap[next.sessionId] = next.key
  }

  /** Runs an action for a pane. If the same action is already running, returns its promise instead. */
  function once(
    running: Map<string, Promise<void>>,
    paneId: string,
    work: () => Promise<void>,
  ): Promise<void> {
    const known = running.get(paneId)
    if (known) return known
    // Failed calls are removed too, so a later call tries again. The removal always runs after the
    // `set` below, because `finally` calls back later even if `work` had nothing to wait for.
    const call = work().finally(() => running.delete(paneId))
    running.set(paneId, call)
    return call
  }
  const ensureTerminalPane = (paneId: string) =>
    once(ensuring, paneId, async () => {
      // A pane that isn't found has no binding, and is skipped like panes of other kinds.
      const binding = findPaneNode(state, paneId)?.leaf.binding
      if (binding?.kind !== 'script' && binding?.kind !== 'shell' && binding?.kind !== 'customScript') return
      const isCurrent = createStaleResultGuard(state)
      const pane = await invokeBackend('ensure_terminal_pane', { request: { paneId, binding } })
      if (isCurrent()) apply(pane)
    })
  async function send(command: Command, paneId: string, sessionId?: string): Promise<void> {
    const isCurrent = createStaleResultGuard(state)
    // The session is left out if unknown: `{ paneIds: ['a'] }` instead of `{ paneIds: ['a'],
    // sessionId: 's1' }`.
    const request = { paneIds: [paneId], ...(sessionId && { sessionId }) }
    const panes = await syncPaneStatusesAround(() => invokeBackend(command, request))
    if (isCurrent()) panes.forEach(apply)
  }

  const runScript = (paneId: string) =>
    once(starting, paneId, async () => {
      // Without this wait, the start could overtake the stop. A failed stop doesn't prevent the
      // start.
      await stopping.get(paneId)?.catch(() => {})
      await ensureTerminalPane(paneId)
      await send('start_terminal_panes', paneId)
    })
  const runOf = (paneId: string) => state.terminalPanes[paneId]?.sessionId ?? undefined
  const restartScript = (paneId: string) =>
    once(starting, paneId, async () => {
      // Read before the pane is ensured, because that answer may replace the stored session.
      const run = runOf(paneId)
      restarting.add(paneId)
      try {
        await ensureTerminalPane(paneId)
        await send('restart_terminal_panes', paneId, run)
      } finally {
        restarting.delete(paneId)
      }
    })
  async function stopScript(paneId: string): Promise<void> {
    // Goes past `once`, which could only return the promise of the first stop and send nothing.
    if (state.terminalPanes[paneId]?.isStopping) return send('stop_terminal_panes', paneId, runOf(paneId))
    // During a restart, waits for the new run to start, because that is the one to stop.
    if (starting.has(paneId)) await starting.get(paneId)?.catch(() => {})
    await once(stopping, paneId, async () => {
      // The session is read here, after the wait, so that it names the new run. A pane without a
      // state has nothing to stop.
      if (state.terminalPanes[paneId]) await send('stop_terminal_panes', paneId, runOf(paneId))
    })
  }
  const listRunnable = (withShells: boolean) =>
    listRunnablePanes(getTab(state, state.activeTabId).root, { withShells })
  const tellNothing = (verb: string, description = 'No pane of this tab shows a script.') =>
    useToastQueue().add({ title: `Nothing to ${verb}`, description, icon: 'i-lucide-play' })

  return {
    ensureTerminalPane,
    runScript,
    restartScript,
    stopScript,
    isScriptStarting: paneId => starting.has(paneId),
    isScriptStopping: paneId => stopping.has(paneId),
    isScriptRestarting: paneId => restarting.has(paneId),
    async runAllInActiveTab() {
      const panes = listRunnable(true).map(({ id }) => id)
      // The session ids tell whether anything was started: 's1 ' becomes 's1 s2' when the second
      // pane gets a session.
      const listSessions = () => panes.map(paneId => state.terminalPanes[paneId]?.sessionId).join(' ')
      const before = listSessions()
      // One after another: a failed start ends the loop, and the later panes aren't started.
      for (const paneId of panes) await runScript(paneId)
      if (listSessions() === before)
        tellNothing('run', panes.length ? 'Everything in this tab runs already.' : undefined)
    },
    async restartAllInActiveTab() {
      // Shells are left out here, unlike in `runAllInActiveTab`.
      const scripts = listRunnable(false)
      // A script that has ended isn't started again: it may be a migration or a deployment.
      const running = scripts.filter(({ binding, id }) =>
        hasProgram(state, getBindingRuntimeKey(binding, id)!),
      )
      // All at once, because a script may take long to end.
      await Promise.all(running.map(({ id }) => restartScript(id)))
      if (!running.length)
        tellNothing('restart', scripts.length ? 'No script of this tab is running.' : undefined)
    },
    async stopAllInActiveTab() {
      const threads = listLayoutPanes(getTab(state, state.activeTabId).root).flatMap(({ binding }) =>
        binding?.kind === 'ai' ? paneThreadTabs(binding) : [],
      )
      const scripts = listRunnable(false)
      await Promise.all(scripts.map(({ id }) => stopScript(id)))
      // Threads without a summary are left out, as are those that aren't busy.
      const names = threads.flatMap(id => {
        const thread = state.aiThreadSummaries[id]
        return thread?.busy ? `“${thread.title}”` : []
      })
      // "Stop all" doesn't stop agents, so a toast names those that are still working.
      if (names.length)
        useToastQueue().add({
          title: 'Agents work on',
          description: names.join(', '),
          icon: 'i-lucide-bot',
        })
      else if (!scripts.length) tellNothing('stop')
    },
    handleTerminalState: event => apply(event.state),

    async loadTerminalHistories() {
      const isCurrent = createStaleResultGuard(state)
      // Taken before the request: a pane that gets its state in the meantime may be missing from
      // the list, and must not be forgotten for that.
      const known = Object.keys(state.terminalPanes)
      const panes = await invokeBackend('list_terminal_pane_states')
      if (!isCurrent()) return
      const listed = new Set(panes.map(({ paneId }) => paneId))
      known.filter(paneId => !listed.has(paneId)).forEach(paneId => forget(paneId))
      panes.forEach(apply)
    },
    async clearTerminalPane(paneId) {
      const isCurrent = createStaleResultGuard(state)
      const pane = await syncPaneStatusesAround(() => invokeBackend('clear_terminal_pane', { paneId }))
      if (isCurrent()) apply(pane)
    },
    async detachRemovedPanes(panes) {
      // A pane may show something else by now. If it was closed with 'script:dev' but is still in
      // a layout and has the unrelated key 'script:test', it is kept.
      const gone = panes.filter(({ paneId, key }) => {
        const shown = state.terminalPanes[paneId]?.key
        const isSame = !shown || (key !== null && scriptIdAliases(key).includes(shown))
        return isSame || !findPaneNode(state, paneId)
      })
      // Done before the requests, so that the local state is gone even if the backend fails to
      // drop a pane.
      for (const { paneId, key } of gone) forget(paneId, key)
      if (!gone.length) return
      // Waits for all requests, so that one failure doesn't cut the others short. The first
      // failure is thrown afterwards.
      const results = await syncPaneStatusesAround(() =>
        Promise.allSettled(gone.map(({ paneId }) => invokeBackend('drop_terminal_pane', { paneId }))),
      )
      const failed = results.find(result => result.status === 'rejected')
      if (failed) throw failed.reason
    },
    claimScriptOwner(runtimeKey, paneId) {
      ensureScriptRuntimeEntry(state, runtimeKey).ownerPaneId = paneId
    },
    resetScriptStatus(runtimeKey) {
      const entry = state.scriptRuntime[findScriptKey(state.scriptRuntime, runtimeKey)]
      // A running script keeps its state, both in the entry and in the status list.
      if (entry?.status === 'running') return
      if (entry) Object.assign(entry, { status: 'idle', exitCode: null, lastExitSuccess: null })
      const key = findScriptKey(state.paneStatuses, runtimeKey)
      const shown = state.paneStatuses[key]
      if (shown?.source !== 'terminal' || shown.displayStatus === 'running') return
      const updatedAt = new Date().toISOString()
      state.paneStatuses[key] = { ...shown, displayStatus: 'idle', detail: null, updatedAt }
    },
    markBackendRuntimesLost(message) {
      for (const entry of Object.values(state.scriptRuntime))
        if (entry.status === 'running') {
          // The session was lost with its backend, so its id must no longer lead to this key.
          if (entry.sessionId) delete state.sessionScriptMap[entry.sessionId]
          Object.assign(entry, {
            status: 'error',
            exitCode: null,
            lastExitSuccess: false,
            sessionId: undefined,
          })
        }
      // Because the session id becomes null, a later state that names a session is accepted, even
      // if its epoch and `stateSeq` are lower than the stored ones.
      for (const [paneId, pane] of Object.entries(state.terminalPanes))
        if (pane.status === 'running')
          state.terminalPanes[paneId] = markRaw<TerminalPaneState>({
            ...pane,
            status: 'error',
            displayStatus: 'failed',
            exitCode: null,
            lastExitSuccess: false,
            sessionId: null,
            health: { state: 'error', writable: false, lastError: message },
          })
    },
  }
}
