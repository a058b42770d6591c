/*
 * Checks project scripts, script folders and dashboards by sending named requests to a backend
 * that keeps its data in a temporary folder. A new folder, backend and project `shop` are made
 * before each test, and the shared variables let a test change the disk itself and then ask the
 * backend what it made of that. Answers carry the resulting state, so most steps compare what a
 * request returns.
 */
import { mkdirSync, mkdtempSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppData } from '@shared/contract/workspace.ts'
import { BackendClient } from './backend-client.ts'
import { removeFolder } from './remove-folder.ts'

let folder: string
let path: string
let projectId: string
let backend: BackendClient
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-projects-'))
  path = join(folder, 'shop')
  mkdirSync(join(path, 'web'), { recursive: true })
  backend = new BackendClient(join(folder, 'data'))
  const { projects } = await backend.invoke('add_project', { path })
  projectId = projects[0]!.id
})
// The backend must end first, because its data lies inside the folder that is removed next.
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

/**
 * Looks at the first project alone, which is enough as long as a test adds no second one, and
 * joins its groups in their order.
 */
const scriptsOf = ({ projects }: AppData) => projects[0]!.scriptGroups.flatMap(({ scripts }) => scripts)

test("a person's scripts outlive scans, deletion with undo, and the move and removal of their project", async () => {
  const script = { label: 'Deploy', command: './deploy', cwd: join(path, 'web') }
  const [saved] = scriptsOf(await backend.invoke('upsert_project_script', { projectId, script }))
  expect(
    scriptsOf(await backend.invoke('delete_project_script', { projectId, scriptId: saved!.id })),
  ).toEqual([])
  // Undo means saving the deleted script again under its old id. The next request reuses that id,
  // so it must rename the script to `Ship` and not add a second one.
  await backend.invoke('upsert_project_script', { projectId, script: { ...script, id: saved!.id } })
  await backend.invoke('upsert_project_script', {
    projectId,
    script: { ...script, id: saved!.id, label: 'Ship' },
  })

  writeFileSync(join(path, 'Makefile'), 'all:\n')
  const { projects } = await backend.invoke('scan_project', { projectId })
  expect(projects[0]!.scriptGroups.map(({ id }) => id)).toEqual([`${projectId}:make:`, `custom:${projectId}`])

  // The folder is renamed without telling the backend, which has to notice by itself. With `shop`
  // gone, its parent is the nearest folder that still exists.
  const moved = join(folder, 'store')
  renameSync(path, moved)
  expect(await backend.event('projects:folders')).toEqual([projectId])
  await expect(backend.invoke('scan_project', { projectId })).rejects.toThrow('is missing')
  expect(await backend.invoke('get_nearest_existing_folder', { projectId })).toBe(folder)
  // Relocation keeps the project's id, takes the name from the new folder and carries script
  // folders along: `shop/web` becomes `store/web`.
  const data = await backend.invoke('relocate_project', { projectId, path: moved })
  expect(data.projects[0]).toMatchObject({ id: projectId, name: 'store', path: moved })
  expect(scriptsOf(data)).toMatchObject([
    { command: 'make all', cwd: moved },
    { id: saved!.id, label: 'Ship', cwd: join(moved, 'web') },
  ])
  expect(await backend.invoke('check_project_folders', null)).toEqual([])

  expect((await backend.invoke('remove_project', { projectId })).projects).toEqual([])
  expect((await backend.invoke('add_project', { path: moved })).projects).toEqual(data.projects)
})

test('a script may not leave its project, by a link neither', async () => {
  // The link lies inside the project but leads to its parent, so comparing path texts would accept
  // it.
  symlinkSync(folder, join(path, 'out'))
  for (const cwd of ['..', folder, join(path, 'out')]) {
    const script = { label: 'x', command: 'x', cwd }
    await expect(backend.invoke('upsert_project_script', { projectId, script })).rejects.toThrow('inside')
  }
})

test('a dashboard keeps its environments when it is renamed, and comes back as it was', async () => {
  const fields = { name: 'Day', icon: 'sun', attachedProjectId: null, root: null }
  const { dashboard, data } = await backend.invoke('upsert_dashboard', {
    ...fields,
    dashboardId: null,
    activeEnvByProject: { [projectId]: 'wt:/x' },
  })
  // A null `activeEnvByProject` leaves the stored environments as they are. `data` dates from
  // before this renaming, so saving its dashboards later brings back `Day`.
  const renamed = await backend.invoke('upsert_dashboard', {
    ...fields,
    name: 'Night',
    dashboardId: dashboard.id,
    activeEnvByProject: null,
  })
  expect(renamed.data.dashboards).toEqual([{ ...dashboard, name: 'Night' }])
  expect((await backend.invoke('delete_dashboard', { dashboardId: dashboard.id })).dashboards).toEqual([])
  const { dashboards } = await backend.invoke('save_dashboards', { dashboards: data.dashboards })
  expect(dashboards).toEqual([dashboard])
})
