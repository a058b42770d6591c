import {
  type FSWatcher,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { watchFolder } from './watching.ts'

const open = vi.hoisted(() => new Map<string, FSWatcher>())
vi.mock('node:fs', async load => {
  const fs = await load<typeof import('node:fs')>()
  const watch = (folder: string, ...rest: [never, never]) => {
    const watcher = fs.watch(folder, ...rest)
    open.set(folder, watcher)
    return watcher.on('close', () => open.get(folder) === watcher && open.delete(folder))
  }
  return { ...fs, watch }
})

const { platform } = process
let root: string
let events: string[]
const follow = (name: string, recursive = false) => {
  const note = (event: string | null) => events.push(`${name || 'project'}: ${event}`.replaceAll('\\', '/'))
  const folder = join(root, name)
  return watchFolder({ folder, recursive, onChange: (_, changed) => note(changed), onEnd: () => note('end') })
}
beforeEach(() => {
  Object.defineProperty(process, 'platform', { value: 'win32' })
  root = mkdtempSync(join(realpathSync(tmpdir()), 'orvo-watch-'))
  mkdirSync(join(root, '.git/refs'), { recursive: true })
  events = []
})
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform })
  rmSync(root, { recursive: true, force: true })
})

test('on Windows, only the folder of a project is held, so that it can still be renamed', async () => {
  const ends = [follow('.git'), follow('', true), follow('.git/refs')]
  await expect.poll(() => [...open.keys()]).toEqual([root])
  writeFileSync(join(root, '.git/refs/main'), '1')
  await expect
    .poll(() => events)
    .toEqual(expect.arrayContaining(['project: .git/refs/main', '.git/refs: main']))
  expect(events.join()).not.toContain('.git: refs/')
  // The system doesn't name the changes when there are too many.
  events = []
  open.get(root)!.emit('change', 'change', null)
  expect(events).toEqual(['.git: null', 'project: null', '.git/refs: null'])
  // The watcher moves along with its folder, so a new folder in its place needs another one.
  renameSync(root, `${root}-old`)
  mkdirSync(root)
  events = []
  ends.push(follow('', true))
  expect(events).toEqual(['.git: end', 'project: end', '.git/refs: end'])
  writeFileSync(join(root, 'notes.txt'), '1')
  await expect.poll(() => events).toContain('project: notes.txt')
  for (const end of ends) end()
  await expect.poll(() => open.size).toBe(0)
  rmSync(`${root}-old`, { recursive: true })
})
