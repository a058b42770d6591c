import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend, type TellPage } from '../service.ts'
import { TestRepository } from '../git/test-repository.ts'
import { createProjectCandidates } from './project-candidates.ts'

/** macOS refuses a folder with this code once the person has answered its question with no. */
const notPermitted = (path: string) =>
  Object.assign(new Error(`EPERM: operation not permitted, scandir '${path}'`), { code: 'EPERM' })
vi.mock('@system/files.ts', async original => {
  const files = await original<typeof import('@system/files.ts')>()
  const readEntries = (path: string) =>
    basename(path) === 'Desktop' ? Promise.reject(notPermitted(path)) : files.readEntries(path)
  const isForbiddenByPerson = (error: unknown) => (error as NodeJS.ErrnoException).code === 'EPERM'
  return { ...files, isForbiddenByPerson, readEntries }
})

test('repositories that the computer finds are told to its own window, and to no paired device', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'candidates-'))
  mkdirSync(join(folder, 'code', 'shop', '.git'), { recursive: true })
  vi.stubEnv('ORVO_DATA', join(folder, 'data'))
  const [window, phone] = [vi.fn<TellPage>(), vi.fn<TellPage>()]
  // macOS asks the person for a permission for each of its folders with photos and films.
  for (const path of ['Pictures/old', 'code/Pictures', 'Desktop/site'])
    mkdirSync(join(folder, path, '.git'), { recursive: true })
  // Orvo's own code would be the newest repository of most people on their first day, and ticked.
  mkdirSync(join(folder, 'code', 'orvo', '.git'), { recursive: true })
  vi.spyOn(process, 'argv', 'get').mockReturnValue([
    'node',
    join(folder, 'code/orvo/target/debug/velmora-sidecar'),
  ])
  vi.stubEnv('HOME', folder)
  const backend = openBackend(window)
  backend.connect({ device: 'phone' }, phone)
  onTestFinished(() => {
    backend.close()
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  // The host asks without naming a page.
  await createProjectCandidates(backend).discover_project_candidates!({ roots: [join(folder, 'code')] })
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  const { candidates, refused } = (await createProjectCandidates(backend).discover_project_candidates!({}))!
  expect(candidates.map(({ path }) => basename(path)).toSorted()).toEqual(['Pictures', 'shop'])
  expect(refused.map(path => basename(path))).toEqual(['Desktop'])
  await expect.poll(() => window.mock.calls.map(([event]) => event)).toContain('onboarding:candidate-logo')
  expect(phone).not.toHaveBeenCalled()
})

test('the last commit of a fresh clone is dated, without reading its settings', async () => {
  const repo = new TestRepository()
  onTestFinished(() => repo.remove())
  vi.stubEnv('GIT_COMMITTER_DATE', '2020-02-20T20:20:20Z')
  repo.commit('first')
  vi.unstubAllEnvs()
  const clone = join(repo.folder, 'code', 'shop')
  repo.git('clone', '-q', '--no-local', repo.cwd, clone)
  // Git would fail here if it read these settings.
  writeFileSync(join(clone, '.git', 'config'), '[broken')
  const backend = openBackend(() => {})
  onTestFinished(() => backend.close())
  const roots = [join(repo.folder, 'code')]
  const { candidates } = (await createProjectCandidates(backend).discover_project_candidates!({ roots }))!
  expect(candidates).toMatchObject([{ name: 'shop', lastCommitAtMs: Date.UTC(2020, 1, 20, 20, 20, 20) }])
})
