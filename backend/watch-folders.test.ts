/*
 * Lets a FolderWatch follow a folder that doesn't exist yet, in a temporary place on the real
 * disk, and counts its reports while files are written.
 */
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
  // The nearest existing folder is watched for the name `.orvo` alone, so this file must not
  // count. The wait is twice the 300 ms for which changes are gathered.
  writeFileSync(join(root, 'notes.txt'), 'other work')
  await new Promise(done => setTimeout(done, 600))
  expect(changes).toBe(0)
  // The second time, the folder is replaced at once, as by a checkout.
  for (const isAgain of [false, true]) {
    if (isAgain) rmSync(join(root, '.orvo'), { recursive: true })
    mkdirSync(folder, { recursive: true })
    for (const name of ['first', 'second']) {
      changes = 0
      writeFileSync(join(folder, `${name}.md`), 'new')
      await expect.poll(() => changes).toBeGreaterThan(0)
    }
  }
  watch.close()
  rmSync(root, { recursive: true })
})
