/*
 * These tests run the helpers of `files.ts` on real temporary folders, but make them believe in
 * another system by overwriting `process.platform`. What Windows does is staged with mocks: a
 * rename that is refused once, and a folder that is listed as a link. The platform is put back
 * after each test.
 */
import { Dirent, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { move, readEntries, readEntriesSync, remove } from './files.ts'

// The wrapper calls the real `rename` unless a test queues a failure.
vi.mock('node:fs/promises', async importOriginal => {
  const real = await importOriginal<{ rename: typeof rename }>()
  return { ...real, rename: vi.fn<typeof rename>(real.rename) }
})
const { platform } = process
const become = (name: NodeJS.Platform) => Object.defineProperty(process, 'platform', { value: name })
afterEach(() => void become(platform))

test.each([
  ['win32', true],
  ['linux', false],
] as const)('on %s a file that an antivirus reads for a moment is renamed: %s', async (name, isRenamed) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-files-'))
  writeFileSync(join(folder, 'new'), '')
  // Only the first call fails. As `win32`, `move` waits and its second call really renames; as
  // `linux`, the error is passed on at once.
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EPERM' }))
  become(name)
  const moved = move(join(folder, 'new'), join(folder, 'there')).then(
    () => true,
    () => false,
  )
  expect(await moved).toBe(isRenamed)
  expect(existsSync(join(folder, 'there'))).toBe(isRenamed)
  await remove(folder)
  expect(existsSync(folder)).toBe(false)
})

test('a folder that OneDrive keeps is one on Windows', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-files-'))
  onTestFinished(() => remove(folder))
  mkdirSync(join(folder, 'shop'))
  vi.spyOn(Dirent.prototype, 'isDirectory').mockReturnValue(false)
  vi.spyOn(Dirent.prototype, 'isSymbolicLink').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  become('win32')
  // Only `Dirent` is faked, so the right kind can come only from the `Stats` of the closer look.
  for (const [entry] of [await readEntries(folder), readEntriesSync(folder)])
    expect([entry?.name, entry?.isDirectory()]).toEqual(['shop', true])
})
