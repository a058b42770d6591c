import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { toRealPath } from '@system/places.ts'
import { trustRepository } from '../git/trust.ts'
import { openBackend, type RunningBackend, type Service } from '../service.ts'
import { listProjects } from './app-data.ts'
import { createProjectService } from './projects.ts'

let folder: string
let service: Service
let backend: RunningBackend
beforeEach(() => {
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-projects-')))
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  backend = openBackend(() => {})
  service = createProjectService(backend, { onFolderChosen() {}, onMoved: async () => {} })
})
afterEach(async () => {
  await service.close!()
  backend.close()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})
/** Creates a trusted repository, and returns the path of a subfolder. */
function makeRepository(name: string, part = ''): string {
  mkdirSync(join(folder, name, '.git'), { recursive: true })
  mkdirSync(join(folder, name, part), { recursive: true })
  writeFileSync(join(folder, name, '.git', 'HEAD'), 'ref: refs/heads/main\n')
  trustRepository(join(folder, name))
  return join(folder, name, part)
}
async function add(path: string): Promise<Project> {
  await service.handlers.add_project!({ path })
  return listProjects(backend.database.documents).find(project => project.path === path)!
}

test("a new folder at the old path of a renamed project doesn't count as the project's", async () => {
  const path = makeRepository('shop')
  const { id: projectId } = await add(path)
  const listMissing = () => service.handlers.check_project_folders!(null)
  expect(await listMissing()).toEqual([])
  renameSync(path, join(folder, 'store'))
  mkdirSync(join(path, 'cache'), { recursive: true })
  expect(await listMissing()).toEqual([projectId])
  await service.handlers.relocate_project!({ projectId, path: join(folder, 'store') })
  expect(await listMissing()).toEqual([])
  // The person has deleted the repository, but the folder is still the project's.
  rmSync(join(folder, 'store', '.git'), { recursive: true })
  expect(await listMissing()).toEqual([])
})

test.each([
  ['its whole repository', ''],
  ['a part of its repository', 'web'],
])('a removed project that is %s is recognized after its folder was renamed', async (_, part) => {
  const { handlers } = service
  const { documents } = backend.database
  const { id } = await add(makeRepository('shop', part))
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
  expect((await add(makeRepository('other', part))).id).not.toBe(id)
  const again = await add(join(folder, 'store', part))
  expect(again.id).toBe(id)
  expect(again.scriptGroups[0]!.scripts).toMatchObject([
    { label: 'Ship', cwd: again.path, sourceName: again.name },
  ])
})

test('a renamed folder that is added again, or located after that, is still the project with its tasks', async () => {
  const { handlers } = service
  const { documents } = backend.database
  const { id } = await add(makeRepository('shop'))
  renameSync(join(folder, 'shop'), join(folder, 'store'))
  expect((await add(join(folder, 'store'))).id).toBe(id)

  // A folder without a repository can't be recognized, so it became a project of its own before the person located it.
  rmSync(join(folder, 'store'), { recursive: true })
  mkdirSync(join(folder, 'market'))
  const other = await add(join(folder, 'market'))
  expect(other.id).not.toBe(id)
  await handlers.relocate_project!({ projectId: id, path: other.path })
  expect(listProjects(documents)).toMatchObject([{ id, path: other.path }])
})
