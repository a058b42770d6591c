/*
 * Tests how the app's data is stored and read, each time with a real database in a temporary
 * folder. Changes go through `putPart`, `putProject` or `changeAppData`, and the tests then look
 * at the rows written, the change returned or the lists read back. Two databases opened on the
 * same folder stand for two backends. All are closed after a test, before their folder is removed.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Project, SavedDashboard } from '@shared/contract/workspace.ts'
import { type Database, openDatabase } from '../storage/database.ts'
import { migrations } from '../migrations.ts'
import { changeAppData, findProject, listProjects, putPart, putProject, readPart } from './app-data.ts'

let folder: string
let opened: Database[]
/**
 * `known` lets a test open the same folder with fewer migrations, as another version of the app
 * would.
 */
function open(known = migrations): Database {
  const database = openDatabase(folder, known, () => {})
  opened.push(database)
  return database
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-app-data-'))
  opened = []
})
afterEach(() => {
  for (const database of opened) database.close()
  rmSync(folder, { recursive: true, force: true })
})

const project = (id: string): Project => ({ id, name: id, path: `/${id}`, scriptGroups: [] })
const dashboard = (id: string, attachedProjectId: string | null = null): SavedDashboard => ({
  id,
  name: id,
  icon: 'sun',
  attachedProjectId,
  root: null,
})

test('a change writes and sends only the changed record, and those that depend on it', () => {
  const database = open()
  const { documents } = database
  for (const id of ['shop', 'blog']) putProject(documents, project(id))
  putPart(documents, 'dashboards', [dashboard('day', 'shop'), dashboard('night')])
  // SQLite counts the rows that this connection has inserted, updated or deleted, so the
  // difference between two readings is the number of records written.
  const written = () => database.sql.prepare('SELECT total_changes()').pluck().get() as number
  const before = written()
  const renamed = changeAppData(database, () =>
    putPart(documents, 'dashboards', [dashboard('day', 'shop'), { ...dashboard('night'), name: 'Late' }]),
  )
  // "day" keeps its content and its order 1, so only "night" is written.
  expect(written() - before).toBe(1)
  expect(renamed).toMatchObject({ projects: [], dashboards: [{ id: 'night', name: 'Late' }] })
  expect(renamed.order).toBeUndefined()

  // Only the project's record is deleted. "day" is sent as well because its form for pages now has
  // null as its project, while "blog" is unchanged and appears only in the order.
  const removed = changeAppData(database, () => documents.delete('project', 'shop'))
  expect(removed).toMatchObject({
    projects: [],
    dashboards: [{ id: 'day', attachedProjectId: null }],
    order: { projects: ['blog'] },
  })
})

test('the cache follows failed transactions and writes by another backend', () => {
  const [one, other] = [open(), open()]
  putProject(one.documents, project('shop'))
  expect(listProjects(other.documents)).toHaveLength(1)
  const fail = () =>
    one.transaction(() => {
      putProject(one.documents, project('blog'))
      // Inside the transaction the new project can already be read. After the rollback it must be
      // gone from the cache, too.
      expect(findProject(one.documents, 'blog').name).toBe('blog')
      throw new Error('no')
    })
  expect(fail).toThrow('no')
  expect(listProjects(one.documents)).toHaveLength(1)
  putProject(other.documents, project('blog'))
  expect(listProjects(one.documents).map(({ id }) => id)).toEqual(['shop', 'blog'])
})

test('records that were stored as one list keep their order and content', () => {
  // Without this migration the database still has the layout with one document for each list. The
  // `open()` further down then runs it on that data.
  const before = open(migrations.filter(({ name }) => name !== 'app-data-records'))
  // The ids aren't sorted, so the order can only come from the positions in the list: "c" gets 1,
  // "a" 2 and "b" 3. The names hold characters that JSON has to escape or could garble.
  const dashboards = ['c', 'a', 'b'].map(id => ({ ...dashboard(id), name: `${id} \u{1F600} \\u0000 "` }))
  before.documents.put('app-data', 'dashboards', dashboards)
  before.documents.put('app-data', 'templates', [])
  // This isn't valid JSON. The migration must treat it as an empty list and not fail, or the
  // database couldn't be opened.
  before.sql.prepare("INSERT INTO doc VALUES ('app-data', 'automations', '[{oops')").run()
  const { documents } = open()
  expect(readPart(documents, 'dashboards')).toEqual(dashboards)
  expect(readPart(documents, 'automations')).toEqual([])
})

test("a database of a newer version isn't opened", () => {
  open()
  // The database has already run the last migration, which this shorter list doesn't contain.
  expect(() => open(migrations.slice(0, -1))).toThrow('newer version of Orvo')
})

test('projects with the same folder name are shown with their parent folders, until only one of them is left', () => {
  const database = open()
  const { documents } = database
  const add = (path: string) =>
    changeAppData(database, () => putProject(documents, { ...project(path), name: 'web', path }))
  const names = () => listProjects(documents).map(({ name }) => name)
  for (const path of ['/home/kim/acme/web', '/home/kim/shop']) add(path)
  expect(names()).toEqual(['web', 'shop'])
  // The page also needs the new name of the project that was added before.
  expect(add('/home/kim/zoo/web').projects.map(({ name }) => name)).toEqual(['acme/web', 'zoo/web'])
  add('/home/kim/old/zoo/web')
  add('/web')
  // Each name gets as many parent folders as it needs to be unique: "zoo/web" would fit two
  // projects, so both get one more. "/web" has no parent and is shown with its slash.
  expect(names()).toEqual(['acme/web', 'shop', 'kim/zoo/web', 'old/zoo/web', '/web'])
  expect(findProject(documents, '/web').name).toBe('/web')
  // The list is read once before the loop, so these names stay as they were, although each
  // deletion can shorten the names of the others.
  for (const { id, name } of listProjects(documents)) if (name !== 'acme/web') documents.delete('project', id)
  expect(names()).toEqual(['web'])
})
