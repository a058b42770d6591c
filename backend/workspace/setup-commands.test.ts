/*
 * Checks when fetching submodules is proposed, using real files in a temporary folder that is made
 * anew for each test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { proposeSetupCommands } from './setup-commands.ts'

let path: string
beforeEach(() => (path = mkdtempSync(join(tmpdir(), 'orvo-setup-'))))
afterEach(() => rmSync(path, { recursive: true }))

test('a clone is offered the submodules that have no files yet', async () => {
  // The last path leads out of the project and must not be named in the reason. The second one
  // shows that a path is read whole, past its space.
  const names = ['lib', 'third party/fmt', '../elsewhere']
  const listed = names.map(name => `[submodule "${name}"]\n\tpath = ${name}\n\turl = https://x.org/x\n`)
  writeFileSync(join(path, '.gitmodules'), listed.join(''))
  for (const name of names.slice(0, 2)) mkdirSync(join(path, name), { recursive: true })
  const propose = () => proposeSetupCommands({ path, scriptGroups: [] } as unknown as Project)
  expect(await propose()).toMatchObject([
    {
      label: 'Fetch submodules',
      reason: 'Submodules without files: lib, third party/fmt.',
      command: 'git submodule update --init --recursive',
      cwd: path,
    },
  ])
  // A single entry is enough for a folder to count as filled, so the proposal disappears.
  for (const name of names.slice(0, 2)) writeFileSync(join(path, name, '.git'), '')
  expect(await propose()).toEqual([])
})
