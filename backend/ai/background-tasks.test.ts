import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beginRun, createRunMark, listRun } from '@system/runs.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AiSessionView, AiToolCall } from '@shared/ai/session-records.ts'
import { listRun as listCommands } from '../agents/marked-processes.ts'
import { BackgroundTasks, endIn } from './background-tasks.ts'
import type { ThreadRecord } from './thread-record.ts'

const SYSTEMS = process.platform === 'linux' ? (['linux', 'darwin'] as const) : []
/**
 * A `ps` with the options of macOS by which programs show their environment. All others are the same in Debian's. As on
 * macOS, it hides that of `sh`.
 */
const PS_OF_MACOS = `#!/bin/sh
case " $* " in
  *" -p "*) ;;
  *" -E "*) /bin/ps axeww -o pid=,command= | sed -E 's/^( *[0-9]+ (\\/bin\\/)?sh .*) ORVO_RUN=[0-9a-f].*/\\1/'; exit ;;
esac
exec /bin/ps "$@"
`
function become(system: (typeof SYSTEMS)[number], folder: string): void {
  if (system === 'linux') return
  writeFileSync(join(folder, 'ps'), PS_OF_MACOS, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  Object.defineProperty(process, 'platform', { value: system })
  onTestFinished(() => {
    vi.unstubAllEnvs()
    Object.defineProperty(process, 'platform', { value: 'linux' })
  })
}
/** Program that runs a command, and stays when that has ended. */
const AGENT = `const { spawn } = require('child_process')
spawn('sh', ['-c', process.argv[1]])
process.on('SIGUSR2', () => [spawn('cat'), spawn('sh', ['-c', 'sleep 602 & exit'])])
setInterval(() => {}, 1000)`

test.each([
  ['error Command failed with exit code 2.', { state: 'failed', exitCode: 2 }],
  ['restarted after exit code 1\nProcess exited with code 0\n', { state: 'completed', exitCode: 0 }],
  ['npm error Lifecycle script `dev` failed with error:\nnpm error path /shop\n', { state: 'failed' }],
  ['make: *** [Makefile:2: build] Terminated', { state: 'failed' }],
  ['Traceback (most recent call last):\n  File "a.py", line 1\nValueError: no', { state: 'failed' }],
  ['GET /exit 500\nno error so far', { state: 'unknown' }],
  ['', { state: 'unknown' }],
])('a command that ended with "%s" is %o', (output, end) => expect(endIn(output)).toEqual(end))

test.each(SYSTEMS)(
  'on %s a stopped command is ended as a whole, even if its agent reported it late',
  async system => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-command-'))
    become(system, folder)
    const mark = createRunMark('agent')
    // Without its shell, only `sleep` would be ended, and the shell would go on with the next step.
    const command = 'touch begun; sleep 600; touch late'
    const { args, file } = beginRun({ file: process.execPath, args: ['-e', AGENT, command] })
    const agent = spawn(file, args, { cwd: folder, env: { ...process.env, ...mark.env }, stdio: 'ignore' })
    onTestFinished(() => {
      agent.kill('SIGKILL')
      rmSync(folder, { recursive: true })
    })
    await expect.poll(() => existsSync(join(folder, 'begun'))).toBe(true)
    await expect.poll(async () => (await listRun(mark)).length).toBe(3)
    const endCommand = async (told: string) => {
      const input = JSON.stringify({ command: told })
      const call = { kind: 'execute', input, startedAtMs: Date.now() + 1000 } as AiToolCall
      await new BackgroundTasks({} as ThreadRecord, () => mark).endCommand(call)
    }
    // Only a part of the word "sleep".
    await endCommand('ee')
    expect(await listRun(mark)).toHaveLength(3)
    await endCommand(command)
    expect((await listRun(mark)).map(({ pid }) => pid)).toEqual([agent.pid])
    expect(existsSync(join(folder, 'late'))).toBe(false)
  },
)

test.each(SYSTEMS)(
  "on %s a process that an earlier command's server starts is no background task of the next command",
  async system => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-command-'))
    become(system, folder)
    const mark = createRunMark('agent')
    const server = 'touch begun; until [ -e go ]; do sleep 0.05; done; sleep 600'
    const { args, file } = beginRun({ file: process.execPath, args: ['-e', AGENT, server] })
    const agent = spawn(file, args, { cwd: folder, env: { ...process.env, ...mark.env }, stdio: 'ignore' })
    onTestFinished(() => {
      agent.kill('SIGKILL')
      rmSync(folder, { recursive: true })
    })
    await expect.poll(() => existsSync(join(folder, 'begun'))).toBe(true)
    const view = { turns: [], backgroundTasks: [] } as unknown as AiSessionView
    const record = { view, change: (work: (now: AiSessionView) => void) => work(view), tellSummary() {} }
    const tasks = new BackgroundTasks(record as unknown as ThreadRecord, () => mark)
    const note = (command: string, startedAtMs: number) =>
      tasks.noteCommand({ kind: 'execute', input: JSON.stringify({ command }), startedAtMs } as AiToolCall)
    await note(server, Date.now() + 1000)
    const listed = view.backgroundTasks.map(({ id }) => id)
    expect(listed).toHaveLength(1)

    const began = Date.now()
    writeFileSync(join(folder, 'go'), '')
    await expect
      .poll(async () => (await listCommands(mark)).map(({ command }) => command))
      .toContain('sleep 600')
    await note('ls', began)
    expect(view.backgroundTasks.map(({ id }) => id)).toEqual(listed)
    await tasks.stop(listed[0]!)

    // A helper that the agent has started itself, and what its command has left running
    // Debian's `ps` can tell a start that is up to a second too early.
    const helped = Date.now() - 1000
    agent.kill('SIGUSR2')
    // The command has ended once its shell has.
    const listStarted = async () =>
      (await listCommands(mark)).flatMap(({ command, pid }) => (pid === agent.pid ? [] : command))
    await expect.poll(async () => (await listStarted()).toSorted()).toEqual(['cat', 'sleep 602'])
    await note('ls; sleep 602 &', helped)
    const running = view.backgroundTasks.filter(({ state }) => state === 'running')
    expect(running.map(({ command }) => command)).toEqual(['sleep 602'])
  },
)
