/*
 * These tests run a real backend process on a temporary data folder and check which records are
 * still there after kills, damage, refused writes and competing processes. Most tests save through
 * `invoke`, end the backend, change the files if needed, call `start` and compare what
 * `get_app_state` answers. `folder` and `backend` are shared variables that `beforeEach` fills
 * anew, and `start` replaces `backend`, so the previous process must have ended before a test
 * starts the next one on the same folder. Where storage had to put something aside,
 * `take_storage_notices` names the kept copy.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { unpackProjects } from '@shared/workspace/packed-projects.ts'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { removeFolder } from '../support/remove-folder.ts'

let folder: string
let backend: BackendClient
/**
 * Calling this a second time within a test is a restart: the data folder stays the same, and only
 * the process behind `backend` is new.
 */
const start = () => (backend = new BackendClient(join(folder, 'data')))
beforeEach(() => {
  // The tests compare paths that the backend answers with paths joined from this folder, so it
  // must be in its real form from the beginning.
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-records-')))
  start()
})
afterEach(async () => {
  // The process has to be gone before its folder is removed, or it could still write there. A kill
  // is enough, because nothing is read afterwards.
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

/**
 * The double cast lets a test send partial settings or unknown keys, which the type `AppSettings`
 * would refuse.
 */
const settings = (values: object) => values as unknown as AppSettings

test('projects, scripts and settings survive a kill right after the response', async () => {
  const path = join(folder, 'my project')
  mkdirSync(path)
  writeFileSync(join(path, 'package.json'), '{"scripts":{"dev":"x"}}')
  const { projects } = await backend.invoke('add_project', { path })
  await backend.invoke('scan_project', { projectId: projects[0]!.id })
  // The answer has to contain the unknown key with its null as well. It is compared again after
  // the restart, so neither the answer nor the stored record may drop it.
  const stored = await backend.invoke('save_settings', {
    settings: settings({ unknownKey: null, primaryColor: 'orvo' }),
  })
  expect(stored).toEqual({ unknownKey: null, primaryColor: 'orvo' })
  await backend.end('SIGKILL')

  start()
  const state = await backend.invoke('get_app_state', null)
  expect(state.settings).toEqual(stored)
  expect(unpackProjects(state.data.projects)).toMatchObject([
    { name: 'my project', path, scriptGroups: [{ scripts: [{ label: 'dev' }] }] },
  ])
  // The mask keeps the permission bits of the group and of others. A file with mode 0o600 gives 0,
  // while 0o644 would give 0o44 and fail.
  expect(statSync(join(folder, 'data', 'orvo.db')).mode & 0o77).toBe(0)
})

test('the readable part of a damaged database is restored, and the person is notified', async () => {
  const path = join(folder, 'p')
  mkdirSync(path)
  await backend.invoke('add_project', { path })
  // The text fills more than 70 pages of 4096 bytes, so the middle of the file falls into it and
  // not into the small records, which have to survive.
  await backend.invoke('save_ui_state', {
    workspace: { text: 'x'.repeat(300_000) },
    explorer: { order: [1] },
  })
  // This is a regular end without a signal. The test then damages the bytes of `orvo.db` alone, so
  // the records have to be in that file and not just in a log beside it.
  await backend.end()
  const file = join(folder, 'data', 'orvo.db')
  const bytes = readFileSync(file)
  // Damages one of the pages that contain the long text.
  const page = Math.floor(bytes.length / 4096 / 2) * 4096
  // The offset is rounded down to a page boundary, so the damage stays within one page. With 101
  // pages, 101 / 2 gives 50, and the bytes from 204800 up to 208895 are overwritten.
  bytes.fill(0xff, page, page + 4096)
  writeFileSync(file, bytes)

  start()
  const { data, explorer } = await backend.invoke('get_app_state', null)
  expect(data.projects).toMatchObject([{ path }])
  expect(explorer).toEqual({ order: [1] })
  const [notice] = await backend.invoke('take_storage_notices', null)
  expect(existsSync(notice!.keptCopy!)).toBe(true)
})

test("a file that isn't a database is kept aside, and a new one is created", async () => {
  await backend.invoke('get_app_state', null)
  await backend.end()
  writeFileSync(join(folder, 'data', 'orvo.db'), 'not a database, but somebody may want it')
  start()
  // The save has to succeed on the new database, although the file found at the start was
  // unusable.
  await backend.invoke('save_settings', { settings: settings({ colorScheme: 'light' }) })
  const [notice] = await backend.invoke('take_storage_notices', null)
  expect(readFileSync(notice!.keptCopy!, 'utf8')).toContain('somebody')
})

test('a read-only folder can be opened, what it refuses is told, and terminals start all the same', async () => {
  const data = join(folder, 'data')
  await backend.invoke('save_settings', { settings: settings({ colorScheme: 'light' }) })
  // The settings are still in the write-ahead log that a killed backend leaves.
  await backend.end('SIGKILL')
  // The files can still be read, but not written. The folder's 0o555 also prevents new files
  // beside them, such as those that SQLite creates for its log.
  for (const name of readdirSync(data)) chmodSync(join(data, name), 0o444)
  chmodSync(data, 0o555)
  // `mkdtempSync` makes a folder that is closed to other users. The backend may run as another
  // user below, and could not even reach `data` without this.
  chmodSync(folder, 0o777)
  // Root can write everywhere, so another user is needed.
  const uid = process.getuid?.() === 0 ? 65534 : undefined
  // On a full disk, the temporary folder can't be written either. Linux has one in memory.
  const env = { TMPDIR: process.platform === 'linux' ? data : folder, SHELL: '/bin/bash', HOME: folder }
  backend = new BackendClient(data, env, uid)
  const state = await backend.invoke('get_app_state', null)
  expect(state.settings).toEqual({ colorScheme: 'light' })
  const refused = backend.invoke('save_settings', { settings: settings({}) })
  await expect(refused).rejects.toThrow("can't write into its own folder")
  // A refused save must not leave its empty settings in the running backend: the answer is still
  // the light scheme.
  expect((await backend.invoke('get_app_state', null)).settings).toEqual(state.settings)
  expect(await backend.invoke('take_storage_notices', null)).toHaveLength(1)
  // Terminals still start, because people need one to make room on a full disk.
  const openShell = async (paneId: string) => {
    // The pane's id serves as the project's id too, so the two calls, `first` and `second`, get
    // separate bindings and views, such as `first:1`.
    const binding: PaneBinding = {
      kind: 'shell',
      scope: 'project',
      projectId: paneId,
      groupId: null,
      label: 'Shell',
      cwd: folder,
    }
    const view = { paneId, viewId: `${paneId}:1`, binding, cols: 80, rows: 24 }
    await backend.invoke('set_terminal_interest', { paneIds: [paneId], runtimeKeys: [] })
    return (await backend.invoke('terminal_attach', view)).state
  }
  // The shell runs, but without its integration, as long as the folder is read-only. The same call
  // gives `true` further down, once writing works.
  expect(await openShell('first')).toMatchObject({ status: 'running', shellIntegration: false })

  // Once the folder is writable, the running backend can save again.
  chmodSync(data, 0o777)
  // The files need their write permission back as well as the folder, and for everyone, because
  // the backend may not run as the user of this test.
  for (const name of readdirSync(data)) chmodSync(join(data, name), 0o666)
  const later = settings({ colorScheme: 'dark' })
  // A rejection becomes a string here, which doesn't equal the settings, so the poll tries again
  // instead of failing at the first refusal.
  await expect.poll(() => backend.invoke('save_settings', { settings: later }).catch(String)).toEqual(later)
  expect((await backend.invoke('get_app_state', null)).settings).toEqual(later)
  expect(await openShell('second')).toMatchObject({ status: 'running', shellIntegration: true })

  // A folder that can't even be read isn't taken for an empty one.
  await backend.end()
  chmodSync(data, 0)
  backend = new BackendClient(data, env, uid)
  await expect(backend.invoke('get_app_state', null)).rejects.toThrow('is closed to Orvo')
  // The folder must be accessible again for `afterEach`, which couldn't list and remove its
  // content otherwise.
  chmodSync(data, 0o777)
})

test('records are saved in the order of the requests, which are all answered before the backend ends', async () => {
  await backend.invoke('health_check', null)
  // The 200 requests are sent without waiting in between, with counts from 0 to 199. If a later
  // one were overtaken, the final record would show a count other than 199.
  const saves = Array.from({ length: 200 }, (_, count) =>
    backend.invoke('save_ui_state', { workspace: { count }, explorer: {} }),
  )
  // The end is requested while answers may still be outstanding. `Promise.all` fails if one of the
  // saves is rejected.
  const ended = backend.end()
  await Promise.all(saves)
  await ended
  start()
  expect((await backend.invoke('get_app_state', null)).workspace).toEqual({ count: 199 })
})

test('an unreadable record is set aside, and the others are kept', async () => {
  await backend.invoke('save_ui_state', { workspace: { tabs: [] }, explorer: { order: [1] } })
  await backend.end()
  const database = new Sqlite(join(folder, 'data', 'orvo.db'))
  // The record becomes JSON that breaks off after the colon, while the database itself stays
  // intact, so only this one row can't be read.
  database.exec("UPDATE doc SET body = '{\"tabs\":' WHERE id = 'workspace'")
  database.close()
  start()
  expect(await backend.invoke('get_app_state', null)).toMatchObject({
    workspace: {},
    explorer: { order: [1] },
  })
  const [notice] = await backend.invoke('take_storage_notices', null)
  expect(readFileSync(notice!.keptCopy!, 'utf8')).toBe('{"tabs":')
})

test('two backends with the same profile keep all changes of both', async () => {
  const other = new BackendClient(join(folder, 'data'))
  const names = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']
  for (const name of names) mkdirSync(join(folder, name))
  // Requests with an odd index go to `backend` and the others to `other`, so b, d, f and h come
  // from a different process than the one that is asked for the state afterwards.
  await Promise.all(
    names.map((name, index) =>
      (index % 2 ? backend : other).invoke('add_project', { path: join(folder, name) }),
    ),
  )
  const { data } = await other.invoke('get_app_state', null)
  // The names are sorted because the order in which two processes finish their requests isn't
  // fixed.
  expect(data.projects.map(({ name }) => name).toSorted()).toEqual(names)
  await other.end()
})

test('a changed script file is detected automatically', async () => {
  const path = join(folder, 'p')
  mkdirSync(path)
  const { projects } = await backend.invoke('add_project', { path })
  await backend.invoke('scan_project', { projectId: projects[0]!.id })
  // No scan is requested after this write. The event has to come from the backend noticing the new
  // file by itself.
  writeFileSync(join(path, 'justfile'), 'deploy:\n  x')
  const { project } = await backend.event('scan:completed')
  expect(project.scriptGroups[0]!.scripts[0]!.command).toBe('just deploy')
})
