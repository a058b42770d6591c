/*
 * Runs `ProjectWatch` on a real temporary folder, under two platform names. It expects one report
 * when watching begins and another after a file with scripts is written in a subfolder.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { ProjectWatch } from './project-watch.ts'

const { platform } = process

test.each(['linux', 'win32'] as const)('on %s scripts of a subfolder are read again', async name => {
  Object.defineProperty(process, 'platform', { value: name })
  const path = mkdtempSync(join(realpathSync(tmpdir()), 'orvo-watch-'))
  const part = join(path, 'packages', 'shop')
  mkdirSync(part, { recursive: true })
  const changed: string[] = []
  const watch = new ProjectWatch({
    // Both the project's folder and `part` get watched, but they share one timer for `p`, so the
    // beginning is reported once, not twice.
    projects: () => [{ id: 'p', path, scriptGroups: [{ path: part }] }] as unknown as Project[],
    hasFolder: () => Promise.resolve(true),
    onMissing: () => {},
    onScriptsChanged: id => changed.push(id),
  })
  onTestFinished(() => {
    watch.close()
    Object.defineProperty(process, 'platform', { value: platform })
    rmSync(path, { recursive: true })
  })
  // The first report comes after about 2 seconds, which the 5 seconds of each poll leave room for.
  watch.follow()
  // Scripts are read once when the watch begins.
  await expect.poll(() => changed, { timeout: 5000 }).toEqual(['p'])
  writeFileSync(join(part, 'package.json'), '{}')
  await expect.poll(() => changed, { timeout: 5000 }).toEqual(['p', 'p'])
})
