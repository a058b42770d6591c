import { mkdirSync, mkdtempSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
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
