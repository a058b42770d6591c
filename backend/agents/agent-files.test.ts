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
  mkdirSync(join(root, 'project', '.git'), { recursive: true })
  mkdirSync(folder)
  writeFileSync(join(root, 'key'), 'secret')
  const files = new AgentFiles(
    folder,
    () => {},
    () => {},
  )
  rmdirSync(folder)
  symlinkSync(root, folder)
  const request = { sessionId: 's', path: join(folder, 'key') }
  await expect(files.read(request)).rejects.toThrow('A link in')
  await expect(files.write({ ...request, content: '' })).rejects.toThrow('A link in')
  rmSync(root, { recursive: true })
})

test.each([
  ['Windows-1251', 'Привет, мир\nСтарый отчёт за январь\n', 'Итого'],
  // Unlike most older encodings, this one has a sign for lost letters.
  ['GB18030', '你好，世界\n这是一月份的旧报告\n', '总计'],
])(
  'an agent keeps the encoding %s of a file, or is refused if it has lost its letters',
  async (name, text, sum) => {
    const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-agent-files-')))
    const path = join(folder, 'отчёт.txt')
    const tell = vi.fn()
    const files = new AgentFiles(folder, tell, () => {})
    const before = iconv.encode(`${text}total 1\n`, name)
    writeFileSync(path, before)
    const misread = before.toString().replace('total 1', 'total 2')
    await expect(files.write({ sessionId: 's', path, content: misread })).rejects.toThrow(name)
    expect(readFileSync(path)).toEqual(before)
    expect(tell.mock.lastCall).toMatchObject([{ output: expect.stringContaining(name) }])
    const { content } = await files.read({ sessionId: 's', path })
    await files.write({ sessionId: 's', path, content: content.replace('total 1', `${sum} 2`) })
    expect(iconv.decode(readFileSync(path), name)).toBe(`${text}${sum} 2\n`)
    rmSync(folder, { recursive: true })
  },
)

test('an agent that edits a file in UTF-8 keeps bytes of another encoding in other lines', async () => {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-agent-files-')))
  const path = join(folder, 'authors')
  const files = new AgentFiles(
    folder,
    () => {},
    () => {},
  )
  const write = (...lines: string[]) => Buffer.from(lines.join('\n'), 'latin1')
  const zoe = Buffer.from('Zoë → Köln').toString('latin1')
  writeFileSync(path, write(zoe, 'Ren\xe9', 'Bob'))
  const { content } = await files.read({ sessionId: 's', path })
  await files.write({ sessionId: 's', path, content: content.replace('Bob', 'Ann') })
  expect(readFileSync(path)).toEqual(write(zoe, 'Ren\xe9', 'Ann'))
  rmSync(folder, { recursive: true })
})
