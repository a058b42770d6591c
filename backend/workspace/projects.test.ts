import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { toRealPath } from '@system/places.ts'
import { trustRepository } from '../git/trust.ts'
import { openBackend } from '../service.ts'
import { listProjects } from './app-data.ts'
import { createProjectService } from './projects.ts'

test.each([
  ['its whole repository', ''],
  ['a part of its repository', 'web'],
])('a project that is %s is known again if its folder was renamed before it was removed', async (_, part) => {
  const folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-projects-')))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  const backend = openBackend(() => {})
  const service = createProjectService(backend, {
    onFolderChosen() {},
    onMoved: async () => {},
  })
  onTestFinished(async () => {
    await service.close!()
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const make = (name: string): string => {
    mkdirSync(join(folder, name, '.git'), { recursive: true })
    mkdirSync(join(folder, name, part), { recursive: true })
    writeFileSync(join(folder, name, '.git', 'HEAD'), 'ref: refs/heads/main\n')
    trustRepository(join(folder, name))
    return join(folder, name, part)
  }
  const { handlers } = service
  const { documents } = backend.database
  const add = async (path: string): Promise<Project> => {
    await handlers.add_project!({ path })
    return listProjects(documents).find(project => project.path === path)!
  }
  const { id } = await add(make('shop'))
  const scripts = [
    { id: 's', label: 'Ship', command: 'ship', cwd: join(folder, 'shop', part), sourceType: 'custom' },
  ]
  const own = {
    id: `custom:${id}`,
    label: '',
    path: join(folder, 'shop', part),
    sourceType: 'custom',
    scripts,
  }
  documents.put('project', id, { ...listProjects(documents)[0], scriptGroups: [own], order: 1 })

  renameSync(join(folder, 'shop'), join(folder, 'store'))
  await handlers.remove_project!({ projectId: id })
  expect((await add(make('other'))).id).not.toBe(id)
  const again = await add(join(folder, 'store', part))
  expect(again.id).toBe(id)
  expect(again.scriptGroups[0]!.scripts).toMatchObject([{ label: 'Ship', cwd: again.path }])
})
