import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { listLeftOut } from './install.mjs'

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
