/*
 * Starts a copy of the real `start.mjs` in a pseudo-terminal, closes that terminal and checks that
 * the application keeps running. The application is a small script that writes its process id and
 * a rising count to a file, so a count that still grows proves that it is alive.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import { isRunning } from '@system/processes.ts'
import { expect, onTestFinished, test } from 'vitest'

/** Stand-ins for the application, which counts while it is open, and for the steps before its start, which do nothing. */
const FILES = {
  'dist/app/main.js': `let count = 0
    const write = () => require('node:fs').writeFileSync(__dirname + '/open', process.pid + ' ' + ++count)
    setInterval(write, 50)`,
  'tools/build.mjs': 'export const build = async () => {}, hasBuild = () => true',
  'tools/choose-browser.mjs': 'export const chooseBrowser = async () => async () => {}',
  'tools/install.mjs': 'export const isInstalled = () => true, load = () => {}',
}

test.skipIf(process.platform === 'win32')(
  'closing the terminal of `npm start`, as by the red button on macOS, leaves the application open',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvo-start-'))
    for (const [name, text] of Object.entries(FILES)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), text)
    }
    for (const name of ['start.mjs', 'root.mjs'])
      copyFileSync(join(import.meta.dirname, name), join(folder, 'tools', name))
    const terminal = spawn(process.execPath, [join(folder, 'tools', 'start.mjs')], { cwd: folder })
    const file = join(folder, 'dist', 'app', 'open')
    // Gives `[pid, count]`, as in "4711 8". A missing or empty file gives `[0]`, so a length of 2
    // means that the application has written.
    const read = () => (existsSync(file) ? readFileSync(file, 'utf8') : '').split(' ').map(Number)
    // The application outlives its terminal, so it is ended by its id. The folder goes only
    // afterwards, as the script keeps writing into it.
    onTestFinished(async () => {
      const [pid] = read()
      if (pid && isRunning(pid)) process.kill(pid)
      await expect.poll(() => pid && isRunning(pid)).toBeFalsy()
      rmSync(folder, { recursive: true })
    })
    await expect.poll(read).toHaveLength(2)
    const ended = new Promise(resolve => terminal.onExit(resolve))
    // `destroy` closes the terminal, as its red button does. The types lack it.
    ;(terminal as unknown as { destroy: () => void }).destroy()
    await ended
    const [, count = 0] = read()
    // More than two further writes are demanded, so one that was just under way can't pass the
    // test.
    await expect.poll(() => read()[1]).toBeGreaterThan(count + 2)
  },
)
