import { open, stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AiToolCall, AiTurnItem } from '@shared/ai/session-records.ts'
import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { fileNameOf } from '@shared/paths.ts'
import { findOpenPlace, startTicksAt } from '@system/processes.ts'
import { type RunMark, sendSignal } from '@system/runs.ts'
import { listRun, type MarkedProcess, readProcess } from '../agents/marked-processes.ts'
import { toolCommand } from '../agents/tool-texts.ts'
import type { ThreadRecord } from './thread-record.ts'
import { isPrompt } from './read-view.ts'

const LOOK_MS = 1000
const GRACE_MS = 2000
const MAX_OUTPUT = 256 * 1024
const MAX_TAIL = 2000
const MAX_ENDED = 20
const LAST_LINES = 12

interface Running {
  root: MarkedProcess
  /** The file that the command writes its output to. Null if there is none. */
  output: string | null
  isStopped: boolean
  /** How the command ended, if its agent has told. */
  end?: CommandEnd
}
type CommandEnd = Pick<AiBackgroundTask, 'state' | 'exitCode'>

async function readEnd(path: string, length: number): Promise<string> {
  const file = await open(path, 'r').catch(() => null)
  if (!file) return ''
  try {
    const { size } = await file.stat()
    const start = Math.max(0, size - length)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
    return buffer.toString('utf8', 0, bytesRead)
  } catch {
    return ''
  } finally {
    await file.close()
  }
}
async function findOutput(pid: number): Promise<string | null> {
  const path = findOpenPlace(pid, 'output')
  const found = path && (await stat(path).catch(() => null))
  return found && found.isFile() ? path : null
}
/**
 * Reads from the end of a command's output how the command ended. The system tells an exit code only to the process that started
 * the command, and that is the agent.
 */
export function endIn(output: string): CommandEnd {
  const end = output.trimEnd().split('\n').slice(-LAST_LINES).join('\n')
  const [, code] = [...end.matchAll(/\bexit(?:ed)?(?: with)? (?:code|status):? (\d+)/gi)].at(-1) ?? []
  if (code) return { state: Number(code) ? 'failed' : 'completed', exitCode: Number(code) }
  const hasFailed =
    /^(?:npm (?:ERR!|error) |g?make(?:\[\d+\])?: \*\*\* |Traceback \(most recent call last\))/m.test(end)
  return { state: hasFailed ? 'failed' : 'unknown' }
}
/** Tells if shell code contains a command as a whole: "ls" isn't what `chrome-devtools-mcp` was started for. */
function hasCommand(script: string, command: string): boolean {
  const parts = script.split(command)
  return parts.some((after, i) => i > 0 && !/[\w./-]$/.test(parts[i - 1]!) && !/^[\w./-]/.test(after))
}
/**
 * Tells if an agent has started a process for a command. At the same time, it may start a helper that all of its commands need. Shells
 * often become the last program of their code, so one word of the command is enough.
 */
const isForCommand = ({ command, script }: MarkedProcess, told: string): boolean =>
  hasCommand(script ?? '', told) ||
  command.split(' ').some(word => /^\w/.test(fileNameOf(word)) && hasCommand(told, fileNameOf(word)))
const idOf = ({ pid, startTicks }: MarkedProcess) => `process-${pid}-${startTicks}`
function withChildren(pid: number, all: readonly MarkedProcess[]): number[] {
  return [pid, ...all.filter(({ parent }) => parent === pid).flatMap(child => withChildren(child.pid, all))]
}

/**
 * Finds commands that still run after the tool call that started them has ended, such as servers. Agents don't report them, so
 * they are looked for among the agent's processes. That doesn't work on Windows.
 */
export class BackgroundTasks {
  private readonly running = new Map<string, Running>()
  /** Processes that aren't new: the agent's own, and those of tasks found before. */
  private readonly known = new Set<string>()
  private markSeen: string | undefined
  private timer: NodeJS.Timeout | undefined
  /** Resolves when all searches for processes that commands have left running are done. */
  looking: Promise<void> = Promise.resolve()
  /** The tasks whose tool call outlasted its turn, by the call's id. */
  private readonly byCall = new Map<string, string>()

  constructor(
    private readonly record: ThreadRecord,
    private readonly mark: () => RunMark | undefined,
    private readonly onEnd?: () => void,
  ) {}

  /**
   * Lists the processes that a command has left running. Called when its tool call ends, or when the turn ends before that. Then
   * the command itself still runs, and `name` is what it is called in the transcript.
   */
  noteCommand(call: AiToolCall, name?: string): Promise<void> {
    // Shows the command itself, without the `sh -c` that started it.
    return this.look(call, root => {
      if (name !== undefined) this.byCall.set(call.id, idOf(root))
      return this.add(root, {
        command: name || root.command.replace(/^\S*sh -l?c /, '') || call.input,
        startedAtMs: call.startedAtMs ?? Date.now(),
        ...(name !== undefined && { toolCallId: call.id }),
      })
    })
  }
  /** Notes what an agent reports about the end of a command that has outlasted its turn. */
  noteEnd(toolId: string, success: boolean, exitCode: number | undefined): void {
    const id = this.byCall.get(toolId)
    if (!id) return
    const end: CommandEnd = { state: success && !exitCode ? 'completed' : 'failed', exitCode }
    const task = this.running.get(id)
    if (task) task.end = end
    else this.update(id, end)
  }
  /** Ends the processes of a command whose turn was stopped. Some agents leave them running. */
  endCommand(call: AiToolCall): Promise<void> {
    return this.look(call, root => this.end(root))
  }
  private look(call: AiToolCall, handle: (root: MarkedProcess) => Promise<void>): Promise<void> {
    const mark = this.mark()
    if (call.kind !== 'execute' || !mark || process.platform === 'win32') return Promise.resolve()
    this.looking = this.looking.then(() => this.findLeft(call, mark, handle)).catch(() => {})
    return this.looking
  }
  private async findLeft(
    { input, startedAtMs = 0 }: AiToolCall,
    mark: RunMark,
    handle: (root: MarkedProcess) => Promise<void>,
  ): Promise<void> {
    if (this.markSeen !== mark.value) this.known.clear()
    this.markSeen = mark.value
    const all = await listRun(mark)
    const began = startTicksAt(startedAtMs - 100)
    const command = toolCommand(input)?.trim()
    // Codex reports a command only after it has started, so the time alone would miss its shell.
    const isOfCall = ({ parent, script, startTicks }: MarkedProcess) =>
      // The agent itself may have started in the same second. It is the only one that this process has started.
      (startTicks >= began && parent !== process.pid) ||
      (!!command && !!script && hasCommand(script, command))
    // A server that an earlier command has left running may have started a process at this moment.
    const ofTasks = [...this.running.values()].flatMap(({ root }) => withChildren(root.pid, all))
    const fresh = all.filter(
      found => isOfCall(found) && !this.known.has(idOf(found)) && !ofTasks.includes(found.pid),
    )
    for (const found of fresh) this.known.add(idOf(found))
    // A process that a command has left running is no longer below the agent, because the shell between them has ended.
    const isLeft = ({ parent }: MarkedProcess) => all.every(({ pid }) => pid !== parent)
    const roots = fresh.filter(
      found =>
        !fresh.some(({ pid }) => pid === found.parent) &&
        (!command || isLeft(found) || isForCommand(found, command)),
    )
    for (const root of roots) {
      // Waits a moment, because a shell may be just about to exit and is no background task.
      await sleep(100)
      if (readProcess(root.pid)) await handle(root)
    }
  }
  private async add(
    root: MarkedProcess,
    told: Pick<AiBackgroundTask, 'command' | 'startedAtMs' | 'toolCallId'>,
  ): Promise<void> {
    const id = idOf(root)
    this.running.set(id, { root, output: await findOutput(root.pid), isStopped: false })
    const task: AiBackgroundTask = {
      id,
      ...told,
      taskType: 'shell',
      state: 'running',
      canStop: true,
      showInList: true,
      anchorTurnId: this.record.view.turns.findLast(isPrompt)?.id,
    }
    this.change(tasks => [
      ...tasks.filter(({ state }) => state === 'running'),
      ...tasks.filter(({ state }) => state !== 'running').slice(-MAX_ENDED),
      task,
    ])
    this.timer ??= setInterval(() => void this.follow(), LOOK_MS).unref()
  }
  private change(work: (tasks: AiBackgroundTask[]) => AiBackgroundTask[]): void {
    this.record.change(view => (view.backgroundTasks = work(view.backgroundTasks)))
    this.record.tellSummary()
  }
  private update(id: string, news: Partial<AiBackgroundTask>): void {
    this.change(tasks => tasks.map(task => (task.id === id ? { ...task, ...news } : task)))
  }

  /** Ends the tool call of a command that has outlasted its turn. Agents don't always report that, and a later turn may be shown. */
  private endCall(toolCallId: string, success: boolean): void {
    const end = (item: AiTurnItem): AiTurnItem =>
      item.kind === 'tool' && item.call.id === toolCallId && item.call.success === null
        ? { kind: 'tool', call: { ...item.call, success, completedAtMs: Date.now() } }
        : item
    this.record.change(view => {
      const index = view.turns.findLastIndex(({ items }) => items.some(item => end(item) !== item))
      const turn = view.turns[index]
      if (turn) view.turns[index] = { ...turn, items: turn.items.map(end) }
    })
  }

  /** Updates the output shown for running tasks, and marks those that have ended. */
  private async follow(): Promise<void> {
    for (const [id, { end: told, isStopped, output, root }] of this.running) {
      const outputTail = output ? await readEnd(output, MAX_TAIL) : ''
      const shown = this.record.view.backgroundTasks.find(task => task.id === id)
      const now = readProcess(root.pid)
      if (now?.startTicks === root.startTicks) {
        if (outputTail && shown?.outputTail !== outputTail) this.update(id, { outputTail })
        continue
      }
      this.running.delete(id)
      const end = isStopped || !this.mark() ? { state: 'stopped' as const } : (told ?? endIn(outputTail))
      this.update(id, { ...end, endedAtMs: Date.now(), ...(outputTail && { outputTail }) })
      if (shown?.toolCallId && end.state !== 'stopped') this.endCall(shown.toolCallId, end.state !== 'failed')
      this.onEnd?.()
    }
    if (this.running.size) return
    clearInterval(this.timer)
    this.timer = undefined
  }

  /** Returns the task that has ended last, if that was after the given time. */
  async findEnded(afterMs: number): Promise<string | undefined> {
    await this.follow()
    const ended = this.record.view.backgroundTasks.filter(({ endedAtMs }) => (endedAtMs ?? 0) > afterMs)
    return ended.sort((a, b) => b.endedAtMs! - a.endedAtMs!)[0]?.id
  }

  private get(id: string): Running {
    const task = this.running.get(id)
    if (!task) throw new Error('This background task has ended already.')
    return task
  }
  /** Returns the command of a running task. */
  commandOf(id: string): string {
    this.get(id)
    return this.record.view.backgroundTasks.find(task => task.id === id)?.command ?? ''
  }
  async stop(id: string): Promise<void> {
    const task = this.get(id)
    task.isStopped = true
    await this.end(task.root)
    await this.follow()
  }
  private async end({ pid: rootPid }: MarkedProcess): Promise<void> {
    const mark = this.mark()
    const pids = withChildren(rootPid, mark ? await listRun(mark) : [])
    for (const pid of pids) sendSignal(pid, 'SIGTERM')
    const end = Date.now() + GRACE_MS
    while (Date.now() < end && readProcess(rootPid)) await sleep(50)
    if (readProcess(rootPid)) for (const pid of pids) sendSignal(pid, 'SIGKILL')
  }
  async readOutput(id: string): Promise<string> {
    const output = this.running.get(id)?.output
    const told = this.record.view.backgroundTasks.find(task => task.id === id)
    if (!told) throw new Error('This thread has no such background task.')
    return output ? await readEnd(output, MAX_OUTPUT) : (told.outputTail ?? '')
  }
}
