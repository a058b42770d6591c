import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ARTIFACT_PAGE_TOOLS } from '@shared/assistant/artifact-page-tools.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { ArtifactDataOp, ArtifactDataQuery } from '@shared/library/artifact-records.ts'
import { afterEach, beforeEach, describe, expect, it, test } from 'vitest'
import type { ClientToolCalls } from '../ai/tools/client-tool-calls.ts'
import { createPageTools } from '../ai/tools/client-tools.ts'
import { openBackend, type RunningBackend } from '../service.ts'
import { createLibraryService } from './library-service.ts'

let folder: string
let backend: RunningBackend
let service: ReturnType<typeof createLibraryService>
let events: [string, unknown][]
let id: string
const user = { kind: 'user' } as const

function start(): void {
  backend = openBackend((event, payload) => void events.push([event, payload]))
  service = createLibraryService(backend)
}
function run<N extends CommandName>(name: N, payload: CommandPayload<N>): CommandResult<N> {
  return service.handlers[name]!(payload) as CommandResult<N>
}
const findTool = (name: string) =>
  service
    .createTools(
      () => ({ projectId: 'p', origin: { kind: 'manual' } }),
      createPageTools(ARTIFACT_PAGE_TOOLS, {} as ClientToolCalls),
    )
    .find(one => one.name === name)!
const tool = (name: string, args: object) =>
  findTool(name).run('thread', args as Record<string, unknown>) as Record<string, never>
const write = (...ops: ArtifactDataOp[]) => run('artifact_data_write', { id, ops, writer: user })
const put = (path: string, content: string, baseRevision?: number) =>
  run('write_library_artifact_files', {
    id,
    writes: [{ path, content, encoding: 'utf8' }],
    baseRevision,
    writer: { kind: 'page' },
  })
const read = (path: string) =>
  readFileSync(run('resolve_library_artifact_file', { id, path }) as string, 'utf8')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-library-'))
  process.env.ORVO_DATA = folder
  events = []
  start()
  const files = [{ path: 'index.html', content: '<h1>List</h1>' }]
  id = (tool('artifact_create', { title: 'List', files }).artifact as { id: string }).id
})
afterEach(() => {
  backend.close()
  delete process.env.ORVO_DATA
  rmSync(folder, { recursive: true })
})

describe('files', () => {
  it('updates files and keeps the data', () => {
    write({ op: 'set', collection: 'todos', id: 'a', data: { text: 'Milk' } })
    tool('artifact_update', {
      id,
      title: 'Shopping',
      edits: [{ path: 'index.html', oldText: 'List', newText: 'Shopping' }],
      files: [{ path: 'src/app.js', content: '1' }],
    })
    expect([read('index.html'), read('src/app.js')]).toEqual(['<h1>Shopping</h1>', '1'])
    expect(run('get_library_artifact', { id })).toMatchObject({
      title: 'Shopping',
      revision: 2,
      fileCount: 2,
    })
    expect(run('artifact_data_get', { id, collection: 'todos', docId: 'a' })).toMatchObject({
      data: { text: 'Milk' },
    })
  })

  it('refuses to write over a newer revision', () => {
    put('data.json', '1', 1)
    expect(() => put('data.json', '2', 1)).toThrow(/^Revision conflict/)
    expect(read('data.json')).toBe('1')
  })

  it('completes a write that a crash interrupted', () => {
    const stage = join(folder, 'library', 'artifacts', `.staged-${id}`)
    mkdirSync(stage)
    writeFileSync(join(stage, '0'), 'new')
    const pending = JSON.stringify([
      { path: 'index.html', staged: 0 },
      { path: 'gone.txt', staged: null },
    ])
    backend.database.sql.prepare('UPDATE artifact SET pending = ? WHERE id = ?').run(pending, id)
    backend.close()
    start()
    expect(read('index.html')).toBe('new')
    expect(existsSync(stage)).toBe(false)
    expect(run('get_library_artifact', { id })).toMatchObject({ totalBytes: 3 })
  })

  it('keeps what is written under a name that only changes its case, also where disks ignore that', () => {
    put('App.js', 'old')
    tool('artifact_update', { id, files: [{ path: 'app.js', content: 'new' }], remove: ['App.js'] })
    const paths = run('list_library_artifact_files', { id }).map(({ path }) => path)
    expect([paths, read('app.js')]).toEqual([['app.js', 'index.html'], 'new'])
  })

  it("doesn't replace a folder by a file", () => {
    put('notes/monday.md', 'Bread')
    expect(() => put('notes', 'all')).toThrow(/"notes\/monday.md" is in its way/)
    expect(read('notes/monday.md')).toBe('Bread')
  })

  test.each([
    ['../outside', /can't be the path/],
    ['a/../../outside', /can't be the path/],
    ['/etc/passwd', /can't be the path/],
    ['a\\b', /can't be the path/],
    ['a//b', /can't be the path/],
    ['_ORVO/data.js', /can't be the path/],
    ['', /can't be the path/],
    ['aux.txt', /every system/],
    ['index.html/x', /in its way/],
  ])('refuses to write "%s"', (path, message) => {
    expect(() => put(path, 'x')).toThrow(message)
    expect(run('get_library_artifact', { id })).toMatchObject({ revision: 1 })
  })

  it.skipIf(process.platform === 'win32')('follows no links', () => {
    const own = join(folder, 'library', 'artifacts', id)
    const outside = join(folder, 'outside')
    mkdirSync(outside)
    writeFileSync(join(outside, 'secret'), 'secret')
    symlinkSync(outside, join(own, 'linked'))
    symlinkSync(join(outside, 'secret'), join(own, 'secret'))
    for (const path of ['linked/secret', 'secret']) expect(() => read(path)).toThrow(/^Not found/)
    put('linked/secret', 'mine')
    expect(readFileSync(join(outside, 'secret'), 'utf8')).toBe('secret')
    expect(read('linked/secret')).toBe('mine')
  })

  it.each([
    'artifact_read',
    'artifact_update',
    'artifact_data',
    'artifact_delete',
    'artifact_open',
    'artifact_screenshot',
  ])("%s doesn't reach another project", name => {
    run('move_library_artifact', { id, projectId: 'other' })
    expect(() => tool(name, { id, action: 'collections' })).toThrow('no artifact of that id')
  })

  it('deletes files and data together', () => {
    write({ op: 'set', collection: 'todos', data: {} })
    run('delete_library_artifact', { id })
    expect(() => read('index.html')).toThrow(/^Not found/)
    expect(existsSync(join(folder, 'library', 'artifacts', id))).toBe(false)
    expect(backend.database.sql.prepare('SELECT count(*) FROM artifact_doc').pluck().get()).toBe(0)
    expect(events.at(-1)).toMatchObject(['library:artifacts-changed', { id, kind: 'deleted' }])
  })
})

it('an agent asks before it deletes what others have written, also one by one', () => {
  for (const docId of ['a', 'b']) write({ op: 'set', collection: 'todos', id: docId, data: {} })
  tool('artifact_data', { id, action: 'set', collection: 'todos', docId: 'own', data: {} })
  const question = (args: object) =>
    findTool('artifact_data').questionFor!('thread', { id, collection: 'todos', ...args })
  expect(question({ action: 'delete', docId: 'own' })).toBeUndefined()
  expect(question({ action: 'delete', docId: 'a' })).toBe('Delete 1 entry of the artifact "List"')
  const ops = ['a', 'b', 'own'].map(docId => ({ op: 'delete', collection: 'todos', id: docId }))
  expect(question({ action: 'batch', ops })).toBe('Delete 2 entries of the artifact "List"')
  expect(question({ action: 'clear' })).toBe('Delete all data in "todos" of the artifact "List"')
})

describe('data', () => {
  const people = [
    { id: 'ann', data: { age: 31, city: { name: 'Graz' }, active: true } },
    { id: 'bob', data: { age: 9, active: false } },
    { id: 'cy', data: { age: '9', active: null } },
    { id: 'dee', data: {} },
  ]
  const find = (query: ArtifactDataQuery) =>
    run('artifact_data_query', { id, collection: 'people', query }) as Exclude<
      CommandResult<'artifact_data_query'>,
      Promise<unknown>
    >
  const idsOf = (query: ArtifactDataQuery) => find(query).docs.map(doc => doc.id)
  beforeEach(() => void write(...people.map(one => ({ op: 'set', collection: 'people', ...one }) as const)))

  const where = (field: string, op: string, value: unknown) => ({ where: [{ field, op, value }] })
  test.each([
    ['as they came', {}, ['ann', 'bob', 'cy', 'dee']],
    ['numbers apart from texts', where('age', '>=', 9), ['ann', 'bob']],
    ['a text', where('age', '==', '9'), ['cy']],
    ['all but one', where('age', '!=', 9), ['ann', 'cy', 'dee']],
    ['true', where('active', '==', true), ['ann']],
    ['nothing', where('active', '==', null), ['cy', 'dee']],
    ['an inner field', where('city.name', '==', 'Graz'), ['ann']],
    ['one of several', where('age', 'in', [9, '9']), ['bob', 'cy']],
    [
      'ids that begin so',
      { where: [where('id', '>=', 'b').where[0]!, where('id', '<', 'b~').where[0]!] },
      ['bob'],
    ],
    ['in order', { orderBy: { field: 'age' } }, ['dee', 'bob', 'ann', 'cy']],
    ['in the other order', { orderBy: { field: 'age', direction: 'desc' } }, ['cy', 'ann', 'bob', 'dee']],
  ])('finds %s', (_, query, ids) => {
    expect(idsOf(query)).toEqual(ids)
    const paged: string[] = []
    let after: string | undefined
    do {
      const page = find({ ...query, limit: 1, after })
      paged.push(...page.docs.map(doc => doc.id))
      after = page.next ?? undefined
    } while (after)
    expect(paged).toEqual(ids)
  })

  test.each([
    [where('x")) OR 1=1 --', '==', 1), /named by its key/],
    [where("x') OR 1 OR ('a", '==', 1), /^none$/],
    [where('age', '= 1 OR 1', 1), /no operator/],
    [where('age', 'constructor', 1), /no operator/],
    [{ orderBy: { field: 'age', direction: 'asc; DROP TABLE artifact' } }, /direction/],
    [{ after: 'bm9uc2Vuc2U' }, /no cursor/],
  ] as [ArtifactDataQuery, RegExp][])('takes %j for what it says, not for a command', (query, message) => {
    const answer = () => find(query).docs
    expect(() => {
      if (answer().length === 0) throw new Error('none')
    }).toThrow(message)
  })

  it('applies a batch completely or not at all, with one event for each collection', () => {
    const bad = { op: 'update', collection: 'people', id: 'nobody', patch: {} } as const
    expect(() => write({ op: 'clear', collection: 'people' }, bad)).toThrow(/^Not found/)
    expect(idsOf({})).toHaveLength(4)
    events = []
    write(
      { op: 'delete', collection: 'people', id: 'ann' },
      { op: 'clear', collection: 'people' },
      { op: 'set', collection: 'people', id: 'eve', data: { age: 5 } },
      { op: 'update', collection: 'people', id: 'eve', patch: { city: 'Linz' } },
    )
    expect(events).toMatchObject([
      [
        'library:artifact-data-changed',
        {
          cleared: true,
          changes: [{ docId: 'eve' }, { doc: { data: { age: 5, city: 'Linz' } } }],
          writer: user,
        },
      ],
    ])
  })

  it('lists a dropped collection again only when an artifact uses it', () => {
    const names = () =>
      (run('artifact_data_collections', { id }) as { name: string; count: number }[]).map(({ name }) => name)
    write({ op: 'drop', collection: 'people' })
    find({})
    expect(names()).toEqual([])
    run('artifact_data_query', { id, collection: 'people', register: true })
    expect(names()).toEqual(['people'])
  })

  it('can be exported to a file', async () => {
    const path = join(folder, 'data.json')
    await Promise.resolve(run('export_library_artifact_data', { id, path }))
    const { collections } = JSON.parse(readFileSync(path, 'utf8')) as { collections: { people: unknown[] } }
    expect(collections.people).toMatchObject(people)
  })
})
