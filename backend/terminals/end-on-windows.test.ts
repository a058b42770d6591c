import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type * as processes from '@system/processes.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { PseudoTerminal } from './pseudo-terminal.ts'

const { platform } = process
const become = (name: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value: name })
vi.mock('@system/processes.ts', async importOriginal => {
  const real = await importOriginal<typeof processes>()
  /** Lists the processes of this system, while all else takes it for Windows. */
  const here =
    <A extends unknown[], R>(ask: (...given: A) => R) =>
    (...given: A): R => {
      const taken = process.platform
      become(platform)
      try {
        return ask(...given)
      } finally {
        become(taken)
      }
    }
  const { isRunning, listDescendants, listProcesses, readProcess } = real
  return {
    ...real,
    isRunning: here(isRunning),
    listDescendants: here((pid: number) => listDescendants(pid)),
    listProcesses: here(listProcesses),
    readProcess: here(readProcess),
  }
})

const SAVES = `let asked = 0
process.on('SIGINT', () => {
  if (asked++) process.exit()
  console.log('saving')
  setTimeout(() => {
    require('node:fs').writeFileSync('saved', '')
    process.exit()
  }, 1000)
})
console.log('working')
setInterval(() => {}, 1000)`

function start(folder: string, args: string[]) {
  const terminal = new PseudoTerminal({
    file: 'bash',
    args,
    cwd: folder,
    env: process.env as Record<string, string>,
    cols: 80,
    rows: 24,
    onData: bytes => (seen.printed += bytes.toString()),
    onExit() {},
  })
  const seen = { terminal, printed: '' }
  return seen
}

/** Like `cmd`, it goes on after Ctrl+C. */
const BATCH = `trap : INT; node save.cjs; read -p 'Terminate batch job (Y/N)? '`

test.runIf(platform === 'linux').each([
  ['', BATCH],
  ['\x03', BATCH],
  // A batch script that was started in PowerShell has a `cmd` of its own.
  ['', 'trap : INT; ./cmd; :'],
  ['\x03', 'trap : INT; ./cmd; :'],
])(
  'on Windows a stopped program saves, also after %j, and the question of its batch script needs no answer (%s)',
  async (typed, script) => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-windows-'))
    writeFileSync(join(folder, 'save.cjs'), SAVES)
    writeFileSync(join(folder, 'cmd'), `#!/bin/bash\n${BATCH}`, { mode: 0o755 })
    const seen = start(folder, ['-c', script])
    await expect.poll(() => seen.printed).toContain('working')
    become('win32')
    onTestFinished(() => {
      become(platform)
      rmSync(folder, { recursive: true })
    })
    if (typed) seen.terminal.write(typed)
    await expect.poll(() => seen.printed).toContain(typed && 'saving')
    await seen.terminal.stop(Infinity)
    expect(existsSync(join(folder, 'saved'))).toBe(true)
  },
)

test.runIf(platform === 'linux')(
  'on Windows a shell closes with what took Ctrl+C for a key, as `wsl` does',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-windows-'))
    writeFileSync(
      join(folder, 'powershell'),
      `#!/bin/sh\n[ "$ORVO_CONSOLE" = "$(cat "\${0%/*}/shell")" ] && exit 3\n`,
    )
    chmodSync(join(folder, 'powershell'), 0o755)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    const seen = start(folder, ['-c', `trap '' INT; echo working; sleep 600; :`])
    await expect.poll(() => seen.printed).toContain('working')
    writeFileSync(join(folder, 'shell'), `${seen.terminal.pid}`)
    become('win32')
    onTestFinished(() => {
      become(platform)
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    await seen.terminal.stop(Infinity)
  },
)
