/*
 * Runs the project service on a real backend, with data, repositories and projects in a temporary
 * folder that each test gets anew. The tests rename, copy, clone and delete folders on disk, then
 * check through the handlers and the stored documents whether a project keeps its id and scripts.
 * Missing folders are noticed only when a test asks for a check, so the order of checks and
 * changes on disk matters.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '@shared/contract/workspace.ts'
import { toRealPath } from '@system/places.ts'
import { readOrigin } from '../git/repository-origin.ts'
import { trustRepository } from '../git/trust.ts'
import { openBackend, type RunningBackend, type Service } from '../service.ts'
import { listProjects } from './app-data.ts'
import { createProjectService } from './projects.ts'

let folder: string
let service: Service
let backend: RunningBackend
const tellPage = vi.fn()
beforeEach(() => {
  // The real path is needed because `add` compares paths exactly, and the system's temporary
  // folder can be a link.
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-projects-')))
  // Set before the backend opens, so that its data goes to the temporary folder.
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  tellPage.mockClear()
  backend = openBackend(tellPage)
  service = createProjectService(backend, { onFolderChosen() {}, onMoved: async () => {}, readOrigin })
})
afterEach(async () => {
  // The service is closed while the backend it works with is still open, and the folder goes last.
  await service.close!()
  backend.close()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})
/** Creates a trusted repository, and returns the path of a subfolder. */
function makeRepository(name: string, part = ''): string {
  // This `.git` holds no commit and no remote, so these projects can't be recognized by an origin.
  mkdirSync(join(folder, name, '.git'), { recursive: true })
  mkdirSync(join(folder, name, part), { recursive: true })
  writeFileSync(join(folder, name, '.git', 'HEAD'), 'ref: refs/heads/main\n')
  trustRepository(join(folder, name))
  return join(folder, name, part)
}
/**
 * The scripts carry the project's path at this time as `cwd`, which lets a test see whether it
 * follows the project to another folder.
 */
const ownScripts = ({ id, path }: Project) => ({
  id: `custom:${id}`,
  label: '',
  path,
  sourceType: 'custom',
  scripts: [{ id: 's', label: 'Ship', command: 'ship', cwd: path, sourceType: 'custom' }],
})
/**
 * Returns the stored project, so later steps see the id and path that the service really keeps.
 */
async function add(path: string): Promise<Project> {
  await service.handlers.add_project!({ path })
  return listProjects(backend.database.documents).find(project => project.path === path)!
}

test("a new folder at the old path of a renamed project doesn't count as the project's", async () => {
  const path = makeRepository('shop')
  const { id: projectId } = await add(path)
  const listMissing = () => service.handlers.check_project_folders!(null)
  // This check also makes sure that the folder's inode is noted while `.git` is there. The next
  // checks compare with it.
  expect(await listMissing()).toEqual([])
  renameSync(path, join(folder, 'store'))
  mkdirSync(join(path, 'cache'), { recursive: true })
  // The new folder exists, but it has no `.git` and its inode differs from the noted one, so the
  // project is missing.
  expect(await listMissing()).toEqual([projectId])
  await service.handlers.relocate_project!({ projectId, path: join(folder, 'store') })
  expect(await listMissing()).toEqual([])
  // The person has deleted the repository, but the folder is still the project's.
  rmSync(join(folder, 'store', '.git'), { recursive: true })
  // Without `.git`, the inode noted by the previous check decides, and it still matches.
  expect(await listMissing()).toEqual([])
})

test.each([
  ['its whole repository', ''],
  ['a part of its repository', 'web'],
])('a removed project that is %s is recognized after its folder was renamed', async (_, part) => {
  const { handlers } = service
  const { documents } = backend.database
  const { id } = await add(makeRepository('shop', part))
  const [project] = listProjects(documents) as [Project]
  // Written straight to the documents, so that there are scripts whose return can be checked.
  documents.put('project', id, { ...project, scriptGroups: [ownScripts(project)], order: 1 })

  renameSync(join(folder, 'shop'), join(folder, 'store'))
  await handlers.remove_project!({ projectId: id })
  // Another repository with the same layout must not be taken for the removed project. Only the
  // renamed one gets the old id back, and its scripts then run in the new path, such as
  // `store/web` instead of `shop/web`.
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
  // The project wasn't removed here: it is still listed with its old path when the new one is
  // added.
  expect((await add(join(folder, 'store'))).id).toBe(id)

  // A folder without a repository can't be recognized, so it became a project of its own before the person located it.
  rmSync(join(folder, 'store'), { recursive: true })
  mkdirSync(join(folder, 'market'))
  const other = await add(join(folder, 'market'))
  expect(other.id).not.toBe(id)
  await handlers.relocate_project!({ projectId: id, path: other.path })
  // The list has to match in length, too, so the project that held this path before must be gone.
  expect(listProjects(documents)).toMatchObject([{ id, path: other.path }])
})

test('a repository that was copied or cloned anew is offered the tasks and scripts of its former project', async () => {
  const { handlers } = service
  const { documents } = backend.database
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' })
  const listFound = () => tellPage.mock.calls.filter(([event]) => event === 'projects:former-found')
  // The origin may be noted only after the check has answered, so this polls for the record. It
  // works only for trusted repositories.
  const look = async (project: Project) => {
    await handlers.check_project_folders!(null)
    await expect.poll(() => documents.get('repository-origin', project.id)).toBeTruthy()
  }
  git('init', '-q', 'shop')
  // Name and email are passed along, because the computer may have none set for Git. The commit
  // gives the repository a first commit, by which its copies can be matched.
  git(
    '-C',
    'shop',
    '-c',
    'user.name=A',
    '-c',
    'user.email=a@b.c',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'First',
  )
  trustRepository(join(folder, 'shop'))
  const former = await add(join(folder, 'shop'))
  documents.put('project', former.id, { ...former, scriptGroups: [ownScripts(former)] })
  await look(former)

  // With its folder in place, a project isn't missed. Both clones are used.
  cpSync(join(folder, 'shop'), join(folder, 'second'), { recursive: true })
  trustRepository(join(folder, 'second'))
  await look(await add(join(folder, 'second')))
  // Both projects have the same first commit by now, yet nothing is offered, because the folder of
  // the first is still there.
  expect(listFound()).toEqual([])

  // Cloned before the original is deleted, since it is the source.
  git('clone', '-q', 'shop', 'new/shop')
  rmSync(join(folder, 'shop'), { recursive: true })
  await handlers.remove_project!({ projectId: former.id })
  const project = await add(join(folder, 'new', 'shop'))
  await handlers.check_project_folders!(null)
  // Until the repository is trusted, its origin isn't asked for, so the check leaves no record.
  expect(documents.get('repository-origin', project.id)).toBeUndefined()
  trustRepository(project.path)
  await look(project)
  const { id: projectId } = former
  const offer = { former: { id: projectId }, path: project.path }
  // Exactly one offer is expected, although the former project was removed from the list before.
  await expect.poll(listFound).toMatchObject([['projects:former-found', offer]])
  // Accepting the offer puts the former id at the clone's path, and the scripts run there.
  await handlers.relocate_project!({ projectId, path: project.path })
  expect(listProjects(documents).find(({ path }) => path === project.path)).toMatchObject({
    id: projectId,
    scriptGroups: [{ scripts: [{ label: 'Ship', cwd: project.path }] }],
  })
})
