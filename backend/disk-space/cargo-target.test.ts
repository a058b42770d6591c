import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { newTargetMode, sharedCargoTarget } from './cargo-target.ts'

test('all checkouts of a Rust project build into the folder that the person chose', async () => {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-test-')))
  const make = (name: string) => mkdirSync(join(folder, name), { recursive: true })
  for (const name of ['engine/.git/worktrees/fix', 'engine/crate', 'trees/fix', 'shop/.git']) make(name)
  writeFileSync(join(folder, 'engine', 'Cargo.toml'), '')
  writeFileSync(join(folder, 'trees', 'fix', '.git'), `gitdir: ${folder}/engine/.git/worktrees/fix\n`)
  writeFileSync(join(folder, 'engine', '.git', 'worktrees', 'fix', 'commondir'), '../..\n')
  const projects = ['engine', 'shop'].map(id => ({ id, path: join(folder, id), order: 1, scriptGroups: [] }))
  const findIn = async (name: string, settings: object) => {
    const documents = { get: () => settings, list: () => projects }
    const backend = { folder: '/profile', database: { documents } } as never
    const findTask = async (checkout: string) => (checkout.endsWith('fix') ? { id: 't1' } : null)
    return (await sharedCargoTarget(backend, join(folder, name), findTask)).CARGO_TARGET_DIR
  }
  const perProject = { diskSpaceSharedCargoTarget: 'perProject' }
  const perTask = { diskSpaceSharedCargoTarget: 'perTask' }
  const own = { ...perProject, globalVariables: [{ name: 'CARGO_TARGET_DIR', value: '/mine' }] }
  expect(await findIn('engine/crate', perProject)).toBe('/profile/cargo-targets/engine')
  expect(await findIn('trees/fix', perProject)).toBe('/profile/cargo-targets/engine')
  expect(await findIn('trees/fix', perTask)).toBe('/profile/task-targets/t1')
  for (const [name, settings] of [
    ['engine', perTask],
    ['shop', perProject],
    ['engine', {}],
    ['engine', own],
  ] as const)
    expect(await findIn(name, settings)).toBeUndefined()
})

const copies = (...allProjects: string[]) => ({
  gitWorktreeCopyPatterns: { allProjects, projectOverrides: {} },
})
test.each([
  ['empty', {}],
  ['seed', copies('.env', 'target/debug')],
  ['empty', copies('target', '!/target')],
  ['empty', { ...copies('target'), diskSpaceSharedCargoTarget: 'perTask' }],
  [undefined, { diskSpaceSharedCargoTarget: 'perProject' }],
] as const)('a new worktree begins with a build folder that is: %s', (mode, settings) => {
  expect(newTargetMode(settings, 'engine')).toBe(mode)
})
