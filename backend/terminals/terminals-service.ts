import { existsSync } from 'node:fs'
import type { TerminalCommandHistoryScope } from '@shared/contract/terminal-prompt.ts'
import type { BlockStreamPatch, PaneStatus, TerminalPaneState } from '@shared/contract/terminals.ts'
import { reasonOf } from '@shared/errors.ts'
import { type FolderMoves, moveRecords } from '@shared/moved-folders.ts'
import { isPathInside } from '@shared/paths.ts'
import { worktreePathOfEnvId } from '@shared/project-envs.ts'
import type { Project, ProjectScript } from '@shared/contract/workspace.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { getBindingTitle, isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { endLostScripts } from '@system/runs.ts'
import { explainFolder } from '../explain-folder.ts'
import { describeTerminal } from './describe-terminal.ts'
import { OWN_WINDOW } from '../clients.ts'
import type { Backend, Service } from '../service.ts'
import { reportSignIn } from '../agents/sign-in.ts'
import { listProjects } from '../workspace/app-data.ts'
import { requireProjectFolder } from '../workspace/project-folder.ts'
import { isWriteRefusal } from '../storage/explain-failure.ts'
import { takeEnd } from './blocks/take-end.ts'
import type { ShellCommandRun } from './blocks/shell-command-run.ts'
import { isWorktreeGone, listForgettable } from './closed-terminals.ts'
import { findStartFolder, resolveCommand, setTerminalBackground, workingFolder } from './resolve-command.ts'
import { resolveExitNotification } from './exit-notification.ts'
import { killOnPort, listOnPort } from './kill-port.ts'
import { keepLastLines } from './last-lines.ts'
import { PaneKeys } from './pane-keys.ts'
import { blankQuestions, isTerminalAnswer } from './terminal-questions.ts'
import { hasStartedAnything } from './process-tree.ts'
import { type EnvironmentUse, programEnvironment } from './program-environment.ts'
import { takeLastRun } from './script-runs.ts'
import { searchOutput } from './search-output.ts'
import { type PaneStream, TerminalPages } from './terminal-pages.ts'
import { TerminalRecords } from './terminal-records.ts'
import { readSettings } from '../settings/settings-service.ts'
import { TerminalSession } from './terminal-session.ts'

const STATE_MS = 150
const IDLE_SHELL_MS = 60_000
/** How many closed terminals are kept while Orvo is open, because the person may bring them back with "Undo". */
const MAX_CLOSED = 50
const TIDY_MS = 10_000

/** Is told what happens in all terminals. `key` is the terminal's key. */
export interface TerminalListener {
  started: (key: string) => void
  printed: (key: string, bytes: Buffer) => void
  /** Called when the program has ended, or a command in a shell. */
  ended: (key: string, exitCode: number | null, stopped: boolean) => void
  /** Called when a command in a shell has started or ended. */
  commandRun?: (run: ShellCommandRun) => void
  /** Returns additional environment variables for programs that start in a folder. Undefined removes one. */
  environmentIn?: (cwd: string, use: EnvironmentUse) => Promise<NodeJS.ProcessEnv>
}

/**
 * Runs shells and scripts, and connects them to the panes that show them. Closing a pane doesn't end a program that is at work.
 */
export function createTerminalsService(
  backend: Backend,
  listener?: TerminalListener,
): Service & {
  stopIn: (folder: string) => Promise<void>
  /**
   * Tells if there is an open shell in a folder in which the person has run commands. After its pane was closed, it counts only
   * while a command is running.
   */
  isUsedIn: (folder: string) => boolean
  /** Tells if a command runs in a folder. */
  isAtWorkIn: (folder: string) => boolean
  /** Forgets the commands that were run in terminals, as in the command history. They stay on the screen. */
  forgetCommands: (scope: TerminalCommandHistoryScope) => Promise<void>
  /** Replaces the paths of moved folders. Running programs continue, and use the new folder when they are started again. */
  followMoves: (moves: FolderMoves) => void
} {
  const sessions = new Map<string, TerminalSession>()
  const panes = new PaneKeys()
  const shownIn = (paneId: string) => sessions.get(panes.get(paneId) ?? '')
  const findRun = (sessionId: string) => [...sessions.values()].find(({ id }) => id === sessionId)
  /** All scripts seen so far, so that the name of a script is still known if it is deleted while it runs. */
  const listed = new Map<string, ProjectScript>()
  const noted = new WeakSet<Project>()
  const pages = new TerminalPages((client, paneId, epoch, offset, bytes, covered) =>
    backend.emit(
      'terminal:data',
      {
        paneId,
        sessionId: shownIn(paneId)?.id ?? '',
        epoch,
        offset,
        data: bytes,
        ...(covered !== bytes.length && { covered }),
        blocks: blocksFor(paneId, pages.streamOf(client, paneId)),
      },
      [client],
    ),
  )
  backend.onClientGone(client => pages.drop(client).forEach(fit))
  const records = new TerminalRecords(backend)
  const projects = () => listProjects(backend.database.documents)
  function noteScripts(): (id: string) => ProjectScript | null {
    // Skips a project that is the same object as before, because it hasn't changed.
    for (const project of projects()) {
      if (noted.has(project)) continue
      noted.add(project)
      for (const { scripts } of project.scriptGroups)
        for (const script of scripts) listed.set(script.id, script)
    }
    return id => listed.get(id) ?? null
  }

  const panesOf = (key: string) => [...panes.of(key)]
  /** Content of each terminal when its status was last read, as text from `whatShows`. */
  const lastShown = new WeakMap<TerminalSession, string>()
  /**
   * Returns a text that changes when the shown status does. It contains the run's id, so that a script that fails twice counts as
   * changed.
   */
  const whatShows = ({ display, id }: TerminalSession) => `${display} ${id}`
  function statusOf(session: TerminalSession): PaneStatus {
    // An unchanged status keeps its time, even after a restart. Otherwise, an old failure would look like a new one.
    const isSame = lastShown.get(session) === whatShows(session)
    if (!isSame || !session.shownSince) session.shownSince = new Date().toISOString()
    lastShown.set(session, whatShows(session))
    return {
      key: session.key,
      source: 'terminal',
      displayStatus: session.display,
      detail: session.lastError,
      updatedAt: session.shownSince,
    }
  }

  /** Returns the changes of a shell's blocks that the page doesn't know yet. They are sent along with the output. */
  function blocksFor(paneId: string, stream: PaneStream): BlockStreamPatch | null {
    const known = stream.toldBlocks
    const patch = known === undefined ? null : shownIn(paneId)?.blocks?.patchSince(known)
    if (patch) stream.toldBlocks = patch.revision
    return patch ?? null
  }
  /** Gives a pane's terminal the size of the view that decides about it. */
  function fit(paneId: string): void {
    const session = shownIn(paneId)
    const size = session && pages.findSize(panesOf(session.key))
    // Paired devices have to know the new size, because they may draw output that was made for another size than theirs.
    if (size && session.resize(size.cols, size.rows) && pages.hasDevices) publish(session)
  }

  const waiting = new Map<TerminalSession, NodeJS.Timeout>()
  const shown = new Map<string, string>()
  function publish(session: TerminalSession): void {
    clearTimeout(waiting.get(session))
    waiting.delete(session)
    for (const paneId of panesOf(session.key))
      backend.emit('terminal:state', { state: session.paneState(paneId) })
    if (shown.get(session.key) === whatShows(session)) return
    shown.set(session.key, whatShows(session))
    backend.emit('pane-status:changed', { status: statusOf(session) })
  }

  /** Tells if a terminal is stored. The input and output of a sign-in never are. */
  const isKept = (session: TerminalSession) => session.signInAgent === null
  let isClosing = false

  function create(key: string, binding: TerminalSession['binding'], cwd: string): TerminalSession {
    const session = new TerminalSession(
      { key, binding, cwd },
      {
        output(from, offset, bytes) {
          if (isKept(from)) {
            records.note(from)
            listener?.printed(key, bytes)
          }
          for (const { pace } of panesOf(key).flatMap(paneId => pages.wantedStreams(paneId, key)))
            pace.push(from, offset, bytes)
        },
        changed(from, only) {
          if (only !== 'output') publish(from)
          else if (!waiting.has(from)) waiting.set(from, setTimeout(publish, STATE_MS, from))
        },
        // Programs wait only for the desktop window to draw their output, and never for a paired device.
        isDrawing: () =>
          panesOf(key).some(paneId => pages.of(OWN_WINDOW).streams.get(paneId)?.pace.isDrawing),
        statusChanged({ id }, status) {
          if (id) backend.emit('session:status', { sessionId: id, status })
        },
        exited({ id, exitCode: code }) {
          backend.emit('session:exit', { sessionId: id!, code, success: code === 0 })
        },
        commandExited({ id }, code) {
          listener?.ended(key, code, false)
          backend.emit('session:command-exit', { sessionId: id!, code, success: code === 0 })
        },
        commandRun(run) {
          // Saves the terminal at once, so that the command is still known if the backend is killed.
          if (isKept(session)) void records.save(session)
          listener?.commandRun?.(run)
        },
        blocksChanged() {
          for (const { pace } of panesOf(key).flatMap(paneId => pages.listStreams(paneId))) pace.sendNothing()
        },
        shellIntegration({ id }, kind, value) {
          backend.emit('session:shell-integration', {
            sessionId: id!,
            kind,
            ...(value !== undefined && { value }),
          })
        },
        ended(from) {
          // When Orvo quits, the last output of a shell is only its logout message, so it isn't stored.
          if (isKept(from) && !(isClosing && from.kind === 'shell')) void records.save(from)
          if (from.signInAgent) void reportSignIn(backend, from.signInAgent, from.exitCode === 0)
          if (!isClosing) listener?.ended(key, from.exitCode, from.status === 'stopped')
          tidySoon()
        },
      },
    )
    sessions.set(key, session)
    return session
  }

  let loaded = false
  /** Restores the terminals that existed before the backend was last started. */
  function load(): void {
    if (loaded) return
    loaded = true
    const newestFirst = records.load().toSorted((one, other) => other.savedAt - one.savedAt)
    for (const { stored, output, printedSince } of newestFirst.toReversed()) {
      if (sessions.has(stored.key)) continue
      const session = create(stored.key, stored.binding, stored.cwd)
      session.restore(stored, output, printedSince)
      lastShown.set(session, whatShows(session))
    }
    void endLostScripts(newestFirst.flatMap(({ stored }) => stored.runMark ?? []))
    const { documents } = backend.database
    for (const { paneId, key } of documents.list<{ paneId: string; key: string }>('terminal-pane'))
      if (sessions.has(key)) panes.set(paneId, key)
      else documents.delete('terminal-pane', paneId)
    // After a crash of the backend, the page is still open, and "Undo" can bring back what was closed before.
    tidySoon()
  }

  /** Forgets terminals that have ended, except for the latest `kept` ones and those for which `isNeeded` is true. */
  function forgetClosed(kept: number, isNeeded: (session: TerminalSession) => boolean): void {
    const closed = [...sessions.values()].filter(one => !one.running && !isNeeded(one))
    listForgettable(closed, kept, backend.database.documents).forEach(forget)
  }
  const isShown = ({ key }: TerminalSession) => panes.hasShown(key)
  let tidying: NodeJS.Timeout | undefined
  function tidySoon(): void {
    tidying ??= setTimeout(() => {
      tidying = undefined
      if (!isClosing) forgetClosed(MAX_CLOSED, isShown)
    }, TIDY_MS).unref()
  }

  function ensure(paneId: string, binding: PaneBinding | null): TerminalSession {
    load()
    if (!isTerminalBinding(binding)) {
      const known = shownIn(paneId)
      if (known) return known
      throw new Error('This pane shows no terminal.')
    }
    const key = getBindingRuntimeKey(binding, paneId)
    const session = sessions.get(key) ?? create(key, binding, workingFolder(binding, projects()))
    if (panes.get(paneId) !== key) {
      panes.set(paneId, key)
      pages.endStreams(paneId)
      try {
        backend.database.documents.put('terminal-pane', paneId, { paneId, key })
      } catch (error) {
        // People need a terminal to make room on a full disk. After a restart, the page tells again what the pane shows.
        if (!isWriteRefusal(error)) throw error
      }
    }
    return session
  }
  const sessionOf = (paneId: string) => ensure(paneId, null)
  function forget(session: TerminalSession): void {
    shown.delete(session.key)
    sessions.delete(session.key)
    records.forget(session)
  }
  function clear(session: TerminalSession): void {
    session.clear()
    if (isKept(session)) void records.save(session)
  }

  async function start(session: TerminalSession): Promise<void> {
    if (session.running) return
    if (isWorktreeGone(session.binding))
      return session.refuse(explainFolder(worktreePathOfEnvId(session.binding.envId)!))
    await session.start(async signal => {
      const cwd = await findStartFolder(session.binding, projects(), session.liveCwd)
      await requireProjectFolder(backend.database.documents, cwd)
      const ofFolder = await listener?.environmentIn?.(cwd, {
        isShell: session.kind === 'shell',
        signal,
        loads: () => session.noteLoading(),
      })
      const command = await resolveCommand(session.binding, projects(), backend.folder, cwd)
      return { ...command, env: programEnvironment(backend, session, command, ofFolder) }
    })
    const { id, status, key, kind } = session
    // A script is saved at once, because the id of its run is needed to end it if the backend is killed. A shell can be saved
    // later.
    if (isKept(session)) void (kind === 'shell' ? records.note(session) : records.save(session))
    listener?.started(key)
    backend.emit('session:registered', { session: { id: id!, status, spec: { key, kind } } })
  }
  async function forEach(
    paneIds: string[],
    work: (session: TerminalSession) => Promise<void>,
  ): Promise<TerminalPaneState[]> {
    const wanted = new Set(paneIds.map(sessionOf))
    // A terminal that can't be started shows the reason in its pane. The error doesn't prevent the others from starting.
    await Promise.all(
      [...wanted].map(session => work(session).catch(error => console.error('[terminal]', error))),
    )
    return paneIds.map(id => sessionOf(id).paneState(id))
  }
  /**
   * Tells if the program was started again since the request was made. A request from a phone with a bad connection may be late,
   * and would reach the wrong run.
   */
  const isNextRun = ({ id, running }: TerminalSession, seen: string | undefined) =>
    running && seen !== undefined && id !== seen
  function isIdleAndUnseen(session: TerminalSession): boolean {
    const { kind, pid, integrated, isAtWork } = session
    if (kind !== 'shell' || pid === undefined) return false
    // Only a shell with marks around its commands reports them. Any other counts as idle if it has started no process.
    const isIdle = integrated ? !isAtWork : !hasStartedAnything(pid)
    return isIdle && !isShown(session)
  }

  return {
    handlers: {
      set_terminal_interest({ paneIds, runtimeKeys }, from = OWN_WINDOW) {
        const page = pages.of(from)
        page.paneIds = new Set(paneIds)
        page.runtimeKeys = new Set(runtimeKeys)
        return null
      },
      list_terminal_pane_states() {
        load()
        return [...panes].flatMap(([paneId, key]) => sessions.get(key)?.paneState(paneId) ?? [])
      },
      list_pane_statuses() {
        load()
        return [...sessions.values()].map(statusOf)
      },

      ensure_terminal_pane: ({ request }) =>
        ensure(request.paneId, request.binding).paneState(request.paneId),
      start_terminal_panes: ({ paneIds }) => forEach(paneIds, start),
      stop_terminal_panes: ({ paneIds, sessionId }) =>
        forEach(paneIds, async session => {
          if (!isNextRun(session, sessionId)) await session.stopOrEnd()
        }),
      restart_terminal_panes: ({ paneIds, sessionId }) =>
        forEach(paneIds, async session => {
          if (isNextRun(session, sessionId)) return
          await session.stopPatiently()
          await start(session)
        }),
      drop_terminal_pane({ paneId }) {
        load()
        const keys = panes.close(paneId)
        pages.endStreams(paneId)
        backend.database.documents.delete('terminal-pane', paneId)
        tidySoon()
        // A shell in which no command runs is of no use once its pane is closed for good, so it is ended after a while.
        for (const key of keys) {
          const session = sessions.get(key)
          // Nobody would know of a script that starts only after its pane was closed.
          if (session?.isWaiting && !isShown(session)) void session.stop()
          if (session && isIdleAndUnseen(session))
            setTimeout(() => isIdleAndUnseen(session) && void session.stop(), IDLE_SHELL_MS).unref()
        }
        return null
      },
      async release_env_terminal_runtimes({ envId, onlyIfGone }) {
        load()
        const folder = worktreePathOfEnvId(envId)
        const isThere = !folder || existsSync(folder)
        if (isThere && onlyIfGone) return null
        const own = [...sessions.values()].filter(({ binding }) => binding.envId === envId)
        // A terminal that has left the folder goes on, and so does a command for which the folder is gone already.
        const ending = own.filter(
          ({ isAtWork, liveCwd }) => !folder || (isPathInside(liveCwd, folder) && (isThere || !isAtWork)),
        )
        await Promise.all(ending.map(session => session.stopPatiently()))
        if (isThere) return null
        // Terminals that are still shown in a pane aren't forgotten, so that their output can be read.
        own.filter(({ key, running }) => !running && !panesOf(key).length).forEach(forget)
        return null
      },
      clear_terminal_pane({ paneId }) {
        const session = sessionOf(paneId)
        clear(session)
        return session.paneState(paneId)
      },
      clear_terminal_history({ key }) {
        load()
        const session = sessions.get(key)
        if (session?.running) clear(session)
        else if (session) forget(session)
        return null
      },
      async stop_session({ sessionId }) {
        await findRun(sessionId)?.stopOrEnd()
        return null
      },
      async end_session_with_app({ sessionId, now }) {
        await findRun(sessionId)?.endWithApp(now ? 0 : Infinity)
        return null
      },

      resolve_terminal_runtime_notification({ sessionId, ...exit }) {
        const session = findRun(sessionId)
        // The person has stopped the program themselves, so they need no notification.
        if (!session || session.status === 'stopped') return null
        const { binding } = session
        const title = getBindingTitle(binding, noteScripts())
        return resolveExitNotification(
          readSettings(backend.database.documents),
          projects(),
          { binding, title },
          exit,
        )
      },
      set_terminal_colors(colors, from = OWN_WINDOW) {
        if (from.device === null) setTerminalBackground(colors.background)
        return null
      },
      list_processes_on_port: ({ port }) => listOnPort(port),
      kill_processes_on_port: ({ port, pids }) => killOnPort(port, pids),
      search_terminal_pane({ key, term, options }) {
        load()
        const session = sessions.get(key)
        return { matches: session ? searchOutput(session.ring.seed(), term, options) : [] }
      },

      async terminal_attach({ paneId, viewId, binding, cols, rows, lines, wantsBlocks }, from = OWN_WINDOW) {
        const session = ensure(paneId, binding)
        const stream = pages.streamOf(from, paneId)
        const { pace } = stream
        const isNew = !pages.of(from).views.has(viewId)
        const isCatchingUp = pace.hasMissedOutput && !isNew
        pages.show(from, viewId, paneId, { cols, rows })
        fit(paneId)
        if (session.kind === 'shell' && !session.running && !session.isRefused)
          await start(session).catch((error: unknown) => {
            // If there is earlier output, the view opens anyway, and shows the error above it. It also does if the person has
            // refused the start, because the page would try again and again, and each time they would be asked.
            if (!session.ring.endOffset && reasonOf(error) !== 'stopped') throw error
          })
        // Makes a full-screen program draw its screen for the new view. Not for a view that has only missed some output, because
        // that happens again and again.
        else if (session.running && !isCatchingUp) session.redraw()
        // Sends waiting output first. The view's first content includes it already, and would otherwise be followed by the same
        // output again.
        if (isNew) await session.settle()
        const redrawn = isNew && !wantsBlocks ? await session.readRedrawn() : null
        session.flush()
        if (isNew) session.bringBackLines()
        const blocks = (wantsBlocks && session.blocks?.snapshot(session.epoch)) || null
        // All views of a pane get the same changes. If an older revision is noted, it stays, so that no view misses a change.
        if (blocks) stream.toldBlocks ??= blocks.revision
        const cut = (output: Buffer) => {
          if (blocks) return takeEnd(output, session.blocks!.isRunning ? session.size.rows : 0)
          return lines === undefined ? output : keepLastLines(output, lines)
        }
        const seed = redrawn ? cut(redrawn) : session.ring.seed(cut)
        pace.join(session.epoch, session.ring.endOffset, lines ? { lines, seed } : undefined)
        return {
          epoch: session.epoch,
          sessionId: session.id,
          seedBase64: seed.toString('base64'),
          seedEndOffset: session.ring.endOffset,
          blocks,
          state: session.paneState(paneId),
        }
      },
      terminal_block_output({ paneId, ...wanted }) {
        const { blocks, ring } = sessionOf(paneId)
        const { startOffset, bytes } = blocks?.read(ring, wanted) ?? {
          startOffset: 0,
          bytes: Buffer.alloc(0),
        }
        return { startOffset, dataBase64: blankQuestions(bytes).toString('base64') }
      },
      read_terminal_log({ key, after }) {
        load()
        const session = sessions.get(key)
        session?.flush()
        const rest =
          after && after.epoch === session?.epoch ? session.ring.read(after.offset, Infinity) : null
        const seed = rest ? blankQuestions(rest) : session?.ring.seed(takeLastRun)
        return {
          epoch: session?.epoch ?? 0,
          sessionId: session?.running ? session.id : null,
          seedBase64: seed?.toString('base64') ?? '',
          seedEndOffset: session?.ring.endOffset ?? 0,
          blocks: null,
        }
      },
      write_terminal_input({ paneId, viewId, data }, from = OWN_WINDOW) {
        if (!pages.isOpen(from, viewId, paneId)) return { accepted: false, reason: 'notAttached' }
        const session = sessionOf(paneId)
        if (!session.running) return { accepted: false, reason: 'notRunning' }
        const isAnswer = isTerminalAnswer(data)
        if (isAnswer && !pages.isAnswering(from, viewId, panesOf(session.key))) return { accepted: true }
        return session.write(data, isAnswer) ? { accepted: true } : { accepted: false, reason: 'queueFull' }
      },
      can_rerun_shell_command: ({ paneId, command }) => sessionOf(paneId).canRunAgain(command),
      resize_terminal_view({ paneId, viewId, cols, rows }, from = OWN_WINDOW) {
        if (!pages.isOpen(from, viewId, paneId)) return null
        pages.show(from, viewId, paneId, { cols, rows })
        fit(paneId)
        return null
      },
      confirm_terminal_output({ paneId, viewId, epoch, offset }, from = OWN_WINDOW) {
        const session = shownIn(paneId)
        if (session && pages.isOpen(from, viewId, paneId))
          pages.streamOf(from, paneId).pace.confirm(session, epoch, offset)
        return null
      },
      detach_terminal_view({ viewId }, from = OWN_WINDOW) {
        const paneId = pages.close(from, viewId)
        if (paneId) fit(paneId)
        return null
      },
    },
    listActivity() {
      load()
      const findScript = noteScripts()
      const { terminalNames = {} } =
        backend.database.documents.get<{ terminalNames?: Record<string, string> }>('ui', 'workspace') ?? {}
      return [...sessions.values()].flatMap(session => {
        const isShown = panesOf(session.key).length > 0
        const item = describeTerminal(session, { findScript, isShown })
        return item ? { ...item, ownName: terminalNames[session.key] } : []
      })
    },
    isAtWorkIn: folder =>
      [...sessions.values()].some(session => session.isAtWork && isPathInside(session.liveCwd, folder)),
    isUsedIn(folder) {
      load()
      // A shell whose pane was closed doesn't count as open, although it runs for a little longer.
      const isOpen = (session: TerminalSession) =>
        session.running ? !isIdleAndUnseen(session) : isShown(session)
      return [...sessions.values()].some(
        session => session.wasUsed && isPathInside(session.liveCwd, folder) && isOpen(session),
      )
    },
    async forgetCommands(scope) {
      load()
      for (const session of sessions.values()) {
        const { binding, blocks, key, ring } = session
        const isMeant =
          scope.kind === 'all' ||
          (scope.kind === 'runtime'
            ? key === scope.runtimeKey
            : 'projectId' in binding && binding.projectId === scope.projectId)
        if (!blocks || !isMeant) continue
        blocks.forgetCommands()
        ring.takeBack()
        // Terminals are read one after the other, because the output of all may not fit into memory.
        await records.save(session)
      }
    },
    followMoves(moves) {
      const move = moveRecords(moves)
      for (const session of sessions.values()) session.followMoves(move)
    },
    async stopIn(folder) {
      const there = [...sessions.values()].filter(({ liveCwd }) => isPathInside(liveCwd, folder))
      await Promise.all(there.map(session => session.stopPatiently()))
    },
    noteLogout() {
      for (const session of sessions.values()) session.noteLeaving()
    },
    async close() {
      isClosing = true
      const all = [...sessions.values()]
      const ends = all.map(session => session.endWithApp())
      // Stores running programs in their current state first. Their final state is stored once they have ended.
      all.filter(session => session.running && isKept(session)).forEach(session => records.note(session))
      await records.saveAll()
      await Promise.allSettled(ends)
      // "Undo" can't bring back closed panes after the next start. What was cut off now is still told then. Without a stored
      // layout, it isn't known what the page will show.
      if (backend.database.documents.get('ui', 'workspace'))
        forgetClosed(0, ({ isEndingWithApp }) => isEndingWithApp)
      await records.saveAll()
    },
  }
}
