import { createHash, randomUUID } from 'node:crypto'
import { readFileSync, readlinkSync } from 'node:fs'
import { constants } from 'node:os'
import { setImmediate as breathe, setTimeout as sleep } from 'node:timers/promises'
import {
  findOpenPlace,
  isStillRunning,
  listDescendants,
  listProcesses,
  type Process,
  readArguments,
  readBashScript,
  readEnvironments,
  readIgnoredSignals,
} from './processes.ts'
import type { ProgramStart } from './programs.ts'
import { isShellName } from './shells.ts'

// A run is a program that Orvo has started, such as a script or an agent, with all that it starts itself. To end
// it, only the program is asked (by SIGTERM, in a terminal first as by Ctrl+C), and gets time to save. Only then
// whatever it has left behind is asked. `listHeld` alone decides what that is, and what belongs to the person.

/** Environment variable that all processes of a run inherit, even if they leave its session. Windows hides it. */
const MARK = 'ORVO_RUN'
/** Read anew each time, because each test has a profile of its own, and must not end the runs of others. */
const markProfile = (): string =>
  createHash('sha256')
    .update(process.env.ORVO_DATA ?? '')
    .digest('hex')
    .slice(0, 16)
const INSTANCE = randomUUID()

export interface RunMark {
  env: Record<string, string>
  value: string
}
export function createRunMark(kind: 'agent' | 'script' | 'tunnel'): RunMark {
  const value = `${markProfile()}.${INSTANCE}.${kind}-${randomUUID()}`
  return { env: { [MARK]: value }, value }
}
/** Matches the environment of agents and of all that they have started. */
export const OF_AGENTS = new RegExp(`(^|[\\0 ])${MARK}=[^\\0 ]*\\.agent-`)
/** Shell code that adds the id of the run's first process to its mark. */
const ADD_OWN_ID = `${MARK}=$${MARK}.$$`
const byShell = (code: string, { file, args }: ProgramStart): ProgramStart => ({
  file: '/bin/sh',
  args: ['-c', code, 'sh', file, ...args],
})
/** How to start the first program of a run. Its environment has to contain the run's mark. */
export const beginRun = (start: ProgramStart): ProgramStart =>
  process.platform === 'win32' ? start : byShell(`${ADD_OWN_ID}; exec "$@"`, start)
/**
 * Shell code that waits for the program's end, and then exits like it. It continues the program whenever Ctrl+Z has stopped
 * it, because the person has no way to. This is no loop, because bash leaves one when a program stops in it.
 */
const EXIT_WITH_IT = 'follow() { code=$?; kill -0 %1 2>/dev/null || exit $code; fg >/dev/null; follow; }'
/**
 * How to start the first program of a run in a terminal. A shell stays in front of it, as in any terminal. When the program ends,
 * that shell takes the terminal back, so that the system doesn't end the browser which the program has opened.
 */
export const beginTerminalRun = (start: ProgramStart): ProgramStart =>
  process.platform === 'win32'
    ? start
    : byShell(`set -m; ${EXIT_WITH_IT}; ${ADD_OWN_ID}; "$@"; follow`, start)

/** The program by which others open a file or page with the person's own browser or editor. */
const OPENER = 'xdg-open'
/** Matches libraries that programs with windows load. */
const DRAWS = /\/lib(X11|xcb|wayland-client)\.so/
/**
 * Matches the command of an application on macOS. `open` passes on the environment with the mark, and no session of its own tells the
 * application from a script's program. Frameworks contain applications without a window, such as Python.
 */
const IS_APPLICATION = /^(?:(?!\.framework\/)[^])*\.app\/Contents\/MacOS\//
function canDraw(pid: number): boolean {
  if (process.platform === 'darwin') return IS_APPLICATION.test(readArguments(pid))
  try {
    return DRAWS.test(readFileSync(`/proc/${pid}/maps`, 'latin1'))
  } catch {
    return false
  }
}

/**
 * Returns those processes of a run that end with it. All others are the person's: what `xdg-open` has opened, and what nothing in
 * the run waits for any more and either has begun a session of its own, as `tmux` and other servers do, or has a window.
 * `before` lists the processes at a time when the run's first program, `first`, was still there.
 */
export function listHeld(run: readonly Process[], first: number, before: readonly Process[] = []): Process[] {
  const inRun = new Map(run.map(one => [one.pid, one]))
  const known = new Map([...run, ...before].map(one => [one.pid, one]))
  function isHeld(one: Process): boolean {
    let top = one
    for (let at = known.get(one.pid); at; at = known.get(at.parent)) {
      if (at.pid === first) return true
      if (at.name === OPENER) return false
      if (inRun.has(at.pid)) top = at
    }
    if (top.pid === top.session) return false
    for (let at: Process | undefined = one; at; at = inRun.get(at.parent)) if (canDraw(at.pid)) return false
    const leader = inRun.get(top.session)
    return !leader || isHeld(leader)
  }
  return run.filter(isHeld)
}

/** Finds the mark in an environment. On macOS, the program's arguments stand before that, and may contain the name, too. */
const MARKED = new RegExp(`^[^]*(?:^|[\\0 ])${MARK}=([\\da-f][^\\0 ]*)`)
/** Lists what the fitting runs hold. Always empty on Windows. */
async function listMarked(fits: (mark: string) => boolean, before?: readonly Process[]): Promise<Process[]> {
  if (process.platform === 'win32') return []
  const processes = listProcesses()
  const environments = await readEnvironments(processes)
  const all = new Map(processes.map(one => [one.pid, one]))
  function markOf({ parent, pid }: Process): string | undefined {
    const mark = MARKED.exec(environments.get(pid) ?? '')?.[1]
    // macOS hides the environment of its own programs, such as `sh`. They belong to the run of what has started them.
    const starter = process.platform === 'darwin' && parent !== pid && all.get(parent)
    return mark || !starter ? mark : markOf(starter)
  }
  const runs = new Map<string, Process[]>()
  for (const one of processes) {
    const mark = markOf(one)
    if (mark && fits(mark)) runs.set(mark, [...(runs.get(mark) ?? []), one])
  }
  return [...runs].flatMap(([mark, run]) => listHeld(run, Number(mark.split('.')[3]), before))
}
export const listRun = ({ value }: RunMark, before?: readonly Process[]): Promise<Process[]> =>
  listMarked(mark => mark.startsWith(value), before)

export function sendSignal(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // The process has ended already, or belongs to another user.
  }
}
/** Tells if a process belongs to another user, as one that `sudo` has started does. Orvo can't send signals to it. */
export function isOfOtherUser(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
const ignoresSignal = (pid: number, signal: NodeJS.Signals): boolean =>
  (readIgnoredSignals(pid) & (1n << BigInt(constants.signals[signal] - 1))) !== 0n
/** Tells if a process doesn't hear Ctrl+C, such as most programs that a script has started with `&`. Always false, except on Linux. */
export const ignoresInterrupt = (pid: number): boolean => ignoresSignal(pid, 'SIGINT')
/** Tells if a background program goes on when its terminal is closed, as with `nohup`. Always false, except on Linux. */
export const survivesTerminal = (pid: number): boolean => ignoresSignal(pid, 'SIGHUP')
/**
 * Tells if a process was started to outlive its script, as with `nohup`. Node.js hears SIGHUP all the same, so it is known by its
 * output, which `nohup` takes off the terminal.
 */
export const outlivesScript = (pid: number): boolean =>
  survivesTerminal(pid) ||
  (['output', 'errors'] as const).every(
    which => !/^\/dev\/(?:pts\/|tty)/.test(findOpenPlace(pid, which) ?? '/dev/tty'),
  )
/** Interactive shells ignore SIGTERM. They end when their terminal is closed. */
const chooseEnd = (pid: number): NodeJS.Signals => (ignoresSignal(pid, 'SIGTERM') ? 'SIGHUP' : 'SIGTERM')
/** How often it is checked if a process still runs. Systems other than Linux start a program for that. */
const LOOK_MS = process.platform === 'linux' ? 15 : 100
export function askToEnd(pid: number, signal = chooseEnd(pid)): void {
  sendSignal(pid, signal)
  // A stopped process ends only when it continues.
  sendSignal(pid, 'SIGCONT')
}
/**
 * Waits before processes are looked at again. Looking takes some milliseconds: with many runs that end at once, a timer alone would
 * always be due again before the event loop could tell that a program has ended.
 */
export async function waitToLook(): Promise<void> {
  await sleep(LOOK_MS)
  await breathe()
}
async function waitForEnd(processes: readonly Process[], isOver: () => boolean): Promise<void> {
  while (processes.some(isStillRunning) && !isOver()) await waitToLook()
}
/** Reads which program a process runs, and the script, if it is a shell. */
function readScript({ name, pid }: Process): { program: string; script: string } {
  let program = name
  try {
    // On Linux, the name of a shell that runs a script is that of the script.
    if (process.platform === 'linux') program = readlinkSync(`/proc/${pid}/exe`)
  } catch {
    // The process has just ended.
  }
  return { program, script: isShellName(program) ? `${readArguments(pid)}\n${readBashScript(pid)}` : '' }
}
/** Matches scripts that have a command for Ctrl+C, such as `trap 'rm lock; exit' INT`. */
const TRAPS_INTERRUPT = /\btrap\s+(?:--\s+)?(?:'[^']*'|"(?:[^"\\]|\\[^])*"|\S+)\s[\w\t ]*\b(?:SIG)?INT\b/i
/**
 * Tells if a process is a bash that has to get SIGTERM in place of Ctrl+C. If the program that it waits for saves at Ctrl+C and ends
 * well, bash alone among the shells continues with its next command. One that traps Ctrl+C gets it, because SIGTERM would skip that
 * trap, and so does one that no other signal would end.
 */
function continuesAfterInterrupt(one: Process): boolean {
  const { program, script } = readScript(one)
  // On some systems `sh` is bash.
  const isBash = /(?:^|\/)-?(?:ba)?sh$/.test(program)
  return isBash && !TRAPS_INTERRUPT.test(script) && !ignoresSignal(one.pid, chooseEnd(one.pid))
}
/** Tells if a process is a script that asks its own programs to end, as by `trap 'kill $worker' EXIT`. */
export function endsItsPrograms(one: Process): boolean {
  const { program, script } = readScript(one)
  return isShellName(program) && /\btrap\b.*\bkill\b/.test(script)
}
/**
 * Asks programs in a terminal to end as Ctrl+C does, and waits for them until `isOver` returns true. Many programs save only after
 * Ctrl+C: SIGTERM ends Python without its `finally`. Programs that a script has started with `&` ignore Ctrl+C, so they aren't
 * waited for.
 */
export async function interruptProcesses(
  processes: readonly Process[],
  isOver: () => boolean,
  /** Ids of processes that a typed Ctrl+C has reached already. A second one makes many give up saving. */
  interrupted: ReadonlySet<number> = new Set(),
): Promise<void> {
  const asked = processes.filter(({ pid }) => !ignoresInterrupt(pid))
  const held = new Set(asked.filter(continuesAfterInterrupt))
  for (const { pid } of held) sendSignal(pid, 'SIGSTOP')
  for (const one of asked) if (!held.has(one) && !interrupted.has(one.pid)) askToEnd(one.pid, 'SIGINT')
  // A script's last steps, such as removing a lock, come after the programs that it waits for.
  const release = async (one: Process) => {
    await waitForEnd(listDescendants(one.pid, asked), isOver)
    if (isStillRunning(one)) askToEnd(one.pid)
  }
  await Promise.all([...held].map(release))
  await waitForEnd(asked, isOver)
}
function after(ms: number): () => boolean {
  const until = performance.now() + ms
  return () => performance.now() > until
}
/**
 * How often programs are still ended when the time to save is over. macOS doesn't tell to which run its own shells belong, so a loop in
 * such a shell would start the next program for ever.
 */
const MAX_ROUNDS = 20
/**
 * Asks processes to end and waits for them. Those that still run after `patience` milliseconds, or once it returns true, are killed.
 * `list` is called again when they have ended, and may then name the next ones. `asked` has the ids of those that were asked already.
 * They aren't asked again, because many programs take that for an order to end without saving.
 */
export async function endProcesses(
  list: () => Process[] | Promise<Process[]>,
  patience: number | (() => boolean),
  asked = new Set<number>(),
): Promise<void> {
  const isOver = typeof patience === 'number' ? after(patience) : patience
  const killed = new Set<number>()
  const next = async () => {
    // `listProcesses` may repeat its last list until the next turn of the event loop, with processes that have ended since.
    await breathe()
    return (await list()).filter(({ pid }) => !killed.has(pid))
  }
  let rounds = 0
  for (let running = await next(); running.length && rounds < MAX_ROUNDS; running = await next()) {
    if (isOver()) rounds++
    for (const { pid } of running) if (!asked.has(pid)) askToEnd(pid)
    for (const { pid } of running) asked.add(pid)
    await waitForEnd(running, isOver)
    for (const { pid } of running.filter(isStillRunning)) {
      sendSignal(pid, 'SIGKILL')
      killed.add(pid)
    }
  }
}

/**
 * Lists what ends with a program that was started with `ownTree`, also after the program's own end. `before` lists the processes at
 * a time when it was still there.
 */
export function listTree(first: number, before: readonly Process[]): Process[] {
  const now = listProcesses()
  if (process.platform !== 'win32')
    return listHeld(
      now.filter(({ session }) => session === first),
      first,
      before,
    )
  // Windows has no sessions, but tells for each process which one has started it, even if that has ended.
  const old = new Set(before.map(({ pid }) => pid))
  const started = listDescendants(first, [...before, ...now.filter(({ pid }) => !old.has(pid))])
  const own = new Map(
    [...before.filter(({ pid }) => pid === first), ...started].map(one => [one.pid, one.name]),
  )
  return now.filter(({ name, pid }) => own.get(pid) === name)
}
/** Lists what ends with a program that was started in a process group of its own. */
export const listGroup = (first: number): Process[] =>
  listHeld(
    listProcesses().filter(({ group }) => group === first),
    first,
  )

const LEFT_OVER_MS = 2000
/** Ends agents and tunnels that were left when the backend was killed. */
export const endLeftOvers = (): Promise<void> => {
  const isLeft = (mark: string) => mark.startsWith(`${markProfile()}.`) && !mark.includes(INSTANCE)
  return endProcesses(() => listMarked(mark => isLeft(mark) && !mark.includes('.script-')), LEFT_OVER_MS)
}
/**
 * Ends scripts that were running when the backend was killed, by the values of their marks. Programs that were meant to outlive other
 * scripts, as with `nohup`, go on.
 */
export async function endLostScripts(marks: readonly string[]): Promise<void> {
  if (!marks.length) return
  const list = () => listMarked(mark => marks.some(lost => mark.startsWith(lost)))
  await interruptProcesses(await list(), after(LEFT_OVER_MS))
  await endProcesses(list, LEFT_OVER_MS)
}
