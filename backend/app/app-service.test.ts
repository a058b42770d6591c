import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Backend, openBackend } from '../service.ts'
import { createAppService } from './app-service.ts'

test.runIf(process.platform === 'linux')(
  'finds files by all forms of their path that output may contain',
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'orvo-home-'))
    vi.stubEnv('HOME', home)
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(home, { recursive: true })
    })
    writeFileSync(join(home, 'a.txt'), '')
    const { check_paths_exist: check } = createAppService({} as Backend).handlers
    const known = ['a.txt', '~/a.txt', join(home, 'a.txt')]
    expect(await check!({ cwd: home, paths: [...known, '~/b.txt'] })).toEqual(known)
  },
)

test('a paired device has its own layout, and shares the inbox of the desktop', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-data-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  onTestFinished(() => {
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const { get_app_state: read, save_ui_state: save } = createAppService(backend).handlers
  const phone = { device: 'phone' }
  await save!({ workspace: { tabs: ['desk'], inbox: { done: ['a'] } }, explorer: { open: true } })
  expect(await read!(null, phone)).toMatchObject({ workspace: { inbox: { done: ['a'] } }, explorer: {} })
  await save!({ workspace: { tabs: ['phone'] }, explorer: {} }, phone)
  expect(await read!(null, phone)).toMatchObject({ workspace: { tabs: ['phone'], inbox: { done: ['a'] } } })
  expect(await read!(null)).toMatchObject({ workspace: { tabs: ['desk'] }, explorer: { open: true } })

  const [one, two] = [
    { id: 'one', name: 'One' },
    { id: 'two', name: 'Two' },
  ]
  const saveTabs = (stamp: string, since: string | undefined, ...tabs: unknown[]) =>
    save!({ workspace: { tabs }, stamp, since })
  await saveTabs('first', undefined, one, two)
  expect(await saveTabs('second', 'first', 'two', { ...one, name: 'Uno' })).toBeNull()
  const changed = { workspace: { tabs: [two, { ...one, name: 'Uno' }] }, explorer: { open: true } }
  expect(await read!(null)).toMatchObject(changed)
  // Another page has saved something meanwhile, or the last save of this page was lost. So it has to send everything.
  expect(await saveTabs('third', 'first', 'two')).toEqual({ needsAll: true })
  expect(await read!(null)).toMatchObject(changed)
})
