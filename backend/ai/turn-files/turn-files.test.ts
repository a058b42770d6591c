import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { trustRepository } from '../../git/trust.ts'
import { TurnFiles } from './turn-files.ts'
import { database, files, folder, note, path, read, root, wait, write } from './fake-turn.ts'

const LINES = Array.from({ length: 40 }, (_, i) => `line ${i}`).join('\n')

test('an edit that is reported only in part is undone for the whole file', async () => {
  write('a', LINES)
  note('1', 'a', false, { oldText: 'line 7\n', newText: 'LINE 7\n' })
  write('a', LINES.replace('line 7\n', 'LINE 7\n'))
  note('1', 'a', true)
  expect(await files.summarize('turn')).toMatchObject({
    fileList: [{ additions: 1, deletions: 1, oldText: LINES }],
  })
  await files.revert('turn')
  expect(read('a')).toBe(LINES)
})

test('an undo can be reverted at any time, but not over later changes', async () => {
  write('a', LINES)
  note('1', 'a', false)
  write('a', 'by the agent')
  note('1', 'a', true, { oldText: LINES, newText: 'by the agent' })
  write('new', 'made')
  note('2', 'new', true, { oldText: null, newText: 'made' })
  await files.summarize('turn')
  // Undoing twice, as by a double click, must not undo anything else.
  await files.revert('turn')
  await files.revert('turn')
  await files.redo('turn')
  expect([read('a'), read('new')]).toEqual(['by the agent', 'made'])
  // The person puts the agent's changes away with `git stash`, and restores them later.
  write('a', LINES)
  rmSync(path('new'))
  await expect(files.revert('turn')).rejects.toThrow('nothing to undo')
  write('a', 'by the agent')
  write('new', 'made')
  await files.revert('turn')
  write('new', 'by hand')
  await expect(files.redo('turn')).rejects.toThrow('new was changed since. Take back the later changes')
  expect([read('a'), read('new')]).toEqual([LINES, 'by hand'])
  rmSync(path('new'))
  await files.begin('next')
  await files.redo('turn')
  expect([read('a'), read('new')]).toEqual(['by the agent', 'made'])
})

test('edits by two agents in the same file can be undone separately, unless they changed the same lines', async () => {
  const other = new TurnFiles(
    () => database,
    'other',
    () => root,
  )
  const edit = async (by: TurnFiles, turnId: string, oldText: string, newText: string) => {
    const step = { toolId: '1', kind: 'edit' as const, paths: [path('a')] }
    await by.begin(turnId)
    by.note({ ...step, diffs: [], ended: false })
    write('a', newText)
    by.note({ ...step, diffs: [{ path: path('a'), oldText, newText }], ended: true })
    await by.summarize(turnId)
  }
  const [old, one, two] = ['old\n', 'old\none\n', 'old\ntwo\n']
  write('a', old)
  await edit(other, 'one', old, one)
  await edit(files, 'two', one, `${one}two\n`)
  const steps = [
    [() => other.revert('one'), two],
    // Undoing twice, as by a double click, must not undo anything else.
    [() => other.revert('one'), two],
    [() => files.revert('two'), old],
    [() => expect(other.redo('one')).rejects.toThrow('Redo first what was undone after this'), old],
    [() => files.redo('two'), two],
    [() => other.redo('one'), `${one}two\n`],
  ] as const
  for (const [step, text] of steps) {
    await step()
    expect(read('a')).toBe(text)
  }

  write('a', LINES)
  await edit(other, 'one', LINES, 'first')
  await edit(files, 'two', 'first', 'second')
  await expect(other.revert('one')).rejects.toThrow('a was changed since')
  await files.revert('two')
  await other.revert('one')
  await expect(files.redo('two')).rejects.toThrow('Redo first what was undone after this')
})

test('a long change can be read whole until the file is changed again', async () => {
  write('a', LINES)
  note('1', 'a', false)
  const newText = `${LINES}\n`.repeat(100)
  write('a', newText)
  note('1', 'a', true, { oldText: LINES, newText })
  const [change] = (await files.summarize('turn'))!.fileList
  expect(change!.newText.length).toBeLessThan(newText.length)
  expect(await files.readTexts('turn', path('a'))).toEqual({ oldText: LINES, newText })
  write('a', 'by hand')
  expect(await files.readTexts('turn', path('a'))).toBeNull()
})

test('an edit that is reported after it was written is undone too', async () => {
  write('a', LINES.replace('line 7\n', 'LINE 7\n'))
  note('1', 'a', true, { oldText: 'line 7\n', newText: 'LINE 7\n' })
  write('new', 'made')
  note('2', 'new', true, { oldText: null, newText: 'made' })
  expect((await files.summarize('turn'))!.fileList.map(({ kind }) => kind)).toEqual(['modified', 'created'])
  await files.revert('turn')
  expect([read('a'), existsSync(path('new'))]).toEqual([LINES, false])
})

test('an edit is undone even if the agent names its file after the write, and sends the diff at the end', async () => {
  write('a', 'ONE\ntwo\n')
  note('1', 'a', false)
  note('1', 'a', true, { oldText: 'one', newText: 'ONE' })
  write('a', 'ONE\nTWO\n')
  note('2', 'a', false)
  note('2', 'a', true, { oldText: 'two', newText: 'TWO' })
  expect((await files.summarize('turn'))!.fileList).toMatchObject([{ oldText: 'one\ntwo\n' }])
  await files.revert('turn')
  expect(read('a')).toBe('one\ntwo\n')
})

test.each([
  ['what its end tells', { oldText: 'two', newText: 'TWO' }, 'one\ntwo\n'],
  ['nothing, where only a half was seen', undefined, 'one\nTWO\n'],
])('a file that was read while the agent wrote it is put back by %s', async (_, diff, expected) => {
  for (const half of ['', 'one\n', 'one\nTWO\n\0\0']) {
    await files.begin(`turn-${half.length}`)
    write('a', half)
    note('1', 'a', false)
    write('a', 'one\nTWO\n')
    note('1', 'a', true, diff)
    await files.summarize(`turn-${half.length}`)
    await files.revert(`turn-${half.length}`)
    expect(read('a')).toBe(expected)
  }
})

test.each(['empty', 'missing'])(
  'a file that is %s while the agent writes it gets back its old text',
  async state => {
    write('a', '')
    // Makes the file look old, because a file that was written just now counts as unclear, and the test may be slow on a busy
    // machine.
    utimesSync(path('a'), 1e9, 1e9)
    if (state === 'missing') rmSync(path('a'))
    note('1', 'a', false, { oldText: 'two', newText: 'TWO' })
    write('a', 'one\nTWO\n')
    note('1', 'a', true)
    await files.revert('turn')
    expect(read('a')).toBe('one\ntwo\n')
  },
)

test("changes by others before the end of a turn don't count as the agent's", async () => {
  write('a', 'one\ntwo\n')
  note('1', 'a', false)
  write('a', 'ONE\ntwo\n')
  note('1', 'a', true)
  write('a', 'ONE\nTWO\n')
  const counts = { additions: 1, deletions: 1, toolCallIds: ['1'] }
  const told = { path: path('a'), kind: 'modified', oldText: 'one', newText: 'ONE', ...counts } as const
  expect(await files.summarize('turn', [told])).toMatchObject({ totalAdditions: 1, totalDeletions: 1 })
})

test("a file that an agent failed to change isn't part of the undo", async () => {
  write('a', 'one')
  write('b', 'one')
  for (const name of ['a', 'b']) note(name, name, false)
  write('b', 'two')
  for (const name of ['a', 'b']) note(name, name, true)
  await files.summarize('turn')
  write('a', 'by hand')
  await files.revert('turn')
  expect([read('a'), read('b')]).toEqual(['by hand', 'one'])
})

function commit(...names: string[]): void {
  for (const name of names) write(name, 'committed')
  const author = ['-c', 'user.name=A', '-c', 'user.email=a@b.c']
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
    [...author, 'commit', '-qm', 'First'],
  ])
    execFileSync('git', args, { cwd: root })
  trustRepository(root)
}

test('a file that the agent named only after the write is compared with git, and restored unless text would be lost', async () => {
  commit('clean', 'mine', 'gone')
  write('mine', 'not committed')
  await files.begin('turn')
  for (const name of ['clean', 'mine', 'new']) write(name, 'by the agent')
  rmSync(path('gone'))
  for (const name of ['clean', 'mine', 'new', 'gone']) {
    if (name !== 'clean') note(name, name, false)
    note(name, name, true)
  }
  const { fileList } = (await files.summarize('turn'))!
  expect(fileList.map(file => [basename(file.path), file.kind, file.oldText])).toEqual([
    ['clean', 'modified', 'committed'],
    ['new', 'created', null],
    ['gone', 'deleted', 'committed'],
  ])
  // The copies of these files come from git, and the files may contain text that the person saved after the turn began. So they
  // are left alone.
  expect(await files.revert('turn')).toEqual({ restored: 1, left: ['clean', 'new'] })
  expect(['clean', 'mine', 'new', 'gone'].map(read)).toEqual([
    'by the agent',
    'by the agent',
    'by the agent',
    'committed',
  ])
})

test("an undone edit that was staged isn't committed", async () => {
  commit('staged', 'half')
  await files.begin('turn')
  for (const name of ['staged', 'half', 'new']) {
    note(name, name, false)
    write(name, 'by the agent')
    note(name, name, true)
  }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' })
  git('add', '.')
  // For this file, the person has staged a version of their own, which has to stay staged.
  const mine = execFileSync('git', ['hash-object', '-w', '--stdin'], { cwd: root, input: 'mine' })
  git('update-index', '--cacheinfo', `100644,${mine.toString().trim()},half`)
  await files.revert('turn')
  expect(git('status', '--porcelain').trim()).toBe('MM half')
  expect(git('show', ':half')).toBe('mine')
})

test("a new file that was reported after the write is removed by the undo, unless it may hold the person's text", async () => {
  commit('clean')
  write('mine', 'not committed')
  await files.begin('turn')
  for (const name of ['clean', 'mine', 'made', 'overwritten']) {
    write(name, 'by the agent')
    note(name, name, false)
    const paths = [path(name)]
    files.note({ toolId: name, kind: 'edit', paths, diffs: [], ended: true, made: name !== 'overwritten' })
  }
  await files.summarize('turn')
  write('made', 'by hand')
  await expect(files.revert('turn')).rejects.toThrow('made was changed since')
  write('made', 'by the agent')
  expect(await files.revert('turn')).toEqual({ restored: 1, left: ['clean', 'overwritten'] })
  expect(['clean', 'mine', 'made', 'overwritten'].map(name => existsSync(path(name)))).toEqual([
    true,
    true,
    false,
    true,
  ])
})

test("changes by the person while a permission was pending don't count as the agent's", async () => {
  write('a', 'one\n')
  note('1', 'a', false, { oldText: 'one\n', newText: 'two\n' })
  wait('1')
  write('a', 'one\nby hand\n')
  files.allow('1')
  write('a', 'two\nby hand\n')
  note('1', 'a', true)
  await files.revert('turn')
  expect(read('a')).toBe('one\nby hand\n')
})

test("changes by the person don't count as the agent's when they refuse, stop, or allow a second edit", async () => {
  const ask = (toolId: string, name: string, oldText: string, newText: string) => {
    note(toolId, name, false, { oldText, newText })
    wait(toolId)
  }
  for (const name of ['refused', 'stopped', 'edited']) write(name, 'one\n')
  ask('1', 'refused', 'one\n', 'two\n')
  // The agent asks for permission first and names the file only afterwards, as some agents do.
  wait('2')
  note('2', 'stopped', false, { oldText: 'one\n', newText: 'two\n' })
  write('refused', 'two\n')
  write('stopped', 'by hand\n')
  note('1', 'refused', true)
  expect(await files.summarize('turn')).toBeNull()

  ask('3', 'edited', 'one\n', 'two\n')
  files.allow('3')
  write('edited', 'two\n')
  note('3', 'edited', true)
  ask('4', 'edited', 'two\n', 'three\n')
  write('edited', 'two\nby hand\n')
  files.allow('4')
  write('edited', 'three\nby hand\n')
  note('4', 'edited', true)
  await expect(files.revert('turn')).rejects.toThrow('edited was changed since')
})

test.each([
  ['', 'one\n'],
  ['by hand\n', 'three\nby hand\n'],
])('a call that asks again after it has written is undone from its beginning', async (byHand, left) => {
  write('a', 'one\n')
  note('1', 'a', false)
  wait('1')
  files.allow('1')
  write('a', 'two\n')
  wait('1')
  write('a', `two\n${byHand}`)
  files.allow('1')
  write('a', `three\n${byHand}`)
  note('1', 'a', true)
  await files.revert('turn').catch(() => {})
  expect(read('a')).toBe(left)
})

test('changes by the person while a permission was pending are kept when the agent only names the file', async () => {
  commit('a')
  await files.begin('turn')
  note('1', 'a', false)
  wait('1')
  write('a', 'by hand')
  files.allow('1')
  write('a', 'by the agent')
  note('1', 'a', true)
  await files.summarize('turn')
  await files.revert('turn')
  expect(read('a')).toBe('by hand')
})

test('changes that the person saved right before an edit, or before one that failed, are kept', async () => {
  commit('a', 'b')
  await files.begin('turn')
  for (const name of ['a', 'b']) {
    write(name, 'by hand')
    note(name, name, false)
  }
  write('a', 'by the agent')
  note('a', 'a', true)
  files.note({ toolId: 'b', kind: 'edit', paths: [path('b')], diffs: [], ended: true, failed: true })
  expect((await files.summarize('turn'))!.fileList.map(({ oldText }) => oldText)).toEqual(['by hand'])
  await files.revert('turn')
  expect(['a', 'b'].map(read)).toEqual(['by hand', 'by hand'])
})

test('nothing is undone when a file was changed since, or by others between two edits', async () => {
  for (const name of ['a', 'b']) {
    write(name, 'old')
    note(name, name, false)
    write(name, 'new')
    note(name, name, true)
  }
  write('b', 'newer')
  await expect(files.revert('turn')).rejects.toThrow('Nothing was put back: b was changed since')
  expect(read('a')).toBe('new')

  void files.begin('second')
  note('1', 'a', false)
  write('a', 'agent')
  note('1', 'a', true)
  write('a', 'agent and person')
  note('2', 'a', false)
  write('a', 'agent and person and agent')
  note('2', 'a', true)
  await expect(files.revert('second')).rejects.toThrow('a was changed')
})

test('deleted and binary files are restored byte by byte', async () => {
  const bytes = Uint8Array.from([0, 1, 2, 255, 254])
  write('image', bytes)
  write('gone', 'text')
  note('1', 'image', false)
  note('2', 'gone', false)
  write('image', Uint8Array.from([0, 9]))
  rmSync(path('gone'))
  note('1', 'image', true)
  note('2', 'gone', true)
  expect((await files.summarize('turn'))!.fileList.map(({ kind }) => kind)).toEqual(['modified', 'deleted'])
  await files.revert('turn')
  expect([[...readFileSync(path('image'))], read('gone')]).toEqual([[...bytes], 'text'])
})

test('a symbolic link that leads out of the folder is ignored', async () => {
  writeFileSync(join(folder, 'outside'), 'old')
  symlinkSync(folder, path('link'))
  note('1', 'link/outside', false)
  writeFileSync(join(folder, 'outside'), 'new')
  note('1', 'link/outside', true)
  expect(await files.summarize('turn')).toBeNull()
})

test('lines inserted by two edits are both undone, though each edit is reported twice', async () => {
  write('a', '# Demo\n')
  const edit = (toolId: string, oldText: string, newText: string) => {
    const diff = { path: path('a'), oldText, newText }
    const news = { toolId, kind: 'edit', diffs: [diff], ended: false }
    files.note({ ...news, paths: [path('a'), path('a')] })
    write('a', newText)
    files.note({ ...news, paths: [path('a')] })
    files.note({ toolId, kind: null, paths: [], diffs: [], ended: true })
  }
  edit('1', '# Demo\n', '# Demo\nedited\n')
  edit('2', '# Demo\nedited\n', '# Demo\nedited\nfinal\n')
  expect(await files.summarize('turn')).toMatchObject({ fileList: [{ additions: 2, deletions: 0 }] })
  await files.revert('turn')
  expect(read('a')).toBe('# Demo\n')
})

test("changes by a formatter that the agent runs count as the agent's, but not those by the person", async () => {
  const run = (toolId: string, ended: boolean) =>
    files.note({ toolId, kind: 'execute', paths: [], diffs: [], ended })
  write('a', 'old')
  note('1', 'a', false)
  write('a', 'import {b, a}\nnew')
  note('1', 'a', true)
  run('2', false)
  write('a', 'import { a, b };\nnew;\n')
  run('2', true)
  await files.revert('turn')
  expect(read('a')).toBe('old')

  for (const [turn, isBefore] of [
    ['before', true],
    ['meanwhile', false],
  ] as const) {
    void files.begin(turn)
    note('1', 'a', false)
    write('a', 'new')
    note('1', 'a', true)
    if (isBefore) write('a', `by hand ${turn}`)
    run('2', false)
    if (!isBefore) write('a', `by hand ${turn}`)
    run('2', true)
    await expect(files.revert(turn)).rejects.toThrow('a was changed since')
  }
})

test('a file in another encoding keeps its bytes, and files without a copy are named', async () => {
  const latin = (text: string) => Buffer.from(text, 'latin1')
  write('a', latin('caf\u00e9\nLINE\n'))
  note('1', 'a', true, { oldText: 'line\n', newText: 'LINE\n' })
  write('b', 'formatted at once')
  note('2', 'b', true, { oldText: 'before', newText: 'after' })
  const large = Buffer.alloc(11 * 1024 * 1024, 'x')
  write('large', large)
  note('3', 'large', false)
  write('large', Buffer.concat([large, large]))
  note('3', 'large', true)
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 3 })
  expect(await files.revert('turn')).toEqual({ restored: 1, left: ['b', 'large'] })
  expect(readFileSync(path('a'))).toEqual(latin('caf\u00e9\nline\n'))
})

test("summarizing a turn with very much text doesn't block the event loop", async () => {
  for (let i = 0; i < 10; i++) {
    write(`f${i}`, 'old\n'.repeat(400_000))
    note(`${i}`, `f${i}`, false)
    write(`f${i}`, 'new\n'.repeat(400_000))
    note(`${i}`, `f${i}`, true)
  }
  let turns = 0
  const timer = setInterval(() => turns++, 0)
  const changes = await files.summarize('turn')
  clearInterval(timer)
  expect(turns).toBeGreaterThanOrEqual(9)
  expect(changes).toMatchObject({ filesChanged: 10, totalAdditions: 4_000_000 })
  expect(JSON.stringify(changes).length).toBeLessThan(2_000_000)
})
