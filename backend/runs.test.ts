import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
// `node-pty` chooses its binary by the system when it is loaded, and tests here pretend another system.
import '@lydell/node-pty'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { AgentProcess } from './agents/agent-process.ts'
import { PseudoTerminal } from './terminals/pseudo-terminal.ts'
import { isRunning, type Process, readProcess } from '@system/processes.ts'
import { createRunMark, endLostScripts, endProcesses } from '@system/runs.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-runs-'))
  const opener = join(folder, 'xdg-open')
  writeFileSync(opener, '#!/bin/sh\nsleep 60 &\necho $! >"$1"\nwait\n')
  chmodSync(opener, 0o755)
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Commands that write the id of a process they leave behind to the file `$1`, and whether that belongs to the person. */
const LEFT: Record<string, [command: string, isTheirs: boolean]> = {
  page: ['xdg-open "$1"', true],
  window: ['LD_PRELOAD=libX11.so.6 sleep 60 & echo $! >"$1"', true],
  daemon: [`setsid -f sh -c 'echo $$ >"$1"; exec sleep 60' sh "$1"`, true],
  'shell of a daemon': [`setsid -f sh -c 'setsid sh -c "echo \\$\\$ >$1; exec sleep 60"; :' sh "$1"`, true],
  server: ['sleep 60 & echo $! >"$1"', false],
  'server that is waited for': ['sleep 60 & echo $! >"$1"; wait', false],
  'deaf server': [`sh -c 'trap "" TERM; echo $$ >"$1"; while :; do sleep 0.1; done' sh "$1" &`, false],
}
/** The commands name this file by a relative path, because some don't quote it. */
const nameOf = (name: string) => name.replaceAll(' ', '-')
const fileOf = (name: string) => join(folder, nameOf(name))
async function whatSurvives(end: () => Promise<void>) {
  const names = Object.keys(LEFT)
  const isNamed = (name: string) => existsSync(fileOf(name)) && readFileSync(fileOf(name), 'utf8').trim()
  await expect.poll(() => names.every(isNamed)).toBe(true)
  const pids = new Map(names.map(name => [name, Number(readFileSync(fileOf(name), 'utf8'))]))
  onTestFinished(() => {
    for (const pid of pids.values()) if (isRunning(pid)) process.kill(pid, 'SIGKILL')
  })
  expect([...pids.values()].every(isRunning)).toBe(true)
  await end()
  const dying = names.filter(name => !LEFT[name]![1]).map(name => pids.get(name)!)
  await expect.poll(() => dying.some(isRunning)).toBe(false)
  return names.filter(name => isRunning(pids.get(name)!))
}
const theirs = Object.keys(LEFT).filter(name => LEFT[name]![1])

test.runIf(process.platform === 'linux')(
  "an agent ends with what it has left behind, but not with the person's programs",
  async () => {
    // Like an agent does it, each command gets a session of its own.
    const work = `
      for (const [command, file] of ${JSON.stringify(Object.keys(LEFT).map(name => [LEFT[name]![0], nameOf(name)]))})
        require('node:child_process').spawn('sh', ['-c', command, 'sh', file], { stdio: 'ignore', detached: true })
      setInterval(() => {}, 1000)`
    const launch = { id: '', name: '', program: process.execPath, args: ['-e', work], env: {}, startMs: 0 }
    const agent = new AgentProcess(launch, folder)
    expect(await whatSurvives(() => agent.end())).toEqual(theirs)
  },
)

test('an agent saves when its input ends, and takes along what it has started', async () => {
  const work = `
    const { spawn } = require('node:child_process')
    const { writeFileSync } = require('node:fs')
    process.on('SIGTERM', () => {})
    const server = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' })
    server.unref()
    process.stdin.resume().on('end', () => setTimeout(() => {
      writeFileSync('saved', '')
      process.exit()
    }, 300))
    writeFileSync('server', String(server.pid))`
  const launch = { id: '', name: '', program: process.execPath, args: ['-e', work], env: {}, startMs: 0 }
  const agent = new AgentProcess(launch, folder)
  await expect.poll(() => existsSync(fileOf('server')) && readFileSync(fileOf('server'), 'utf8')).toBeTruthy()
  const server = Number(readFileSync(fileOf('server'), 'utf8'))
  await agent.end()
  expect([existsSync(fileOf('saved')), isRunning(server)]).toEqual([true, false])
})

test.runIf(process.platform === 'linux')(
  "a program that has got the id of an ended process of a script isn't killed in its place",
  async () => {
    const other = spawn('sleep', ['60'])
    onTestFinished(() => void other.kill())
    const ended = { ...readProcess(other.pid!)!, startTicks: 1 }
    const lists = [[ended], []]
    await endProcesses(() => lists.shift()!, 0, new Set([ended.pid]))
    expect(isRunning(other.pid!)).toBe(true)
  },
)

test.runIf(process.platform === 'linux')(
  'ending programs comes to an end, though a shell that the system hides starts the next one each time',
  async () => {
    const started: ChildProcess[] = []
    onTestFinished(() => started.forEach(child => void child.kill()))
    const start = () => {
      started.push(spawn('sleep', ['60']))
      return [readProcess(started.at(-1)!.pid!)!]
    }
    await endProcesses(start, 0)
    expect(started.length).toBeLessThan(100)
  },
)

function become(system: 'linux' | 'darwin'): void {
  // Debian's `ps` shows environments by another option than that of macOS, which hides those of its own programs.
  const ps = `#!/bin/bash
[ "$2" = -E ] || exec /bin/ps "$@"
/bin/ps axeww -o pid=,command= | sed -E 's/^( *[0-9]+ (sh|sleep) .*) ORVO_RUN=.*/\\1/'
`
  writeFileSync(join(folder, 'ps'), ps, { mode: 0o755 })
  vi.spyOn(process, 'platform', 'get').mockReturnValue(system)
  onTestFinished(() => void vi.restoreAllMocks())
}
test.runIf(process.platform === 'linux')(
  'on macOS, a script in a process group of its own ends after Orvo was killed, but no application that it has opened',
  async () => {
    const { env, value } = createRunMark('script')
    const application = join(folder, 'My Browser.app/Contents/MacOS/My Browser')
    mkdirSync(dirname(application), { recursive: true })
    symlinkSync(process.execPath, application)
    const start = (program: string) =>
      `ORVO_RUN=$ORVO_RUN.$$ "${program}" -e 'setInterval(() => {}, 1000)' >/dev/null & ids="$ids $!"`
    const shell = spawn(
      'bash',
      ['-c', `set -m; ${start(process.execPath)}; ${start(application)}; echo $ids`],
      {
        env: { ...process.env, ...env },
        stdio: ['ignore', 'pipe', 'ignore'],
      },
    )
    const [printed] = await once(shell.stdout, 'data')
    const ids = `${printed}`.split(' ').map(Number)
    onTestFinished(() => void process.kill(ids[1]!))
    become('darwin')
    expect(ids.map(isRunning)).toEqual([true, true])
    await endLostScripts([value])
    expect(ids.map(isRunning)).toEqual([false, true])
  },
)

function runInTerminal(command: string) {
  let printed = ''
  let ended = (_left: readonly Process[]) => {}
  const exit = new Promise<readonly Process[]>(done => (ended = done))
  const terminal = new PseudoTerminal({
    file: 'sh',
    args: ['-c', command],
    isScript: true,
    cwd: folder,
    env: process.env as Record<string, string>,
    cols: 80,
    rows: 24,
    onData: bytes => (printed += bytes.toString()),
    onExit: (_, left) => ended(left),
  })
  return { exit, terminal, printed: () => printed }
}

test.runIf(process.platform === 'linux').each([
  ['is stopped', 'wait; sleep 60'],
  ['ends by itself', 'until [ -e end ]; do sleep 0.05; done'],
])("when a script %s, what it has left behind ends, but not the person's programs", async (_, last) => {
  const commands = Object.keys(LEFT).map(
    name => `sh -c '${LEFT[name]![0].replaceAll("'", `'\\''`)}' sh ${nameOf(name)} &`,
  )
  const { exit, terminal } = runInTerminal(`${commands.join('\n')}\n${last}`)
  const end = async () => {
    writeFileSync(join(folder, 'end'), '')
    if (last.startsWith('wait')) await terminal.stop(1000)
    else await exit
  }
  expect(await whatSurvives(end)).toEqual(theirs)
})

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'on %s, a server that a script starts with nohup goes on after it, and is named',
  async system => {
    become(system)
    // Node.js hears the end of its terminal in spite of `nohup`.
    writeFileSync(join(folder, 'server.cjs'), `setInterval(() => {}, 1000)`)
    const { exit, printed } = runInTerminal('nohup node server.cjs & echo $! >server; sleep 0.5')
    const [left] = await exit
    expect(left).toMatchObject({ pid: Number(readFileSync(join(folder, 'server'), 'utf8')) })
    onTestFinished(() => void process.kill(left!.pid))
    expect(isRunning(left!.pid)).toBe(true)
    expect(printed()).toContain('Goes on after this script: node server.cjs')
  },
)

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'on %s, a stopped script tidies up by its trap for Ctrl+C',
  async system => {
    become(system)
    writeFileSync(join(folder, 'dev.sh'), "trap 'touch tidy; exit' INT\necho up\nsleep 60\n")
    const { terminal, printed } = runInTerminal('bash dev.sh')
    await expect.poll(printed).toContain('up')
    await terminal.stop()
    expect(existsSync(join(folder, 'tidy'))).toBe(true)
  },
)

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'on %s, a loop that a script has begun in the background ends after Ctrl+C',
  async system => {
    become(system)
    const loop = 'while :; do sleep 0.1; done'
    const { exit, terminal } = runInTerminal(`sh -c '${loop}' & echo $! >loop; exec sleep 60`)
    await expect
      .poll(() => existsSync(join(folder, 'loop')) && readFileSync(join(folder, 'loop'), 'utf8'))
      .toMatch(/\d\n/)
    const pid = Number(readFileSync(join(folder, 'loop'), 'utf8'))
    terminal.write('\x03')
    await exit
    expect(isRunning(pid)).toBe(false)
  },
)

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'on %s, what is typed while the last program of a script saves gets into no other file',
  async system => {
    become(system)
    writeFileSync(
      join(folder, 'worker.cjs'),
      `for (const signal of ['SIGHUP', 'SIGTERM']) process.on(signal, () => setTimeout(process.exit, 2000))
      setInterval(() => {}, 1000)
      console.log('up')`,
    )
    const { exit, printed, terminal } = runInTerminal('node worker.cjs & sleep 0.5')
    await expect.poll(printed).toContain('Waiting for the end of: node worker.cjs')
    // The number of the terminal's own file may be given to one of these.
    const files = Array.from({ length: 20 }, () => openSync(join(folder, 'records'), 'a'))
    terminal.write('typed')
    for (const file of files) closeSync(file)
    expect(readFileSync(join(folder, 'records'), 'utf8')).toBe('')
    await exit
  },
)

test.skipIf(process.platform === 'win32')('a stopped script saves, and goes no further', async () => {
  const program = `let isSaving = false
  process.on('SIGINT', () => isSaving ? process.exit() : (isSaving = true, setTimeout(() => {
    require('node:fs').writeFileSync('saved', '')
    console.log('saved')
    process.exit()
  }, 400)))
  console.log('ready')
  setInterval(() => {}, 1000)`
  writeFileSync(join(folder, 'server.cjs'), program)
  writeFileSync(
    join(folder, 'package.json'),
    JSON.stringify({ scripts: { dev: "bash -c 'node server.cjs; touch further; sleep 1'" } }),
  )
  const { terminal, printed } = runInTerminal('npm run dev')
  await expect.poll(printed).toContain('ready')
  await Promise.all([terminal.stop(), terminal.stop()])
  expect(['saved', 'further'].map(name => existsSync(join(folder, name)))).toEqual([true, false])
  expect(printed()).toContain('saved')
})
