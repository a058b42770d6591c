/*
 * Checks the copy of the backend that is staged for use outside the sandbox, and the arguments
 * that start it there. The copies are made in a temporary folder, which is passed as the staging
 * area.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { flatpakSidecarArgs, stageFlatpakSidecar } from './flatpak.ts'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'orvo-flatpak-'))))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('the backend is copied once, and again if the copy is damaged or the version changes', () => {
  const program = join(folder, 'program')
  writeFileSync(program, 'one')
  const staged = stageFlatpakSidecar(program, folder)
  // A new copy is renamed into place and would have another inode, so an equal number shows that
  // the file was kept.
  const { ino, mode } = statSync(staged)
  expect(mode & 0o777).toBe(0o700)
  expect(stageFlatpakSidecar(program, folder)).toBe(staged)
  expect(statSync(staged).ino).toBe(ino)
  writeFileSync(staged, 'on')
  stageFlatpakSidecar(program, folder)
  expect(readFileSync(staged, 'utf8')).toBe('one')
  // No temporary `.stage-` file is left beside the copy.
  expect(readdirSync(dirname(staged))).toHaveLength(1)
  writeFileSync(program, 'two')
  expect(stageFlatpakSidecar(program, folder)).not.toBe(staged)
  expect(() => stageFlatpakSidecar(program, 'cache')).toThrow('Flatpak sidecar cache must be absolute.')
})

test('the backend outside the sandbox gets its environment before its own arguments', () => {
  // An empty value is passed on, as only undefined ones are left out. `HOME` isn't on the list of
  // passed variables.
  const args = flatpakSidecarArgs('/cache/sidecar', ['--dev'], { VELMORA_WEB_URL: '', HOME: '/x' })
  expect(args.slice(-3)).toEqual(['--env=VELMORA_WEB_URL=', '/cache/sidecar', '--dev'])
  expect(args).not.toContain('--env=HOME=/x')
  expect(args).toContain('--env=VELMORA_HOST_ARGS=["run","--user","app.orvo.Orvo"]')
})
