import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { withVirtualEnvironment } from './virtual-environment.ts'

test('scripts find the packages of a plain .venv, in the whole repository but not beyond', () => {
  const home = mkdtempSync(join(tmpdir(), 'orvo-venv-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const [shop, api, other] = [join(home, 'shop'), join(home, 'shop', 'api'), join(home, 'other')]
  for (const path of [join(shop, '.venv'), join(shop, '.git'), api, join(other, '.git'), join(home, '.venv')])
    mkdirSync(path, { recursive: true })
  for (const folder of [shop, home]) writeFileSync(join(folder, '.venv', 'pyvenv.cfg'), '')
  const env = { PATH: '/usr/bin', PYTHONHOME: '/usr' }
  const own = { VIRTUAL_ENV: join(shop, '.venv'), PATH: `${join(shop, '.venv', 'bin')}:/usr/bin` }
  expect([shop, api, other].map(folder => withVirtualEnvironment(folder, env))).toEqual([own, own, env])
  const active = { ...env, VIRTUAL_ENV: '/elsewhere' }
  expect(withVirtualEnvironment(shop, active)).toBe(active)
})
