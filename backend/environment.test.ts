/*
 * Starts real bash shells with a temporary home folder to check when `environmentOf` asks a shell
 * again and when it ends one. The start-up files leave traces on disk, a folder name per start or
 * the shell's process id, and the tests read those, because the returned variables don't tell how
 * many shells ran.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isRunning } from '@system/processes.ts'
import { environmentOf } from './environment.ts'

let home: string
let project: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
  project = join(home, 'shop')
  mkdirSync(project)
  vi.stubEnv('HOME', home)
  vi.stubEnv('SHELL', '/bin/bash')
  // Terminals on macOS open login shells, and there bash reads only this file.
  writeFileSync(join(home, '.bash_profile'), '. ~/.bashrc\n')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})
/**
 * Asking for the project also starts a shell in the home folder, for Orvo's own environment. That
 * line doesn't end in `/shop`, so it isn't counted.
 */
const startsInShop = () =>
  readFileSync(join(home, 'starts'), 'utf8')
    .split('\n')
    .filter(line => line.endsWith('/shop')).length
const START_FILE = `pwd >> ~/starts
[ ! -r ~/loop ] || . ~/loop
. "$HOME/.secrets"
export NODE=$(cat .nvmrc)
`

test('the shell is asked once, and again as soon as a file has changed from which its answer came', async () => {
  writeFileSync(join(home, '.bashrc'), START_FILE)
  writeFileSync(join(home, '.secrets'), 'export TOKEN=old')
  // The link points to itself and can't be resolved, so the `-r` check in the start-up file fails
  // and bash skips it.
  symlinkSync('loop', join(home, 'loop'))
  writeFileSync(join(project, '.nvmrc'), '18')
  // The second call comes before the first has its answer, so both have to share one shell.
  const [first, second] = await Promise.all([environmentOf(project), environmentOf(project)])
  expect(first).toMatchObject({ NODE: '18' })
  expect(second).toEqual(first)
  writeFileSync(join(project, 'index.js'), '')
  await environmentOf(project)
  expect(startsInShop()).toBe(1)
  writeFileSync(join(project, '.nvmrc'), '20.1')
  expect(await environmentOf(project)).toMatchObject({ NODE: '20.1' })
  writeFileSync(join(home, '.secrets'), 'export TOKEN=new.one')
  await environmentOf(project)
  // Orvo's own environment has followed.
  expect(process.env.TOKEN).toBe('new.one')
  // One start for the first answer, one after `.nvmrc` changed and one after `.secrets` changed.
  expect(startsInShop()).toBe(3)
})

test('a shell for which nobody waits any more is ended', async () => {
  // Only the project gets a file `slow`, so the shell in the home folder returns at once, and just
  // the project's shell writes its id and hangs.
  writeFileSync(join(home, '.bashrc'), '[ -e slow ] || return\necho $$ > ~/pid\nsleep 100\n')
  writeFileSync(join(project, 'slow'), '')
  const [patient, hasty] = [new AbortController(), new AbortController()]
  const waiting = [patient, hasty].map(({ signal }) => environmentOf(project, signal).catch(() => 'stopped'))
  // The flag `a+` creates the file if the shell hasn't yet, so reading doesn't throw. The line
  // break shows that the id is complete.
  await expect.poll(() => readFileSync(join(home, 'pid'), { encoding: 'utf8', flag: 'a+' })).toContain('\n')
  const pid = Number(readFileSync(join(home, 'pid'), 'utf8'))
  hasty.abort()
  expect(await waiting[1]).toBe('stopped')
  expect(isRunning(pid)).toBe(true)
  patient.abort()
  await Promise.all(waiting)
  // The process may end a little later than the calls that waited for it, hence the polling.
  await expect.poll(() => isRunning(pid)).toBe(false)
})
