import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { ShellServer } from './shell-server.ts'
import { runShell, type ShellRequest } from './shell.ts'

let folder: string
const server = new ShellServer(() => {})
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo shell-'))
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true, force: true })
})
/** Tells if a process still runs. A zombie, which has ended but is still listed, doesn't count. */
const isAlive = (pid: string) => {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', pid.trim()], { encoding: 'utf8' })
  return /^[^Z]/.test(stdout.trim())
}
/**
 * Waits until a command has written its id to a file, and returns that. Tests that run at the same time as others pass their own
 * `expect`, because `poll` of the global one can report to the wrong test.
 */
async function takeId(name: string, own = expect): Promise<string> {
  const file = join(folder, name)
  await own.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toContain('\n')
  const id = readFileSync(file, 'utf8')
  rmSync(file)
  return id
}

// Windows has no `/bin/sh` and no signals.
const isHere = process.platform !== 'win32'
describe.runIf(isHere).each([
  ['the server', server.start],
  ['a process of its own', undefined],
])('a command started by %s', (_name, start) => {
  const run = (command: string, more: Partial<ShellRequest> = {}) =>
    runShell(
      {
        command,
        cwd: folder,
        env: { A: '1=2\n', B: '"x"' },
        timeoutMs: null,
        signal: new AbortController().signal,
        ...more,
      },
      start,
    )

  it.each([
    ['echo out; echo err >&2; exit 3', { stdout: 'out\n', stderr: 'err\n', exitCode: 3 }],
    [
      'pwd; cat; echo "[$0]"',
      { stdout: expect.stringMatching(/orvo shell-\w+\n\[\/bin\/sh\]\n$/), exitCode: 0 },
    ],
    [`printf 'é\n%s' "1 0 0 0\nrun 2 0 0"`, { stdout: 'é\n1 0 0 0\nrun 2 0 0', exitCode: 0 }],
    ['kill -9 $$', { exitCode: null }],
    ['if', { stdout: '', stderr: expect.stringContaining('yntax'), exitCode: expect.any(Number) }],
    // The command has no terminal from which it could read.
    ['(read answer </dev/tty) 2>/dev/null || echo none', { stdout: 'none\n' }],
    ['echo "$A,$B"', { stdout: '1=2\n,"x"\n' }],
    // The command ends without waiting for a background process, such as a server.
    ['(sleep 5; echo late) & echo soon', { stdout: 'soon\n' }],
  ])('%j', async (command, result) => {
    expect(await run(command)).toMatchObject(result)
  })

  it.concurrent('keeps the end of a long output and says so, and is ended with its child processes', async ({
    expect: own,
  }) => {
    const flood = await run('yes | head -c 30000000; printf end')
    expect(flood.stdout).toMatch(/^\[Orvo has kept only the last megabyte of this output.\]\n/)
    expect(flood.stdout.length).toBeGreaterThan(1024 * 1024)
    expect(flood.stdout.endsWith('y\nend')).toBe(true)

    const both = `sh -c 'trap "" TERM; echo $$ >up; while :; do sleep 0.05; done' & yes`
    const late = run('yes', { timeoutMs: 300 }).catch((error: Error) => error.message)
    const ending = new AbortController()
    const ended = run(both, { signal: ending.signal })
    const deaf = await takeId('up', own)
    ending.abort()
    const { exitCode } = await ended
    expect(await late).toBe('The command took longer than 300 ms.')
    expect(exitCode).toBe(null)
    await own.poll(() => isAlive(deaf)).toBe(false)
  })

  it.concurrent('finishes its job when its run is stopped, unless it is killed', async ({ expect: own }) => {
    const migrate = (seconds: number) =>
      `trap 'sleep ${seconds}; echo migrated; exit 0' TERM; echo $$ >at${seconds}; while :; do sleep 0.1; done`
    const ending = new AbortController()
    let kill = () => {}
    const finished = run(migrate(2.5), { signal: ending.signal })
    const killed = run(migrate(60), { signal: ending.signal, onStart: end => (kill = end) })
    await Promise.all([takeId('at2.5', own), takeId('at60', own)])
    ending.abort()
    kill()
    expect(await finished).toMatchObject({ stdout: 'migrated\n', exitCode: 0 })
    expect(await killed).toMatchObject({ stdout: '', exitCode: null })
  })

  it('still reads the output of a background server after the command has ended', async () => {
    const server = `sh -c 'sleep 1; echo a line || exit; echo $$ >served; exec sleep 60' &`
    await run(server)
    const pid = await takeId('served')
    expect(isAlive(pid)).toBe(true)
    process.kill(Number(pid))
  })

  it("leaves the person's browser open", async () => {
    const browser = join(folder, 'xdg-open')
    writeFileSync(browser, '#!/bin/sh\nsleep 60 &\necho $! >opened\nwait\n', { mode: 0o755 })
    const ending = new AbortController()
    const ended = run('./xdg-open page.html & wait', { signal: ending.signal })
    const pid = await takeId('opened')
    ending.abort()
    await ended
    expect(isAlive(pid)).toBe(true)
    process.kill(Number(pid))
  })

  it.concurrent('keeps background processes of earlier commands, and abandons processes that it can’t signal', async ({
    expect: own,
  }) => {
    const { stdout: left } = await run('sleep 300 >/dev/null 2>&1 & echo $!')
    const ending = new AbortController()
    const ended = run(`setsid sh -c 'echo $$ >far; exec sleep 60'; true`, { signal: ending.signal })
    const far = await takeId('far', own)
    ending.abort()
    await ended
    for (const pid of [left, far]) {
      expect(isAlive(pid)).toBe(true)
      process.kill(Number(pid))
    }
  })
})

it.runIf(isHere)('runs many commands at a time, each with its own output', async () => {
  const all = Array.from({ length: 60 }, async (_, n) => {
    const command = `echo ${n}; sleep 0.0${n % 7}; exit ${n}`
    return await runShell(
      { command, cwd: folder, timeoutMs: null, signal: new AbortController().signal },
      server.start,
    )
  })
  expect((await Promise.all(all)).map(({ exitCode, stdout }) => [stdout, exitCode])).toEqual(
    all.map((_, n) => [`${n}\n`, n]),
  )
})

it.runIf(isHere)('ends running commands with the backend', async () => {
  const other = new ShellServer(() => {})
  await other.isThere
  const { stdout } = await runShell(
    {
      command: 'sleep 300 >/dev/null 2>&1 & echo $!',
      cwd: folder,
      timeoutMs: null,
      signal: new AbortController().signal,
    },
    other.start,
  )
  const running = other.start({
    command: 'echo $$ >pid; exec sleep 30',
    cwd: folder,
  }).done
  const pid = await takeId('pid')
  const closed = other.close()
  await expect(running).rejects.toThrow('interrupted')
  await closed
  await expect.poll(() => isAlive(pid)).toBe(false)
  expect(isAlive(stdout)).toBe(true)
  process.kill(Number(stdout))
})
