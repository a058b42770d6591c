import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { isRunning } from '@system/processes.ts'
import { listLeftOut, warnOfTranslation } from './install.mjs'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-test-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('an installation without the programs for this system is incomplete, although npm passed', () => {
  const forHere = { optional: true, os: [process.platform], cpu: [process.arch] }
  const packages = {
    '': { name: 'orvo' },
    'node_modules/bundler': {},
    'node_modules/bundler-here': forHere,
    'node_modules/bundler-elsewhere': { ...forHere, os: ['aix'] },
    'node_modules/bundler-wasm': { optional: true, cpu: ['wasm32'] },
  }
  writeFileSync(join(folder, 'package-lock.json'), JSON.stringify({ packages }))
  const put = (path: string) => {
    mkdirSync(join(folder, path), { recursive: true })
    writeFileSync(join(folder, path, 'package.json'), '{}')
  }
  put('')
  expect(listLeftOut(folder)).toEqual(['node_modules/bundler', 'node_modules/bundler-here'])
  put('node_modules/bundler')
  expect(listLeftOut(folder)).toEqual(['node_modules/bundler-here'])
  put('node_modules/bundler-here')
  expect(listLeftOut(folder)).toEqual([])
})

test.skipIf(process.platform === 'win32')('after Ctrl+C, npm changes nothing any more', async () => {
  const started = join(folder, 'started')
  const npm = `#!${process.execPath}
    process.on('SIGINT', () => {})
    require('node:fs').writeFileSync(${JSON.stringify(started)}, String(process.pid))
    setTimeout(() => {}, 60_000)`
  writeFileSync(join(folder, 'npm'), npm, { mode: 0o755 })
  const module = pathToFileURL(join(import.meta.dirname, 'install.mjs')).href
  const command = spawn(process.execPath, ['-e', `import('${module}').then(({ npm }) => npm('.', 'ci'))`], {
    env: { ...process.env, PATH: folder + delimiter + process.env.PATH },
  })
  await expect
    .poll(() => existsSync(started) && readFileSync(started, 'utf8'), { timeout: 30_000 })
    .toBeTruthy()
  const pid = Number(readFileSync(started, 'utf8'))
  command.kill('SIGINT')
  expect(await once(command, 'exit')).toEqual([130, null])
  await expect.poll(() => isRunning(pid)).toBe(false)
})

test.each([
  ['an Apple chip', 'echo 1', 'Node.js is made for Intel, and this Mac has an Apple chip'],
  ['an Intel chip', `echo "sysctl: unknown oid 'sysctl.proc_translated'" >&2; exit 1`, ''],
])('a Mac with %s warns of the Node.js for Intel only if that is slow there', async (_, answer, warning) => {
  const script = `#!/bin/sh\n[ "$*" = "-n sysctl.proc_translated" ] && { ${answer}; }\n`
  writeFileSync(join(folder, 'sysctl'), script, { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  vi.spyOn(process, 'arch', 'get').mockReturnValue('x64')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => {
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
  })
  await warnOfTranslation()
  expect(warn.mock.calls.join()).toContain(warning)
  expect(warn).toHaveBeenCalledTimes(warning ? 1 : 0)
})
