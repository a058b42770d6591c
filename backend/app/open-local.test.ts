import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Backend } from '../service.ts'
import { createOpenHandlers } from './open-local.ts'

test.runIf(process.platform === 'linux')('says so when the desktop cannot open a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-open-'))
  vi.stubEnv('PATH', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const { open_path: open } = createOpenHandlers({} as Backend)
  const openWith = (script: string) => {
    writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, 'xdg-open'), 0o755)
    return open!({ path: folder })
  }
  await expect(openWith('exit 3')).rejects.toThrow('No program was found that opens')
  await expect(openWith('exit 0')).resolves.toBeNull()
})
