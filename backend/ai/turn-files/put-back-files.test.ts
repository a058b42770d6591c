import {
  chmodSync,
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AiTurn } from '@shared/ai/session-records.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { readFileState } from './file-state.ts'
import { putBackFiles } from './put-back-files.ts'
import { ThreadFiles } from './thread-files.ts'
import { settleUndos } from './turn-files.ts'
import { commit, database, edit, files, folder, git, note, path, read, root, write } from './fake-turn.ts'

test('a thread lists the files that an undo has left unchanged, and can redo the others', async () => {
  const view = { threadId: 'thread', cwd: root, turns: [{ id: 'turn' } as AiTurn] }
  const record = { view, change: (work: (of: typeof view) => void) => work(view), answer() {} }
  const thread = new ThreadFiles(record as unknown as ThreadRecord, () => database)
  thread.begin('turn')
  const report = (name: string, ended: boolean) =>
    thread.note({
      toolId: name,
      kind: 'edit',
      paths: [path(name)],
      diffs: [{ path: path(name), oldText: 'line', newText: 'LINE' }],
      ended,
    })
  for (const name of ['a', 'b']) write(name, 'line')
  await thread.keepUncommitted()
  for (const name of ['a', 'b']) {
    report(name, false)
    write(name, name === 'a' ? 'LINE' : 'formatted at once')
    report(name, true)
  }
  const { changes, late } = await thread.summarize('turn')
  view.turns = [{ ...view.turns[0]!, fileChanges: changes! }]
  await late?.()
  const [shown, ...others] = (await thread.revert('turn')).unclear
  expect([shown!.path, others, read('a')]).toEqual([path('b'), [], 'LINE'])
  await thread.revert('turn', [{ path: path('b'), seen: shown!.seen, putsBack: false }])
  expect([read('a'), read('b')]).toEqual(['line', 'formatted at once'])
  expect(view.turns[0]!.fileChanges).toMatchObject({
    reverted: true,
    fileList: [{ isLeft: false }, { isLeft: true }],
  })
  await thread.redo('turn')
  expect([read('a'), read('b')]).toEqual(['LINE', 'formatted at once'])
})

test('a question about an undo names the branch of the turn if another one is checked out', async () => {
  write('a', 'one')
  commit()
  const view = { threadId: 'thread', cwd: root, turns: [{ id: 'turn' } as AiTurn] }
  const record = { view, change: (work: (of: typeof view) => void) => work(view), answer() {} }
  const thread = new ThreadFiles(record as unknown as ThreadRecord, () => database)
  git('switch', '-qc', 'feature')
  thread.begin('turn')
  await thread.keepUncommitted()
  for (const ended of [false, true]) {
    const diffs = [{ path: path('a'), oldText: 'one', newText: 'two' }]
    thread.note({ toolId: '1', kind: 'edit', paths: [path('a')], diffs, ended })
    write('a', 'two')
  }
  const { changes, late } = await thread.summarize('turn')
  view.turns = [{ ...view.turns[0]!, fileChanges: changes! }]
  await late?.()
  git('commit', '-qam', 'Second')
  git('switch', '-q', '-')
  write('a', 'on another branch')
  expect(await thread.revert('turn')).toMatchObject({
    otherBranch: 'feature',
    unclear: [{ isChangedSince: true }],
  })
})

test('a double click on "Undo" undoes once, and that can be redone', async () => {
  const view = { threadId: 'thread', cwd: root, turns: [{ id: 'turn' } as AiTurn] }
  const record = { view, change: (work: (of: typeof view) => void) => work(view), answer() {} }
  const thread = new ThreadFiles(record as unknown as ThreadRecord, () => database)
  write('a', 'old')
  edit('1', 'a', 'new')
  view.turns = [{ ...view.turns[0]!, fileChanges: (await files.summarize('turn'))! }]
  await Promise.all([thread.revert('turn'), thread.revert('turn')])
  expect(read('a')).toBe('old')
  await thread.redo('turn')
  expect(read('a')).toBe('new')
})

test('an undo restores access rights and removes created folders', async () => {
  write('script', 'old')
  chmodSync(path('script'), 0o750)
  edit('1', 'script', null)
  note('2', 'made/for/it', false, { oldText: null, newText: 'x' })
  mkdirSync(path('made/for'), { recursive: true })
  write('made/for/it', 'x')
  note('2', 'made/for/it', true)
  await files.summarize('turn')
  await files.revert('turn')
  expect(statSync(path('script')).mode & 0o777).toBe(0o750)
  expect(readdirSync(root)).toEqual(['script'])
})

test('when one file can not be written, none is touched', async () => {
  for (const name of ['a', 'b', 'c']) {
    write(name, `old ${name}`)
    edit(name, name, `new ${name}`)
  }
  await files.summarize('turn')
  // Damaged data, to fail halfway as on a full disk.
  database.sql.prepare(`UPDATE ai_file SET before = x'00' WHERE path = ?`).run(path('c'))
  await expect(files.revert('turn')).rejects.toThrow('unexpected end of file')
  expect(['a', 'b', 'c'].map(read)).toEqual(['new a', 'new b', 'new c'])
  expect(readdirSync(root)).toHaveLength(3)
})

test('a file that is saved during an undo keeps that content', async () => {
  write('a', 'by the agent')
  const file = { path: path('a'), name: 'a', now: readFileState(path('a'))!.digest }
  const read = async () => {
    write('a', 'saved just now')
    return Buffer.from('before')
  }
  await expect(putBackFiles([{ ...file, read }])).rejects.toThrow('a was changed since')
  expect([readdirSync(root), readFileSync(path('a'), 'utf8')]).toEqual([['a'], 'saved just now'])
})

test.each([
  ['linux', /may not change the folder/],
  ['win32', /a is open in another program/],
])('on %s, a refused undo tells the most likely reason', async (name, reason) => {
  write('a', 'by the agent')
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: name })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  const read = () => Promise.reject(Object.assign(new Error('refused'), { code: 'EPERM', path: path('a') }))
  const file = { path: path('a'), name: 'a', now: readFileState(path('a'))!.digest, read }
  await expect(putBackFiles([file])).rejects.toThrow(reason)
})

// Windows lets nothing replace a file that is open.
test.skipIf(process.platform === 'win32')(
  'a write by a program that had the file open before the undo is kept',
  async () => {
    write('a', 'by the agent')
    const open = openSync(path('a'), 'r+')
    const file = { path: path('a'), name: 'a', now: readFileState(path('a'))!.digest }
    const undone = putBackFiles([{ ...file, read: () => Promise.resolve(Buffer.from('before')) }])
    while (readFileSync(path('a'), 'utf8') !== 'before') await new Promise(setImmediate)
    writeSync(open, 'saved late..')
    closeSync(open)
    await expect(undone).rejects.toThrow('a was changed since')
    expect([readdirSync(root), read('a')]).toEqual([['a'], 'saved late..'])
  },
)

test('an undo that is killed leaves whole files and no copies, and can be repeated', async () => {
  const names = Array.from({ length: 60 }, (_, at) => `f${at}`)
  for (const name of names) {
    write(name, 'old')
    edit(name, name, name === 'f1' ? null : 'new')
  }
  await files.summarize('turn')
  // Copy the folder and its stored steps in the middle of the undo, which is the state that a crash would leave.
  const undone = files.revert('turn')
  while (!names.some(name => existsSync(path(name)) && read(name) === 'old')) await new Promise(setImmediate)
  // Pending disk operations finish during this wait. No new ones begin, because it blocks the event loop.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200)
  const notes = database.sql.prepare("SELECT * FROM doc WHERE kind = 'undo'").all() as {
    id: string
    body: string
  }[]
  cpSync(root, join(folder, 'cut'), { recursive: true })
  await undone
  rmSync(root, { recursive: true })
  renameSync(join(folder, 'cut'), root)
  expect(readdirSync(root).length).toBeGreaterThan(names.length)
  for (const { id, body } of notes) database.documents.put('undo', id, JSON.parse(body))

  await settleUndos(database)
  expect(readdirSync(root).filter(name => !names.includes(name))).toEqual([])
  await files.revert('turn')
  expect(names.map(read)).toEqual(names.map(() => 'old'))
})
