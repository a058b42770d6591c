/*
 * Checks how the backend keeps projects, scripts, dashboards and logos through changes on disk,
 * restarts and simultaneous edits. Each test starts with a new data folder and one project,
 * `shop`, whose id is shared with the test. Requests that change something answer with a change or
 * an order of ids, so a test asks for the full state where it needs everything. Paths in answers
 * can be resolved ones, which is why some expectations are built from the real folder.
 */
import { mkdirSync, mkdtempSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'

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
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

const scriptsOf = ({ projects }: AppDataChange) => projects[0]!.scriptGroups.flatMap(({ scripts }) => scripts)

test('custom scripts survive scans, deletion with undo, and moving and removing their project', async () => {
  const script = { label: 'Deploy', command: './deploy', cwd: join(path, 'web') }
  const [saved] = scriptsOf(await backend.invoke('upsert_project_script', { projectId, script }))
  expect(
    scriptsOf(await backend.invoke('delete_project_script', { projectId, scriptId: saved!.id })),
  ).toEqual([])
  // Saving the removed script with its former id stands for undo. The request after it must change
  // that same script, as a single custom one is expected later.
  await backend.invoke('upsert_project_script', { projectId, script: { ...script, id: saved!.id } })
  await backend.invoke('upsert_project_script', {
    projectId,
    script: { ...script, id: saved!.id, label: 'Ship' },
  })

  writeFileSync(join(path, 'Makefile'), 'all:\n')
  // The answer of the scan isn't used here. The result is read from the full state, which shows
  // that the found group was stored, with the custom group after it.
  await backend.invoke('scan_project', { projectId })
  const { projects } = (await backend.invoke('get_app_state', null)).data
  expect(projects[0]!.scriptGroups.map(({ id }) => id)).toEqual([`${projectId}:make:`, `custom:${projectId}`])

  const moved = join(folder, 'store')
  renameSync(path, moved)
  expect(await backend.event('projects:folders')).toEqual([projectId])
  await expect(backend.invoke('scan_project', { projectId })).rejects.toThrow('is missing')
  // The temporary folder may itself be reached through a link, as on macOS, so the expected paths
  // are based on its resolved form.
  const real = toRealPath(folder)
  expect(await backend.invoke('get_nearest_existing_folder', { projectId })).toBe(real)
  const data = await backend.invoke('relocate_project', { projectId, path: moved })
  expect(data.projects[0]).toMatchObject({ id: projectId, name: 'store', path: join(real, 'store') })
  expect(scriptsOf(data)).toMatchObject([
    { command: 'make all', cwd: join(real, 'store') },
    { id: saved!.id, label: 'Ship', cwd: join(real, 'store', 'web') },
  ])
  expect(await backend.invoke('check_project_folders', null)).toEqual([])

  // The answer to a removal holds the remaining order, here empty. Adding the folder again must
  // bring back the same id and the custom script, not a blank project.
  expect((await backend.invoke('remove_project', { projectId })).order).toEqual({ projects: [] })
  expect((await backend.invoke('add_project', { path: moved })).projects).toEqual(data.projects)
})

test('a script that was added while the program was closed is listed after the start', async () => {
  // The backend is asked to end and the Makefile appears while none is running, so no watcher can
  // report it. The second backend uses the same data folder and has to find the change by
  // scanning.
  await backend.end('SIGTERM')
  writeFileSync(join(path, 'Makefile'), 'all:\n')
  backend = new BackendClient(join(folder, 'data'))
  await backend.invoke('check_project_folders', null)
  const { project } = await backend.event('scan:completed')
  // No custom script was saved in this test, so the group of the Makefile stands alone.
  expect(project.scriptGroups.map(({ id }) => id)).toEqual([`${projectId}:make:`])
})

test('what the page saves last is kept although Ctrl+C or a logout has reached all programs', async () => {
  // The signals go straight to the backend, one after another. The pause gives it time to exit if
  // it were going to, and the request afterwards succeeds only if it is still serving.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) backend.process.kill(signal)
  await new Promise(done => setTimeout(done, 1000))
  const script = { label: 'Deploy', command: './deploy', cwd: path }
  const saved = await backend.invoke('upsert_project_script', { projectId, script })
  expect(scriptsOf(saved)).toMatchObject([{ label: 'Deploy' }])
})

test("a script can't run outside its project, not even through a link", async () => {
  symlinkSync(folder, join(path, 'out'))
  // The parent is tried as a relative path, as an absolute one, and through a link whose own path
  // lies within the project.
  for (const cwd of ['..', folder, join(path, 'out')]) {
    const script = { label: 'x', command: 'x', cwd }
    await expect(backend.invoke('upsert_project_script', { projectId, script })).rejects.toThrow('inside')
  }
})

test('a dashboard keeps its environments when renamed, and is restored unchanged', async () => {
  const fields = { name: 'Day', icon: 'sun', attachedProjectId: null, root: null }
  const { dashboard } = await backend.invoke('upsert_dashboard', {
    ...fields,
    dashboardId: null,
    activeEnvByProject: { [projectId]: 'wt:/x' },
  })
  // Null for the environments means no change to them: the map with `wt:/x` must come back along
  // with the new name.
  const renamed = await backend.invoke('upsert_dashboard', {
    ...fields,
    name: 'Night',
    dashboardId: dashboard.id,
    activeEnvByProject: null,
  })
  expect(renamed.change.dashboards).toEqual([{ ...dashboard, name: 'Night' }])
  expect((await backend.invoke('delete_dashboard', { dashboardId: dashboard.id })).order).toEqual({
    dashboards: [],
  })
  // The dashboard is saved as it was first returned, so it has its old name again, with the same
  // id and environments.
  const { dashboards } = await backend.invoke('save_dashboards', { dashboards: [dashboard] })
  expect(dashboards).toEqual([dashboard])
})

test('simultaneous changes of dashboards in two pages are all kept', async () => {
  const fields = { name: 'Day', icon: 'sun', attachedProjectId: null, root: null, activeEnvByProject: null }
  const add = async () =>
    (await backend.invoke('upsert_dashboard', { ...fields, dashboardId: null })).dashboard
  const [one, two] = [await add(), await add()]
  // `base` is what a page last saw. The backend can compare it with what the page sends and tell a
  // change from a value that is merely out of date.
  const base = [one, two]
  const root = { kind: 'terminal', id: 'pane' } as unknown as LayoutNode
  // Both requests start from the same `one`. The first changes the name; the second still sends
  // `Day`, but that equals its base, so only `root` counts as changed and `Night` stays.
  await backend.invoke('upsert_dashboard', { ...fields, dashboardId: one.id, base: one, name: 'Night' })
  await backend.invoke('upsert_dashboard', { ...fields, dashboardId: one.id, base: one, root })
  const three = await add()
  // Another page undoes saving the second dashboard.
  await backend.invoke('save_dashboards', { dashboards: [one], base })
  const { data } = await backend.invoke('get_app_state', null)
  expect(data.dashboards).toEqual([{ ...one, name: 'Night', root }, three])
})

test('a project shows its own logo until the person chooses another one', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg"/>'
  writeFileSync(join(path, 'web', 'favicon.svg'), svg)
  writeFileSync(join(path, 'logo.png'), 'no picture at all')
  // The added spaces make the contents differ, so the image read below shows which file was taken.
  // Neither the files with a longer name nor the PNG without picture data may win over
  // `favicon.svg`.
  writeFileSync(join(path, 'icon-close.svg'), `${svg} `)
  writeFileSync(join(path, 'logo-partner.svg'), `${svg}  `)
  writeFileSync(join(folder, 'secret.txt'), 'a key')
  await backend.invoke('redetect_project_logo', { projectId })
  const view = async () => (await backend.invoke('list_project_logos', null))[0]
  expect((await view())?.current?.source).toEqual({ kind: 'repo', path: 'web/favicon.svg' })
  const image = await backend.invoke('read_project_logo', { projectId })
  expect(image && Buffer.from(image.dataBase64, 'base64').toString()).toBe(svg)

  // Both choices lead to a text file outside the project, once by a relative path and once by an
  // absolute one. It must not be accepted as a logo.
  for (const choice of [
    { kind: 'candidate', path: '../secret.txt' },
    { kind: 'file', path: join(folder, 'secret.txt') },
  ] as const)
    await expect(backend.invoke('set_project_logo_choice', { projectId, choice })).rejects.toThrow('picture')
  await backend.invoke('set_project_logo_choice', { projectId, choice: { kind: 'monogram' } })
  // Detecting again would find the favicon, but the person's choice of a monogram takes precedence
  // and no image is current.
  await backend.invoke('redetect_project_logo', { projectId })
  expect(await view()).toMatchObject({ choice: { kind: 'monogram' }, current: null })
})

test('installing packages is only offered if a project has dependencies', async () => {
  // Each call replaces `package.json`, so the cases don't add up. An empty `dependencies` object
  // offers nothing, while a single development dependency is enough for `npm install`.
  const offered = async (manifest: object) => {
    writeFileSync(join(path, 'package.json'), JSON.stringify(manifest))
    const commands = await backend.invoke('analyze_project_setup', { projectId, source: 'folder' })
    return commands.map(({ command }) => command)
  }
  expect(await offered({ scripts: { dev: 'node .' }, dependencies: {} })).toEqual([])
  expect(await offered({ devDependencies: { vite: '1' } })).toEqual(['npm install'])
})

test('repositories below a folder are found, but not those inside repositories', async () => {
  // Only `shop` and `work/api` may be reported. `shop/web` lies inside another repository,
  // `work/notes` is none, and `dep` is below `node_modules`.
  for (const name of ['shop/.git', 'shop/web/.git', 'work/api/.git', 'work/notes', 'node_modules/dep/.git'])
    mkdirSync(join(folder, name), { recursive: true })
  // The branch is read from `HEAD`, so `refs/heads/next` gives `next`. `shop` has no such file and
  // therefore no branch.
  writeFileSync(join(folder, 'work/api/.git/HEAD'), 'ref: refs/heads/next\n')
  const { candidates, scanId } = await backend.invoke('discover_project_candidates', { roots: [folder] })
  expect(candidates.map(({ alreadyAdded, branch, name }) => [name, alreadyAdded, branch])).toEqual([
    ['shop', true, undefined],
    ['api', false, 'next'],
  ])
  // The tooling of candidates follows as an event, and its `scanId` ties it to the search that was
  // started here.
  expect(await backend.event('onboarding:candidate-tooling')).toMatchObject({ scanId, tooling: [] })
})
