import { execFileSync } from 'node:child_process'
import { closeSync, mkdtempSync, openSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRunning, listProcesses, readProcess } from '@system/processes.ts'
// `node-pty` chooses its binary by the system when it is loaded, and tests here pretend another system.
import '@lydell/node-pty'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PseudoTerminal } from './pseudo-terminal.ts'

vi.mock(import('@system/processes.ts'), { spy: true })

interface Script {
  terminal: PseudoTerminal
  output: () => string
  exit: Promise<number | null>
}
function run(command: string, isScript = true): Script {
  const pieces: Buffer[] = []
  let ended = (_: number | null) => {}
  const exit = new Promise<number | null>(resolve => (ended = resolve))
  const terminal = new PseudoTerminal({
    file: '/bin/sh',
    args: ['-c', command],
    cwd: '/',
    env: process.env as Record<string, string>,
    isScript,
    cols: 80,
    rows: 24,
    onData: bytes => pieces.push(bytes),
    onExit: ended,
  })
  return { terminal, output: () => Buffer.concat(pieces).toString(), exit }
}

test('the end of the output arrives even while the event loop is blocked', async () => {
  const busy = setInterval(() => {
    for (const end = performance.now() + 40 + Math.random() * 250; performance.now() < end;);
  }, 1)
  try {
    const runs = Array.from({ length: 12 }, () =>
      run(`head -c 60000 /dev/zero | tr '\\0' x; printf 'the end'; exit 3`),
    )
    for (const { output, exit } of runs) {
      expect(await exit).toBe(3)
      expect([output().length, output().slice(-8)]).toEqual([60_007, 'xthe end'])
    }
  } finally {
    clearInterval(busy)
  }
})

test.each([
  ['is paused by Ctrl+S', 'sleep 0.3', '\u0013'],
  ['leaves another one behind that keeps printing', 'yes & sleep 0.1; echo up; exit 0', ''],
])('the exit of a program that %s is reported', async (_, command, typed) => {
  const { terminal, exit } = run(command)
  terminal.write(typed)
  expect(await exit).toBe(0)
  await terminal.stop()
})

test('a program gets typed letters as UTF-8, and a press in a far column as single bytes', async () => {
  const { terminal, output, exit } = run('stty raw -echo; echo up; head -c 9 | od -An -tx1')
  await expect.poll(output).toContain('up')
  terminal.write('é\x1b[M \x84Dя')
  expect(await exit).toBe(0)
  expect(output()).toContain('c3 a9 1b 5b 4d 20 84 44 d1')
})

test('Backspace deletes a whole letter where a program leaves the editing of a line to the terminal', async () => {
  const { terminal, output, exit } = run('echo up; head -n 1 | od -An -tx1')
  await expect.poll(output).toContain('up')
  terminal.write('Üя\x7fn\r')
  expect(await exit).toBe(0)
  expect(output()).toContain('c3 9c 6e 0a')
})

test('typed text arrives while files on a lost disk keep all threads waiting', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-typed-'))
  const pipe = join(folder, 'pipe')
  execFileSync('mkfifo', [pipe])
  // Nobody writes into the pipe, so each of these waits.
  const waiting = Array.from({ length: 40 }, () => open(pipe, 'r'))
  onTestFinished(async () => {
    const writer = openSync(pipe, 'r+')
    for (const file of await Promise.all(waiting)) await file.close()
    closeSync(writer)
    rmSync(folder, { recursive: true })
  })
  const { terminal, exit } = run('read -r code; exit "$code"')
  terminal.write('7\n')
  expect(await exit).toBe(7)
})

test('text that a program does not read blocks nothing, also after Ctrl+C', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-unread-'))
  const goesOn = join(folder, 'goes-on')
  const { terminal, output, exit } = run(
    `stty raw; echo up; n=50; until [ -e "${goesOn}" ] || [ $n = 0 ]; do sleep 0.1; n=$((n - 1)); done
    [ -e "${goesOn}" ]; code=$?; head -c 100001 >/dev/null; exit $code`,
  )
  await expect.poll(output).toContain('up')
  terminal.write('\x03')
  terminal.write('x'.repeat(100_000))
  closeSync(openSync(goesOn, 'w'))
  expect(await exit).toBe(0)
  rmSync(folder, { recursive: true })
})

test.each([true, false])(
  '"Stop" ends a program that a long paste kept from Ctrl+C (script: %j)',
  async isScript => {
    const { terminal, output, exit } = run(
      isScript ? 'echo up; sleep 60' : 'set -m; (echo up; sleep 60); exit',
      isScript,
    )
    await expect.poll(output).toContain('up')
    terminal.write('a pasted line\n'.repeat(1000))
    terminal.write('\x03')
    void terminal.stop(Infinity)
    await exit
  },
)

test('a script that Ctrl+Z or its own editor has stopped goes on, because nobody could continue it', async () => {
  const { terminal, output, exit } = run(
    `exec "${process.execPath}" -e "process.stdin.once('data', typed => process.exit(typed.length)); console.log('up')"`,
  )
  await expect.poll(output).toContain('up')
  terminal.write('\u001A')
  terminal.write('on\n')
  expect(await exit).toBe(3)
  expect(await run('kill -TSTP 0; kill -TSTP 0; exit 3').exit).toBe(3)
})

test('a script may save for long after the first stop, and a second stop ends it', async () => {
  const start = async () => {
    const script = run(
      `exec "${process.execPath}" -e "let asked = 0
        for (const signal of ['SIGINT', 'SIGTERM'])
          process.on(signal, () => (console.log(signal), ++asked > 1 && process.exit(9)))
        process.stdin.on('data', () => process.exit(0))
        console.log('up')"`,
    )
    await expect.poll(script.output).toContain('up')
    void script.terminal.stop(Infinity)
    await expect.poll(script.output).toContain('SIGINT')
    return script
  }
  const [saved, hurried] = await Promise.all([start(), start()])
  await new Promise(resolve => setTimeout(resolve, 3500))
  saved.terminal.write('saved\n')
  expect(await saved.exit).toBe(0)
  expect(hurried.output()).not.toContain('SIGTERM')
  await hurried.terminal.stop(0)
  expect(await hurried.exit).toBe(9)
})

const READS_LINES = `process.stdin.on('data', () => console.log('went on'))`
/** Takes single keys until Ctrl+C, as programs with a menu do. */
const READS_KEYS = `process.stdin.setRawMode(true).once('data', () => {
  process.stdin.setRawMode(false)
  process.emit('SIGINT')
})`
test.each([
  ['lets a script save after Ctrl+C', true, READS_LINES, '', 'saved'],
  ['lets a command in a shell save after Ctrl+C', false, READS_LINES, '', 'saved'],
  ['lets a script save that has read Ctrl+C as a key', true, READS_KEYS, '', 'saved'],
  ['interrupts a program again that has read more since Ctrl+C', true, READS_LINES, 'next\n', 'asked twice'],
])('"Stop" %s', async (_, isScript, reads, typed, last) => {
  const program = `"${process.execPath}" -e "let asked = 0
    process.on('SIGINT', () => {
      if (++asked > 1) process.exit(console.log('asked twice'))
      setTimeout(() => process.exit(console.log('saved')), 1500)
      console.log('saving')
    })
    ${reads}
    console.log('up')"`
  const { terminal, output, exit } = run(isScript ? program : `set -m; ${program}; exit`, isScript)
  await expect.poll(output).toContain('up')
  terminal.write('\x03')
  await expect.poll(output).toContain('saving')
  if (typed) terminal.write(typed)
  await expect.poll(output).toContain(typed && 'went on')
  void terminal.stop(Infinity)
  await exit
  expect(output().trimEnd().endsWith(last)).toBe(true)
})

test.each([
  ['at its prompt', "PS1='> ' bash --norc", '> '],
  ['that ignores all signals but Ctrl+C', `bash -c "trap '' TERM HUP; echo up; sleep 600; sleep 600"`, 'up'],
])('"Stop" ends a bash %s', async (_, command, ready) => {
  const { terminal, output, exit } = run(command, true)
  await expect.poll(output).toContain(ready)
  void terminal.stop(Infinity)
  await exit
})

/** Starts a script whose queue worker runs in the background, and needs some seconds for its last job. */
async function startWorker(seconds: number) {
  const worker = `trap 'echo asked; sleep ${seconds}; echo job $((40 + 2)); exit' TERM; echo up; while :; do sleep 0.1; done`
  const script = run(`(${worker}) & exec sleep 60`)
  await expect.poll(script.output).toContain('up')
  return script
}
test('a queue worker finishes its job after "Stop" and after Ctrl+C, and can be ended at once', async () => {
  const workers = await Promise.all([2.5, 2.5, 60].map(startWorker))
  const [stopped, interrupted, hurried] = workers as [Script, Script, Script]
  void stopped.terminal.stop(Infinity)
  interrupted.terminal.write('\x03')
  void hurried.terminal.stop(Infinity)
  await expect.poll(hurried.output).toContain('asked')
  void hurried.terminal.stop(0)
  for (const { exit, output } of [stopped, interrupted]) {
    await exit
    expect(output()).toMatch(/asked.*Waiting for the end of: sh -c .*job 42/s)
  }
  await hurried.exit
})

test('"Stop" does not hurry a worker that its script has asked to end', async () => {
  const worker = `trap 'echo asked; trap "echo hurried; exit" TERM; sleep 1 & wait; echo job $((40 + 2)); exit' TERM`
  const { terminal, output, exit } = run(
    `(${worker}; echo up; while :; do sleep 0.1; done) & w=$!
    trap 'kill $w; exit' INT; while :; do sleep 0.1; done`,
  )
  await expect.poll(output).toContain('up')
  void terminal.stop(Infinity)
  await exit
  expect(output()).toMatch(/asked.*job 42/s)
  expect(output()).not.toMatch(/^hurried/m)
})

test.each([
  ['still saves', 'setTimeout(() => process.exit(console.log(`saved`)), 2500)', Infinity],
  ['waits for another signal', 'process.on(`SIGTERM`, () => process.exit(console.log(`saved`)))', 0],
])('"Stop" lets a program save that %s when Ctrl+C has ended its script', async (_, code, patience) => {
  const { terminal, output, exit } = run(
    `"${process.execPath}" -e 'process.on("SIGINT", () => { ${code}; console.log("heard") })
      setInterval(() => {}, 1000); console.log("up")' & exec sleep 60`,
  )
  await expect.poll(output).toContain('up')
  terminal.write('\x03')
  await expect.poll(output).toMatch(/heard.*Waiting for the end of/s)
  void terminal.stop(patience)
  await exit
  expect(output()).toMatch(/saved\r\n$/)
})

test.runIf(process.platform === 'linux')(
  'a program that outlives its script is named, and ended by the next start only if its script was lost',
  async () => {
    vi.stubEnv('ORVO_DATA', `/of-this-test-${process.pid}`)
    onTestFinished(() => void vi.unstubAllEnvs())
    const { output, exit, terminal } = run(`nohup sleep 60 >/dev/null 2>&1 & echo "left $!"; sleep 0.2`)
    expect(await exit).toBe(0)
    expect(output()).toContain('Goes on after this script: sleep 60')
    const id = Number(/left (\d+)/.exec(output())![1])
    vi.resetModules()
    const next = await import('@system/runs.ts')
    await next.endLeftOvers()
    await next.endLostScripts([run('exit').terminal.mark!.value])
    expect(isRunning(id)).toBe(true)
    await next.endLostScripts([terminal.mark!.value])
    expect(isRunning(id)).toBe(false)
  },
)

const SERVER = `"${process.execPath}" -e "process.on('SIGINT', () => process.exit(console.log('saved')))
  process.stdin.resume(); console.log('up')"`
test.each([
  ['bash', 'INT', 'exit'],
  ['bash', 'EXIT', ':'],
  ['sh', 'INT', 'exit'],
])('"Stop" lets %s run its trap for %s once its server has saved', async (shell, event, last) => {
  const script = `trap 'echo trapped; ${last}' ${event}\n${SERVER}\necho further`
  const { terminal, output, exit } = run(`exec ${shell} -c '${script.replaceAll("'", `'\\''`)}'`)
  await expect.poll(output).toContain('up')
  await terminal.stop(Infinity)
  await exit
  expect(output()).toMatch(/saved\s+trapped/)
  expect(output()).not.toContain('further')
})

test.skipIf(process.platform === 'win32')(
  'a script that is stopped at once takes along no other program of the same desktop',
  async () => {
    const real = await vi.importActual<typeof import('@system/processes.ts')>('@system/processes.ts')
    const parent = real.readProcess(process.pid)!
    const kill = process.kill.bind(process)
    const others: number[] = []
    const { terminal, exit } = run('sleep 60')
    // For a moment, a new process is in the session of its parent. The first process of that session may have ended long ago.
    vi.mocked(readProcess).mockReturnValueOnce({ ...parent, pid: terminal.pid })
    vi.mocked(listProcesses).mockImplementation(() =>
      real.listProcesses().filter(({ pid }) => pid !== parent.session),
    )
    vi.spyOn(process, 'kill').mockImplementation((pid, signal) => {
      const reached = real.readProcess(pid)
      // A process that has just ended gets no signal any more.
      const isOwn =
        Math.abs(pid) === terminal.pid ||
        !reached ||
        reached.session === terminal.pid ||
        // On macOS a session's first process alone tells its id.
        real.listDescendants(terminal.pid).some(one => one.pid === pid)
      if (isOwn || signal === 0) return kill(pid, signal)
      others.push(pid)
      throw new Error('refused')
    })
    onTestFinished(() => void vi.restoreAllMocks())
    void terminal.stop(0)
    await exit
    expect(others).toEqual([])
  },
)

test('many scripts that are stopped one after another end, also on a machine with many processes', async () => {
  const real = await vi.importActual<typeof import('@system/processes.ts')>('@system/processes.ts')
  vi.mocked(listProcesses).mockImplementation(() => {
    for (const end = performance.now() + 5; performance.now() < end;);
    return real.listProcesses()
  })
  onTestFinished(() => void vi.mocked(listProcesses).mockReset())
  const stopLater = async (_: unknown, index: number) => {
    const { terminal, exit } = run('sleep 60')
    await new Promise(resolve => setTimeout(resolve, index * 8))
    await terminal.stop(0)
    return exit
  }
  expect(await Promise.all(Array.from({ length: 12 }, stopLater))).not.toContain(0)
})

test('a program that has got the id of an ended script is never stopped with it', async () => {
  const { terminal, exit } = run('exit')
  terminal.write('\x13')
  // The output is paused by Ctrl+S, so the terminal is still open for a moment.
  await expect.poll(() => isRunning(terminal.pid)).toBe(false)
  const successor = { ...readProcess(process.pid)!, pid: terminal.pid }
  vi.mocked(readProcess).mockImplementation(() => successor)
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true)
  onTestFinished(() => {
    vi.mocked(readProcess).mockReset()
    kill.mockRestore()
  })
  await Promise.all([terminal.stop(0), exit])
  expect(kill).not.toHaveBeenCalled()
})

test('a terminal closes though the system tells nothing about its program', async () => {
  const { terminal, exit } = run('sleep 60')
  await expect.poll(() => readProcess(terminal.pid)?.group).toBe(terminal.pid)
  vi.mocked(readProcess).mockReturnValue(null)
  onTestFinished(() => void vi.mocked(readProcess).mockReset())
  await terminal.stop(0)
  expect(await exit).not.toBe(0)
})

test('a program that sudo has started can save, though it gets no signals of Orvo', async () => {
  const { terminal, output, exit } = run(
    `exec "${process.execPath}" -e "process.on('SIGINT', () => process.exit(console.log('saved')))
      process.stdin.resume(); console.log('up')"`,
  )
  await expect.poll(output).toContain('up')
  const kill = process.kill.bind(process)
  const refused = Object.assign(new Error('not permitted'), { code: 'EPERM' })
  vi.spyOn(process, 'kill').mockImplementation((pid, signal) => {
    if (Math.abs(pid) === terminal.pid) return kill(pid, signal)
    throw refused
  })
  onTestFinished(() => void vi.restoreAllMocks())
  await terminal.stop(Infinity)
  expect(await exit).toBe(0)
  expect(output()).toContain('saved')
})

test.runIf(process.platform === 'linux').each(['linux', 'darwin'] as const)(
  'on %s, a shell ends although a program in it takes Ctrl+C for a key, as editors do',
  async system => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue(system)
    onTestFinished(() => void vi.restoreAllMocks())
    const editor =
      "process.stdin.setRawMode(true).resume(); process.on('SIGINT', () => {}); console.log('up')"
    const { terminal, output, exit } = run(
      `set -m; "${process.execPath}" -e "${editor}"; read -r rest`,
      false,
    )
    await expect.poll(output).toContain('up')
    await terminal.stop(Infinity)
    expect(await exit).not.toBe(0)
  },
)
