import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import type { ChangedFile, FileDiff } from '@shared/ai/session-records.ts'
import { expect, test, vi } from 'vitest'
import { trustRepository } from '../../git/trust.ts'
import { digestOf } from './file-state.ts'
import { TurnFiles } from './turn-files.ts'
import { database, edit, files, folder, note, path, read, root, wait, write } from './fake-turn.ts'

const OLD = 'one\ntwo\nthree\n'
const NEW = OLD.replace('two', 'TWO')
const REPORTS = {
  'only the changed part': { oldText: 'two', newText: 'TWO' },
  'some lines, without the last line feed': { oldText: 'one\ntwo\nthree', newText: 'one\nTWO\nthree' },
  'the whole text': { oldText: OLD, newText: NEW },
}
/** What can happen to a file while an agent edits it. Words that aren't listed are written by the person, at its end. */
const steps: Record<string, (report?: Omit<FileDiff, 'path'>) => void> = {
  named: report => note('1', 'a', false, report),
  written: () => write('a', read('a').replace('two', 'TWO')),
  ended: report => note('1', 'a', true, report),
  failed: () => files.note({ toolId: '1', kind: null, paths: [], diffs: [], ended: true, failed: true }),
}
const WRITERS = [
  ['nobody else writes', 'named written ended'],
  ['the person saves before the agent names the file', 'mine named written ended'],
  ['the person saves before the agent writes', 'named mine written ended'],
  ['the person saves before the agent reports the end', 'named written mine ended'],
  ['the person saves after the edit', 'named written ended mine'],
  ['the agent names the file only after it has written', 'written named ended'],
  ['the person saves, too, and the agent names the file late', 'written mine named mine ended mine'],
  ['the edit fails after it was written', 'named written failed'],
  ['the edit fails after it was written, and the person saves', 'named written mine failed'],
  ['the agent is stopped after it has written', 'named written'],
  ['the agent is stopped after it has written, and the person saves', 'mine named written mine'],
  ['the edit fails before it was written', 'named failed'],
  ['the edit fails before it was written, and the person saves', 'named mine failed'],
  ['the agent is stopped before it has written, and the person saves', 'named mine'],
] as const

test.each(WRITERS)("only the agent's lines are counted and undone: %s", async (_, happens) => {
  for (const report of Object.values(REPORTS)) {
    files.begin('turn')
    write('a', OLD)
    utimesSync(path('a'), 1e9, 1e9)
    for (const step of happens.split(' '))
      if (steps[step]) steps[step](report)
      else write('a', `${read('a')}${step}\n`)
    const mine = 'mine\n'.repeat(happens.split('mine').length - 1)
    const isWritten = happens.includes('written')
    const changes = await files.summarize('turn')
    expect([changes?.totalAdditions, changes?.totalDeletions]).toEqual(
      isWritten ? [1, 1] : [undefined, undefined],
    )
    expect(read('a')).toBe((isWritten ? NEW : OLD) + mine)
    if (isWritten) await files.revert('turn')
    expect(read('a')).toBe(OLD + mine)
  }
})

test.each([
  ['the agent reports only the name of the file', 'a', undefined, NEW],
  ['the person changes the same line', 'a', REPORTS['the whole text'], 'one\nTWO!\nthree\n'],
  ['the text is formatted at once', 'a', REPORTS['the whole text'], '- one\n- TWO\n- three\n'],
  ['the person writes the announced file', 'new', { oldText: null, newText: 'x' }, 'mine'],
])(
  "an edit that can't be told from other changes is left, and others are undone: %s",
  async (_, name, report, text) => {
    write('a', OLD)
    write('b', OLD)
    edit('1', 'b', NEW)
    note('2', name, false, report)
    write(name, text)
    note('2', name, true, report)
    const told = { kind: 'modified', additions: 1, deletions: 1, toolCallIds: ['2'] } as ChangedFile
    const changes = await files.summarize('turn', [{ ...told, path: path(name) }])
    expect(changes).toMatchObject({ filesChanged: 2, totalAdditions: 2, totalDeletions: 2 })
    expect(await files.revert('turn')).toEqual({ restored: 1, left: [name] })
    expect([read(name), read('b')]).toEqual([text, OLD])
  },
)

test('a file that was only announced belongs to the person who writes it', async () => {
  for (const failed of [true, undefined]) {
    files.begin('turn')
    note('1', 'new', false, { oldText: null, newText: 'by the agent' })
    write('new', 'by hand')
    if (failed) files.note({ toolId: '1', kind: null, paths: [], diffs: [], ended: true, failed })
    expect(await files.summarize('turn')).toBeNull()
    rmSync(path('new'))
  }
})

test.each([
  ['other lines', OLD, () => write('a', NEW.replace('three', 'THREE')), [], 'one\ntwo\nTHREE\n'],
  ['the same line', OLD, () => write('a', NEW.replace('TWO', 'TWO;')), ['a'], 'one\nTWO;\nthree\n'],
  ['the place of the file', OLD, () => renameSync(path('a'), path('c')), ['a'], null],
  ['nothing, but deletes the new file', null, () => rmSync(path('a')), [], null],
])(
  "a change by a command isn't taken for the agent's edit, and doesn't block the undo: it changes %s",
  async (_, old, run, left, expected) => {
    if (old) write('a', old)
    write('b', OLD)
    edit('1', 'a', NEW)
    edit('2', 'b', NEW)
    run()
    await files.summarize('turn')
    expect((await files.revert('turn')).left).toEqual(left)
    expect([existsSync(path('a')) ? read('a') : null, read('b')]).toEqual([expected, OLD])
  },
)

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
  files.begin('next')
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
    by.begin(turnId)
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

test.each(['first', 'second'])(
  'of two agents that edit a file at once, the %s is undone alone',
  async undone => {
    const agents = {
      first: files,
      second: new TurnFiles(
        () => database,
        'other',
        () => root,
      ),
    }
    const reports = {
      first: { oldText: 'one', newText: 'ONE' },
      second: { oldText: OLD, newText: OLD.replace('three', 'THREE') },
    }
    write('a', OLD)
    const note = (who: 'first' | 'second', ended: boolean) => {
      const diffs = [{ path: path('a'), ...reports[who] }]
      agents[who].note({ toolId: who, kind: 'edit', paths: [path('a')], diffs, ended })
    }
    agents.second.begin('turn')
    note('first', false)
    note('second', false)
    write('a', 'ONE\ntwo\nthree\n')
    write('a', 'ONE\ntwo\nTHREE\n')
    note('second', true)
    note('first', true)
    for (const agent of Object.values(agents))
      expect(await agent.summarize('turn')).toMatchObject({ totalAdditions: 1, totalDeletions: 1 })
    await agents[undone as 'first' | 'second'].revert('turn')
    expect(read('a')).toBe(undone === 'first' ? 'one\ntwo\nTHREE\n' : 'ONE\ntwo\nthree\n')
  },
)

test('a turn that begins while the files of the one before are still listed can be undone whole', async () => {
  write('a', 'one\n')
  edit('1', 'a', 'one\ntwo\n')
  const listing = files.summarize('turn')
  files.begin('next')
  edit('2', 'a', 'one\ntwo\nthree\n')
  await listing
  edit('3', 'a', 'one\ntwo\nthree\nfour\n')
  await files.summarize('next')
  await files.revert('next')
  expect(read('a')).toBe('one\ntwo\n')
  await files.revert('turn')
  expect(read('a')).toBe('one\n')
})

test.each([
  ['some lines', { oldText: 'two\n', newText: '' }],
  ['the whole file', { oldText: OLD, newText: '' }],
])(
  'lines that the person writes while an agent fails to remove %s are not doubled by undo',
  async (_, report) => {
    write('a', OLD)
    note('1', 'a', false, report)
    write('a', 'one\ntwo\nmine\nthree\n')
    files.note({ toolId: '1', kind: null, paths: [], diffs: [], ended: true, failed: true })
    const edited = 'one\ntwo\nmine\nTHREE\n'
    edit('2', 'a', edited)
    await files.summarize('turn')
    await files.revert('turn')
    expect(read('a')).toBe('one\ntwo\nmine\nthree\n')
  },
)

test('removed lines that are back already are not doubled by undo', async () => {
  write('a', OLD)
  edit('1', 'a', 'one\nthree\n')
  await files.summarize('turn')
  files.begin('next')
  const back = 'one\ntwo\nmore\nthree\n'
  edit('2', 'a', back)
  await files.summarize('next')
  await expect(files.revert('turn')).rejects.toThrow('a was changed since')
  expect(read('a')).toBe(back)
})

test('a large file that an agent has failed to edit is no change, and stays when the turn is undone', async () => {
  write('a', OLD)
  edit('1', 'a', NEW)
  write('large', Buffer.alloc(11 * 1024 * 1024, 'x'))
  note('2', 'large', false, REPORTS['only the changed part'])
  files.note({ toolId: '2', kind: null, paths: [], diffs: [], ended: true, failed: true })
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 1 })
  await files.revert('turn')
  expect([read('a'), existsSync(path('large'))]).toEqual([OLD, true])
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

test('a file that was read while the agent wrote it gets back its old text', async () => {
  for (const half of ['', 'one\n', 'one\nTWO\n\0\0']) {
    files.begin(`turn-${half.length}`)
    write('a', half)
    note('1', 'a', false)
    write('a', 'one\nTWO\n')
    note('1', 'a', true, { oldText: 'two', newText: 'TWO' })
    await files.summarize(`turn-${half.length}`)
    await files.revert(`turn-${half.length}`)
    expect(read('a')).toBe('one\ntwo\n')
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

test("an undone edit that was staged isn't committed", async () => {
  commit('staged', 'half')
  files.begin('turn')
  for (const name of ['staged', 'half', 'new']) edit(name, name, 'by the agent')
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' })
  git('add', '.')
  // For this file, the person has staged a version of their own, which has to stay staged.
  const mine = execFileSync('git', ['hash-object', '-w', '--stdin'], { cwd: root, input: 'mine' })
  git('update-index', '--cacheinfo', `100644,${mine.toString().trim()},half`)
  await files.revert('turn')
  expect(git('status', '--porcelain').trim()).toBe('MM half')
  expect(git('show', ':half')).toBe('mine')
})

test('a file that is reported as new only after the write is deleted, but not one that existed before', async () => {
  for (const name of ['new', 'old']) {
    write(name, 'by the agent')
    // The old file was created long before the turn.
    if (name === 'old') vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() + 60_000)
    files.begin(name)
    utimesSync(path(name), new Date(), Date.now() / 1000 + 90)
    note('1', name, true, { oldText: null, newText: 'by the agent' })
    await files.summarize(name)
  }
  expect(await files.revert('new')).toEqual({ restored: 1, left: [] })
  expect(await files.revert('old')).toEqual({ restored: 0, left: ['old'] })
  expect([existsSync(path('new')), read('old')]).toEqual([false, 'by the agent'])
})

test('a committed file that an agent has replaced by a new one, and reports as new, is not deleted', async () => {
  commit('a')
  files.begin('turn')
  write('a.new', 'by the agent')
  renameSync(path('a.new'), path('a'))
  note('1', 'a', true, { oldText: null, newText: 'by the agent' })
  await files.summarize('turn')
  expect(await files.revert('turn')).toEqual({ restored: 0, left: ['a'] })
  expect(read('a')).toBe('by the agent')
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
  await files.revert('turn')
  expect(read('edited')).toBe('one\nby hand\n')
})

test.each([
  ['', 'one\n'],
  ['by hand\n', 'one\nby hand\n'],
])('a call that asks again after it has written is undone from its beginning', async (byHand, left) => {
  write('a', 'one\n')
  note('1', 'a', false, { oldText: 'one', newText: 'two' })
  wait('1')
  files.allow('1')
  write('a', 'two\n')
  wait('1')
  write('a', `two\n${byHand}`)
  files.allow('1')
  write('a', `three\n${byHand}`)
  note('1', 'a', true, { oldText: 'two', newText: 'three' })
  await files.revert('turn')
  expect(read('a')).toBe(left)
})

test('what the person saved while a permission was pending comes back after the agent has overwritten it', async () => {
  write('a', 'old')
  note('1', 'a', false, { oldText: 'old', newText: 'by the agent' })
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
  for (const name of ['a', 'b']) {
    write(name, 'by hand')
    note(name, name, false, { oldText: 'old', newText: 'by the agent' })
  }
  write('a', 'by the agent')
  note('a', 'a', true)
  files.note({ toolId: 'b', kind: 'edit', paths: [path('b')], diffs: [], ended: true, failed: true })
  expect((await files.summarize('turn'))!.fileList.map(({ oldText }) => oldText)).toEqual(['by hand'])
  await files.revert('turn')
  expect(['a', 'b'].map(read)).toEqual(['by hand', 'by hand'])
})

test('nothing is undone when the same line was changed since, or by others between two edits', async () => {
  for (const name of ['a', 'b']) {
    write(name, 'old')
    edit(name, name, 'new')
  }
  write('b', 'newer')
  await expect(files.revert('turn')).rejects.toThrow('Nothing was put back: b was changed since')
  expect(read('a')).toBe('new')

  files.begin('second')
  edit('1', 'a', 'agent')
  write('a', 'agent and person')
  edit('2', 'a', 'agent and person and agent')
  expect(await files.revert('second')).toEqual({ restored: 0, left: ['a'] })
})

test('turns that an earlier version has stored can be undone, unless their copies lack text by others', async () => {
  const marks = { whole: {}, mixed: { mixed: true }, older: { isOlder: true }, lost: { lost: true } }
  for (const [name, mark] of Object.entries(marks)) {
    write(name, NEW)
    const state = { was: digestOf(Buffer.from(OLD)), mixed: false, toolIds: ['1'], ...mark }
    const row = [
      'thread',
      'turn',
      path(name),
      gzipSync(OLD),
      digestOf(Buffer.from(NEW)),
      JSON.stringify(state),
    ]
    database.sql
      .prepare('INSERT INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)')
      .run(...row)
  }
  expect(await files.revert('turn')).toEqual({ restored: 1, left: ['mixed', 'older', 'lost'] })
  expect(Object.keys(marks).map(read)).toEqual([OLD, NEW, NEW, NEW])
  await files.redo('turn')
  expect(read('whole')).toBe(NEW)
})

test('a file keeps its carriage returns, although the agent reports none', async () => {
  const inWindows = (text: string) => text.replaceAll('\n', '\r\n')
  write('a', inWindows(OLD))
  note('1', 'a', false, { oldText: 'one\ntwo', newText: 'one\nTWO' })
  write('a', inWindows(`${NEW}mine\n`))
  note('1', 'a', true)
  await files.revert('turn')
  expect(read('a')).toBe(inWindows(`${OLD}mine\n`))
})

test('a deleted file is restored byte by byte', async () => {
  const bytes = Uint8Array.from([0, 1, 2, 255, 254])
  write('image', bytes)
  const call = { toolId: '1', kind: 'delete', paths: [path('image')], diffs: [] }
  files.note({ ...call, ended: false })
  rmSync(path('image'))
  files.note({ ...call, ended: true })
  expect((await files.summarize('turn'))!.fileList.map(({ kind }) => kind)).toEqual(['deleted'])
  await files.revert('turn')
  expect([...readFileSync(path('image'))]).toEqual([...bytes])
})

test('a symbolic link that leads out of the folder is ignored', async () => {
  writeFileSync(join(folder, 'outside'), 'old')
  symlinkSync(folder, path('link'))
  note('1', 'link/outside', false, { oldText: 'old', newText: 'new' })
  writeFileSync(join(folder, 'outside'), 'new')
  note('1', 'link/outside', true)
  expect(await files.summarize('turn')).toBeNull()
})

test('a file that an agent extends twice through Orvo gets back its old text', async () => {
  write('a', 'one\n')
  utimesSync(path('a'), 1e9, 1e9)
  for (const newText of ['one\ntwo\n', 'one\ntwo\nthree\n']) {
    note(`write:${newText}`, 'a', false)
    write('a', newText)
    // A write through Orvo reports no old text, whether the file is new or not.
    note(`write:${newText}`, 'a', true, { oldText: null, newText })
  }
  expect(await files.summarize('turn')).toMatchObject({ totalAdditions: 2, totalDeletions: 0 })
  await files.revert('turn')
  expect(read('a')).toBe('one\n')
})

test('a file that the person has just created is kept when an agent extends it and reports it as new', async () => {
  const newText = 'by hand\nby the agent\n'
  for (const [toolId, left, text] of [
    ['1', ['a'], newText],
    ['write:1', [], 'by hand\n'],
  ] as const) {
    files.begin(toolId)
    write('a', 'by hand\n')
    note(toolId, 'a', false, { oldText: null, newText })
    write('a', newText)
    note(toolId, 'a', true)
    await files.summarize(toolId)
    expect((await files.revert(toolId)).left).toEqual(left)
    expect(read('a')).toBe(text)
  }
})

test('lines by the person stay if they were saved between a write through Orvo and the end of its call', async () => {
  for (const byHand of [(text: string) => `mine\n${text}`, (text: string) => `${text}mine\n`]) {
    files.begin('turn')
    write('a', 'one\ntwo\n')
    utimesSync(path('a'), 1e9, 1e9)
    const newText = 'one\nmore\ntwo\n'
    note('1', 'a', false, { oldText: 'one', newText: 'one\nmore' })
    note('write:1', 'a', false)
    write('a', newText)
    note('write:1', 'a', true, { oldText: null, newText })
    write('a', byHand(newText))
    note('1', 'a', true)
    expect(await files.summarize('turn')).toMatchObject({ totalAdditions: 1, totalDeletions: 0 })
    await files.revert('turn')
    expect(read('a')).toBe(byHand('one\ntwo\n'))
  }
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
    edit(`${i}`, `f${i}`, 'new\n'.repeat(400_000))
  }
  let turns = 0
  const timer = setInterval(() => turns++, 0)
  const changes = await files.summarize('turn')
  clearInterval(timer)
  expect(turns).toBeGreaterThanOrEqual(9)
  expect(changes).toMatchObject({ filesChanged: 10, totalAdditions: 4_000_000 })
  expect(JSON.stringify(changes).length).toBeLessThan(2_000_000)
})
