import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Backend } from '../service.ts'
import { createAppService } from './app-service.ts'

test.runIf(process.platform === 'linux')('finds files by each way in which output names them', async () => {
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
})
