import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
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

const SAVES = `process.on('SIGINT', () => setTimeout(() => {
  require('node:fs').writeFileSync('saved', '')
  process.exit()
}, 1000))
console.log('working')
setInterval(() => {}, 1000)`

test.runIf(platform === 'linux')(
  'on Windows a stopped program saves, and the question of its batch script needs no answer',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-windows-'))
    writeFileSync(join(folder, 'save.cjs'), SAVES)
    let printed = ''
    const terminal = new PseudoTerminal({
      file: 'bash',
      // Like `cmd`, it goes on after Ctrl+C.
      args: ['-c', `trap : INT; node save.cjs; read -p 'Terminate batch job (Y/N)? '`],
      cwd: folder,
      env: process.env as Record<string, string>,
      cols: 80,
      rows: 24,
      onData: bytes => (printed += bytes.toString()),
      onExit() {},
    })
    await expect.poll(() => printed).toContain('working')
    become('win32')
    onTestFinished(() => {
      become(platform)
      rmSync(folder, { recursive: true })
    })
    await terminal.stop(Infinity)
    expect(existsSync(join(folder, 'saved'))).toBe(true)
  },
)
