/*
 * Runs AgentFiles on real temporary folders, since links and bytes on disk are what matters. One
 * test swaps the agent's folder for a link while the agent is at work, and the other follows a
 * Windows-1251 file through a refused write, a read and an accepted write.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import iconv from 'iconv-lite'
import { expect, test, vi } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { AgentFiles } from './agent-files.ts'

test('an agent at work reads and writes nothing through a link that replaces its folder', async () => {
  const root = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-agent-files-')))
  const folder = join(root, 'project', 'inner')
  // The .git folder makes "project" the repository, which the swapped link then leaves.
  mkdirSync(join(root, 'project', '.git'), { recursive: true })
  mkdirSync(folder)
  writeFileSync(join(root, 'key'), 'secret')
  const files = new AgentFiles(
    folder,
    () => {},
    () => {},
  )
  // The swap comes after AgentFiles was created, so a check made only at the start would miss it.
  rmdirSync(folder)
  symlinkSync(root, folder)
  const request = { sessionId: 's', path: join(folder, 'key') }
  await expect(files.read(request)).rejects.toThrow('A link in')
  await expect(files.write({ ...request, content: '' })).rejects.toThrow('A link in')
  rmSync(root, { recursive: true })
})

test('an agent that writes a file in an older encoding keeps it, or is refused if it has lost its letters', async () => {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-agent-files-')))
  const path = join(folder, 'отчёт.txt')
  const tell = vi.fn()
  const files = new AgentFiles(folder, tell, () => {})
  const before = iconv.encode('Привет, мир\nСтарый отчёт за январь\ntotal 1\n', 'windows-1251')
  writeFileSync(path, before)
  const misread = before.toString().replace('total 1', 'total 2')
  await expect(files.write({ sessionId: 's', path, content: misread })).rejects.toThrow('Windows-1251')
  expect(readFileSync(path)).toEqual(before)
  // The refusal must also reach the thread, as the output of the last event.
  expect(tell.mock.lastCall).toMatchObject([{ output: expect.stringContaining('Windows-1251') }])
  const { content } = await files.read({ sessionId: 's', path })
  // This text came from read, with its letters intact, so it can be encoded as before, new
  // Cyrillic words included.
  await files.write({ sessionId: 's', path, content: content.replace('total 1', 'Итого 2') })
  expect(iconv.decode(readFileSync(path), 'windows-1251')).toBe(
    'Привет, мир\nСтарый отчёт за январь\nИтого 2\n',
  )
  rmSync(folder, { recursive: true })
})
