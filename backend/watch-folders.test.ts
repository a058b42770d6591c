import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { FolderWatch } from './watch-folders.ts'

test('reports the first file of a folder that did not exist, and nothing else beside it', async () => {
  const root = mkdtempSync(join(tmpdir(), 'orvo-watch-'))
  let changes = 0
  const watch = new FolderWatch(() => changes++)
  const folder = join(root, '.orvo', 'agents')
  watch.follow([folder])
  const quiet = () => new Promise(done => setTimeout(done, 600))
  writeFileSync(join(root, 'notes.txt'), 'other work')
  await quiet()
  expect(changes).toBe(0)
  for (const isAgain of [false, true]) {
    if (isAgain) rmSync(join(root, '.orvo'), { recursive: true })
    await quiet()
    mkdirSync(folder, { recursive: true })
    changes = 0
    writeFileSync(join(folder, 'first.md'), 'new')
    await expect.poll(() => changes).toBeGreaterThan(0)
    await quiet()
    changes = 0
    writeFileSync(join(folder, 'second.md'), 'new')
    await expect.poll(() => changes).toBe(1)
  }
  watch.close()
  rmSync(root, { recursive: true })
})
