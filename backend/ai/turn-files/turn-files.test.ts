import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { gzipSync } from 'node:zlib'
import type { UndoneFiles } from '@shared/ai/session-records.ts'
import type { Project } from '@shared/contract/workspace.ts'
import iconv from 'iconv-lite'
import { beforeEach, expect, test, vi } from 'vitest'
import { putProject } from '../../workspace/app-data.ts'
import { hasFolder } from '../../workspace/project-folder.ts'
import { digestOf } from './file-state.ts'
import { commit, database, edit, files, folder, git, note, openThread } from './fake-turn.ts'
import { path, read, root, run, write } from './fake-turn.ts'
import { KeptFiles } from './kept-files.ts'
import type { TurnFiles } from './turn-files.ts'

const OLD = 'one\ntwo\nthree\ntwo\n'
const NEW = OLD.replace('two', 'TWO')

/** Reads a file, or where a link leads, and whether the file can be run. */
function readWhole(name: string): string {
  const found = lstatSync(path(name))
  if (found.isSymbolicLink()) return `link to ${readlinkSync(path(name))}`
  return (found.mode & 0o100 ? 'can be run: ' : '') + readFileSync(path(name), 'latin1')
}
/** Names a file of the project as git does. */
const nameOf = (file: string) => relative(root, file).replaceAll(sep, '/')
/** Reads all files of the project, apart from git's own. */
function readAll(): Record<string, string> {
  const names = readdirSync(root, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() || entry.isSymbolicLink())
    .map(entry => nameOf(join(entry.parentPath, entry.name)))
    .filter(name => !/(^|\/)\.git\//.test(name))
  return Object.fromEntries(names.toSorted().map(name => [name, readWhole(name)]))
}
const namesOf = (undone: UndoneFiles) =>
  undone.unclear.map(file => `${nameOf(file.path)}${file.isUnreported ? ' (not reported)' : ''}`).toSorted()
/** Undoes a turn, and restores either all or none of the files about which the person is asked. Returns their names. */
async function undo(putsBack: boolean, by: TurnFiles = files, turnId = 'turn'): Promise<string[]> {
  const first = await by.revert(turnId)
  const choices = first.unclear.map(({ path, seen }) => ({ path, seen, putsBack }))
  if (choices.length) await by.revert(turnId, choices)
  return namesOf(first)
}

const replaceAll = (name: string) => write(name, read(name).replaceAll('two', 'TWO'))
const append = (name: string, text: string) => write(name, (existsSync(path(name)) ? read(name) : '') + text)
const editPart = (name: string, toolId = name) => {
  const diff = { oldText: 'one\ntwo', newText: 'one\nTWO' }
  note(toolId, name, false, diff)
  write(name, read(name).replace(/one(\r?\n)two/, 'one$1TWO'))
  note(toolId, name, true)
}
const editLate = (...names: string[]) => {
  for (const name of names) {
    write(name, read(name).replace('three', '3'))
    note(name, name, true, { oldText: 'three', newText: '3' })
  }
}
const format = (...names: string[]) => {
  for (const name of names) write(name, read(name).replace(/^/gm, '  '))
}

/** Changes during a turn, each with the files about which an undo has to ask, because somebody else may have written there. */
const TURNS: Record<string, [work: () => void, asked?: string[]]> = {
  'some lines are edited': [() => editPart('a')],
  'an edit is reported only after it was written': [
    () => {
      write('a', NEW)
      note('1', 'a', true, { oldText: 'one\ntwo', newText: 'one\nTWO' })
      write('new', 'made')
      note('2', 'new', true, { oldText: null, newText: 'made' })
    },
  ],
  'a word is replaced everywhere, and reported once': [
    () => {
      note('1', 'a', false, { oldText: 'two', newText: 'TWO' })
      replaceAll('a')
      note('1', 'a', true)
    },
  ],
  'files are written, created and deleted': [
    () => {
      edit('1', 'a', 'other\n')
      edit('2', 'a', 'another')
      edit('3', 'sub/new', 'made')
      edit('4', 'b', null)
    },
  ],
  'a file is written through Orvo, and reported again as a tool call': [
    () => {
      note('1', 'a', false, { oldText: 'one\n', newText: 'one\nmore\n' })
      for (const text of ['more', 'more\nand more']) {
        const newText = OLD.replace('one', `one\n${text}`)
        note(`write:${text}`, 'a', false)
        write('a', newText)
        note(`write:${text}`, 'a', true, { oldText: null, newText })
      }
      note('1', 'a', true)
    },
  ],
  'one edit fails, another goes through': [
    () => {
      note('1', 'a', false, { oldText: 'three', newText: '3' })
      files.note({ toolId: '1', kind: null, paths: [], diffs: [], ended: true, failed: true })
      editPart('a')
    },
  ],
  'lines end as on Windows, but not in the reports': [() => editPart('windows')],
  'line feeds are written into a file with carriage returns': [() => edit('1', 'windows', NEW)],
  'a file that was never committed is edited': [() => editPart('uncommitted')],
  'a file that git ignores is edited': [() => editPart('ignored')],
  'a file in another package is edited': [() => editPart('packages/other/c')],
  'the agent names only the file': [
    () => {
      note('1', 'a', false)
      write('a', NEW)
      note('1', 'a', true)
    },
    ['a'],
  ],
  'a file is renamed by a command': [
    () => run(() => renameSync(path('a'), path('moved'))),
    ['moved (not reported)'],
  ],
  'a file is renamed in git, and edited': [
    () => {
      run(() => git('mv', 'a', 'moved'))
      editPart('moved')
    },
  ],
  'a file that was never committed is edited, renamed, and formatted': [
    () => {
      editPart('long')
      run(() => renameSync(path('long'), path('moved')))
      run(() => write('moved', `'use strict'\n${read('moved')}`))
    },
    ['moved'],
  ],
  'a file is written whole, and named after that': [
    () => {
      files.note({ toolId: '1', kind: 'read', paths: [path('a')], diffs: [], ended: true })
      write('a', 'other\n')
      note('2', 'a', true, { oldText: null, newText: 'other' })
    },
  ],
  'the person saves a file before it is written whole': [
    () => {
      append('a', 'mine\n')
      files.note({ toolId: '1', kind: 'read', paths: [path('a')], diffs: [], ended: true })
      note('2', 'a', false, { oldText: null, newText: `${read('a')}more` })
      append('a', 'more\n')
    },
    ['a'],
  ],
  'a helper file is created and deleted again': [
    () => {
      write('helper', 'print')
      note('1', 'helper', true, { oldText: null, newText: 'print' })
      run(() => rmSync(path('helper')))
      editPart('a')
    },
  ],
  'a command deletes all files that were never committed': [
    () => run(() => git('clean', '-fdxq', '-e', 'node_modules')),
    ['ignored (not reported)', 'latest (not reported)', 'long (not reported)', 'uncommitted (not reported)'],
  ],
  'files in an ignored folder are edited, and named after that': [
    () => editLate('ignored', 'node_modules/g'),
  ],
  'a file is edited that a filter changes when git stores it': [
    () => {
      editPart('notebook')
      run(() => append('notebook 2', 'source\n'))
    },
    ['notebook 2 (not reported)'],
  ],
  'a file is moved over another': [
    () => run(() => renameSync(path('a'), path('b'))),
    ['a (not reported)', 'b (not reported)'],
  ],
  'a formatter runs by command': [
    () => {
      editPart('a')
      edit('2', 'new', 'made')
      run(() => format('a', 'new', 'b'))
    },
    ['a', 'b (not reported)', 'new'],
  ],
  'a formatter runs by hook, within the edit': [
    () => {
      note('1', 'a', false, { oldText: 'one', newText: 'ONE' })
      write('a', OLD.replace('one', 'ONE'))
      format('a')
      note('1', 'a', true)
    },
    ['a'],
  ],
  'the edit is committed': [
    () => {
      editPart('a')
      run(() => git('commit', '-qam', 'Second'))
    },
  ],
  'what a command has changed is committed': [
    () =>
      run(() => {
        append('a', 'more')
        git('commit', '-qam', 'Second')
      }),
    ['a (not reported)'],
  ],
  'only the right to run a file is changed': [
    () => run(() => ['a', 'uncommitted'].forEach(name => chmodSync(path(name), 0o755))),
    ['a (not reported)', 'uncommitted (not reported)'],
  ],
  'links lead elsewhere': [
    () =>
      run(() => {
        for (const name of ['current', 'latest']) rmSync(path(name))
        symlinkSync('packages/other', path('current'))
        symlinkSync('nowhere', path('latest'))
        symlinkSync('a', path('alias'))
      }),
    ['alias (not reported)', 'current (not reported)', 'latest (not reported)'],
  ],
  'a file becomes a link, and a link a file': [
    () =>
      run(() => {
        renameSync(path('a'), path('a.local'))
        symlinkSync('a.local', path('a'))
        rmSync(path('current'))
        write('current', 'made')
      }),
    ['a (not reported)', 'a.local (not reported)', 'current (not reported)'],
  ],
  'packages are installed': [
    () =>
      run(() => {
        write('node_modules/x/index.js', 'x')
        append('packages/other/c', '"x": "1"')
        write('package-lock.json', '{}')
      }),
    ['package-lock.json (not reported)', 'packages/other/c (not reported)'],
  ],
  'the person saves the same file before the edit': [
    () => {
      append('a', 'mine\n')
      editPart('a')
    },
    ['a'],
  ],
  'the person saves, and the agent reads that before it writes the whole file': [
    () => {
      append('a', 'mine\n')
      edit('1', 'a', `${read('a')}more\n`)
    },
    ['a'],
  ],
  'the person saves after the edit': [
    () => {
      editPart('a')
      append('a', 'mine\n')
    },
    ['a'],
  ],
  'the person saves another file': [
    () => {
      editPart('a')
      append('b', 'mine\n')
    },
    ['b (not reported)'],
  ],
}

/** Files that exist before each turn, in a repository with two packages. */
beforeEach(() => {
  write('.gitignore', 'ignored\nnode_modules\n')
  write('.gitattributes', 'notebook* filter=strip\n')
  write('node_modules/g', OLD)
  write('notebook', `${OLD}output\n`)
  write('notebook 2', 'source\noutput\n')
  git('init', '-q')
  git('config', 'filter.strip.clean', 'grep -v output')
  for (const name of ['a', 'b', 'packages/other/c', 'packages/own/d', 'ignored']) write(name, OLD)
  write('windows', OLD.replaceAll('\n', '\r\n'))
  symlinkSync('packages/own', path('current'))
  commit()
  symlinkSync('a', path('latest'))
  write('uncommitted', OLD)
  write('long', OLD.repeat(5))
  append('b', 'saved by the person before the turn\n')
})

test.each(Object.entries(TURNS))(
  'all files are as before the turn after an undo: %s',
  async (_, [work, asked = []]) => {
    const before = readAll()
    await files.keepUncommitted()
    work()
    const after = readAll()
    const changes = await files.summarize('turn')
    const isIgnored = (name: string) => name.startsWith('node_modules/x')
    const changed = [...new Set([...Object.keys(before), ...Object.keys(after)])].filter(
      name => before[name] !== after[name] && !isIgnored(name),
    )
    const listed = changes!.fileList.flatMap(({ oldPath = [], path }) => [path, oldPath].flat())
    expect(listed.map(nameOf).toSorted()).toEqual(changed.toSorted())

    expect(await undo(true)).toEqual(asked)
    expect(Object.entries(readAll()).filter(([name]) => !isIgnored(name))).toEqual(Object.entries(before))
    await files.redo('turn')
    expect(readAll()).toEqual(after)
  },
)

test('an undo restores files in submodules and in other repositories inside of the project', async () => {
  for (const name of ['module/e', 'clone/f']) {
    write(name, OLD)
    const within = (...args: string[]) => git('-C', dirname(name), ...args)
    within('init', '-q')
    within('add', '.')
    within('commit', '-qm', 'First')
  }
  git('submodule', '--quiet', 'add', './module')
  git('submodule', '--quiet', 'absorbgitdirs')
  const before = readAll()
  await files.keepUncommitted()
  editLate('module/e', 'clone/f')
  run(() => {
    write('module/new', 'made')
    append('clone/f', 'more')
  })
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 3 })
  expect(await undo(true)).toEqual(['clone/f', 'module/new (not reported)'])
  expect(readAll()).toEqual(before)
})

/** Turns that follow one which has edited the file `a` and created the file `new`. */
const LATER_TURNS: Record<string, () => void> = {
  'edits the same files': () => {
    edit('2', 'a', `${read('a')}second\n`)
    editPart('b')
    append('new', 'more')
  },
  'renames both files and edits them': () => {
    run(() => git('mv', 'a', 'moved'))
    editPart('moved')
    run(() => git('mv', 'new', 'newer'))
    append('newer', 'more')
  },
  'renames both files': () => run(() => ['a', 'new'].forEach(name => git('mv', name, `${name}er`))),
  'deletes both files': () => run(() => git('rm', '-qf', 'a', 'new')),
  'edits after staging': () => {
    edit('2', 'a', 'staged')
    run(() => git('add', 'a'))
    edit('3', 'a', 'after staging')
  },
}
test.each(Object.entries(LATER_TURNS))(
  'two turns are undone from the last to the first, if the second %s',
  async (_, later) => {
    write('staged', 'by the person')
    git('add', 'staged')
    const look = () => ({
      ...readAll(),
      status: git('status', '--porcelain'),
      staged: git('diff', '--cached'),
    })
    const before = look()
    const turns = {
      first: () => {
        edit('1', 'a', `first\n${read('a')}`)
        edit('1', 'new', 'made\n')
        run(() => git('add', 'a', 'new'))
      },
      second: later,
    }
    for (const [turnId, change] of Object.entries(turns)) {
      files.begin(turnId)
      await files.keepUncommitted()
      change()
      await files.summarize(turnId)
    }
    const after = look()
    await expect(files.revert('first')).rejects.toThrow(
      /^Nothing was put back: a.* Undo the later turn first/,
    )
    expect(look()).toEqual(after)
    for (const turnId of ['second', 'first']) await undo(true, files, turnId)
    expect(look()).toEqual(before)
    await expect(files.redo('second')).rejects.toThrow('Redo the earlier turn first')
    for (const turnId of ['first', 'second']) await files.redo(turnId)
    expect(look()).toEqual(after)
  },
)

test('in a folder without a repository, an undo also restores what commands have changed', async () => {
  rmSync(path('.git'), { recursive: true })
  const before = readAll()
  await files.keepUncommitted()
  run(() => {
    replaceAll('a')
    write('made', 'by a command')
  })
  // The agent reports both edits of this file only after the first one is written.
  write('b', `${read('b')}more\n`)
  note('1', 'b', true, { oldText: 'turn\n', newText: 'turn\nmore\n' })
  editPart('b')
  write('new', 'made')
  note('2', 'new', true, { oldText: null, newText: 'made' })
  const after = readAll()
  await files.summarize('turn')
  expect(await undo(true)).toEqual(['a (not reported)', 'made (not reported)'])
  expect(readAll()).toEqual(before)
  await files.redo('turn')
  expect(readAll()).toEqual(after)
})

test("an undo writes nothing in a new folder at a renamed project's old path", async () => {
  const project: Project = { id: 'p', name: 'project', path: root, scriptGroups: [] }
  putProject(database.documents, project)
  await hasFolder(database.documents, project)
  edit('1', 'a', null)
  await files.summarize('turn')
  renameSync(root, join(folder, 'moved'))
  write('cache/index', 'written by a server that went on')
  await expect(files.revert('turn')).rejects.toThrow(`The folder ${root} is missing. Locate it`)
  expect(Object.keys(readAll())).toEqual(['cache/index'])
})

test.each<[string, () => void]>([
  ['home folder', () => rmSync(path('.git'), { recursive: true })],
  ['home folder with a repository for dotfiles', () => git('config', 'status.showUntrackedFiles', 'no')],
])("what programs write in a %s isn't listed as the change of a turn", async (_, prepare) => {
  write('.cache/state', 'old')
  prepare()
  vi.stubEnv('HOME', root)
  await files.keepUncommitted()
  vi.stubEnv('HOME', undefined)
  edit('1', 'new', 'made')
  run(() => ['.history', '.cache/state', '.cache/more'].forEach(name => write(name, 'a key')))
  expect((await files.summarize('turn'))!.fileList).toMatchObject([{ path: path('new') }])
})

test('a file whose old content is unknown is left by an undo, which restores all others', async () => {
  await files.keepUncommitted()
  // The new text stands in two places, and the copy was made too late to tell which of them is the edited one.
  write('node_modules/g', OLD.replace('two', 'three'))
  note('1', 'node_modules/g', true, { oldText: 'two', newText: 'three' })
  edit('2', 'node_modules/g', `${read('node_modules/g')}more`)
  editPart('a')
  const after = read('node_modules/g')
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 2 })
  expect(await files.revert('turn')).toEqual({ unclear: [], restored: 1, left: [path('node_modules/g')] })
  expect([read('a'), read('node_modules/g')]).toEqual([OLD, after])
})

test('an undo restores all files but those that the person chooses to leave', async () => {
  await files.keepUncommitted()
  edit('1', 'windows', 'other')
  TURNS['a formatter runs by command']![0]()
  const after = readAll()
  await files.summarize('turn')
  expect(await undo(false)).toEqual(['a', 'b (not reported)', 'new'])
  expect(readAll()).toEqual({ ...after, windows: OLD.replaceAll('\n', '\r\n') })
})

test('own lines that the agent has reset to the commit can go back without loss', async () => {
  append('a', 'mine\n')
  await files.keepUncommitted()
  run(() => git('checkout', '-q', 'a'))
  run(() => append('b', 'by a command\n'))
  await files.summarize('turn')
  expect((await files.revert('turn')).unclear).toMatchObject([
    { path: path('a'), losesNothing: true },
    { path: path('b'), losesNothing: false },
  ])
})

test('an undo asks again about a file that has changed since the person saw it', async () => {
  await files.keepUncommitted()
  editPart('a')
  append('a', 'mine\n')
  await files.summarize('turn')
  const [shown] = (await files.revert('turn')).unclear
  expect(shown).toMatchObject({ additions: 2, deletions: 1, oldText: OLD, newText: `${NEW}mine\n` })
  append('a', 'more of mine\n')
  const choices = [{ path: path('a'), seen: shown!.seen, putsBack: true }]
  const again = await files.revert('turn', choices)
  expect(again.unclear).toMatchObject([{ additions: 3 }])
  expect(read('a')).toBe(`${NEW}mine\nmore of mine\n`)
})

test("a thread doesn't list files that another thread's agent has edited in the same folder", async () => {
  const other = openThread('other', path('packages/own'))
  other.begin('turn')
  for (const thread of [files, other]) await thread.keepUncommitted()
  edit('1', 'a', NEW)
  edit('2', 'packages/other/c', NEW, other)
  edit('3', 'windows', 'first\n')
  edit('4', 'windows', 'first\nsecond\n', other)
  const listed = async (thread: TurnFiles) =>
    (await thread.summarize('turn'))!.fileList.map(file => nameOf(file.path)).toSorted()
  expect([await listed(files), await listed(other)]).toEqual([
    ['a', 'windows'],
    ['packages/other/c', 'windows'],
  ])
  expect(namesOf(await files.revert('turn'))).toEqual(['windows'])
  expect(read('a')).toBe(NEW)
})

test("a running turn doesn't list what an undo in another thread has changed", async () => {
  await files.keepUncommitted()
  edit('1', 'a', NEW)
  await files.summarize('turn')
  const other = openThread('other')
  other.begin('turn')
  await other.keepUncommitted()
  edit('2', 'b', NEW, other)
  await files.revert('turn')
  expect((await other.summarize('turn'))!.fileList).toMatchObject([{ path: path('b') }])
})

test("an undo doesn't ask for the undo of a later turn that can't be undone, or is undone but for this file", async () => {
  write('long', randomBytes(1000))
  const turns = { first: 'long', second: 'long', third: 'b', fourth: 'b' }
  for (const [turnId, name] of Object.entries(turns)) {
    files.begin(turnId)
    await files.keepUncommitted()
    run(() => write(name, randomBytes(1000)))
    if (turnId === 'fourth') edit('1', 'a', NEW)
    await files.summarize(turnId)
    if (turnId === 'second') database.sql.exec("UPDATE ai_file SET before = NULL WHERE turn = 'second'")
  }
  expect(await undo(true, files, 'first')).toEqual(['long (not reported)'])
  expect(await undo(false, files, 'fourth')).toEqual(['b (not reported)'])
  expect(await undo(true, files, 'third')).toEqual(['b (not reported)'])
})

test('a turn in which the agent only reads has changed nothing', async () => {
  await files.keepUncommitted()
  files.note({ toolId: '1', kind: 'read', paths: [path('a')], diffs: [], ended: true })
  append('a', 'mine\n')
  expect(await files.summarize('turn')).toBeNull()
})

test('the changes of a turn that was interrupted when Orvo ended are listed later, and its undo asks', async () => {
  await files.keepUncommitted()
  editPart('a')
  run(() => append('b', 'more'))
  const later = openThread('thread')
  expect(await later.summarize('turn')).toMatchObject({ filesChanged: 2 })
  expect(await undo(true, later)).toEqual(['a', 'b (not reported)'])
  expect(read('a')).toBe(OLD)
})

test('a turn that an earlier version has interrupted can be undone, also where it had copied a file too late', async () => {
  await files.keepUncommitted()
  write('a', NEW)
  note('1', 'a', true)
  database.sql
    .prepare(
      "UPDATE ai_file SET state = json_set(state, '$.was', ?, '$.isLate', json('true')) WHERE path = ?",
    )
    .run(digestOf(Buffer.from(NEW)), path('a'))
  const later = openThread('thread')
  expect(await later.summarize('turn')).toMatchObject({ filesChanged: 1 })
  await undo(true, later)
  expect(read('a')).toBe(OLD)
})

test('after a switch of the branch during a turn, the changed files are only counted', async () => {
  for (let at = 0; at < 250; at++) write(`many/${at}`, 'x')
  git('add', 'many')
  git('commit', '-qm', 'Many')
  await files.keepUncommitted()
  editPart('a')
  git('checkout', '-q', '--detach', 'HEAD^')
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 1, unlisted: 250 })
  expect(await undo(true)).toEqual([])
  expect([read('a'), existsSync(path('many'))]).toEqual([OLD, false])
})

test('changes of too many files are only counted, also if the agent has reported none', async () => {
  for (let at = 0; at < 250; at++) write(`many/${at}`, 'x')
  git('add', 'many')
  git('commit', '-qm', 'Many')
  await files.keepUncommitted()
  run(() => renameSync(path('many'), path('renamed')))
  expect(await files.summarize('turn')).toMatchObject({ filesChanged: 250, fileList: [], unlisted: 250 })
  await expect(files.revert('turn')).rejects.toThrow('nothing to undo')

  for (let at = 0; at < 2001; at++) write(`new/${at}`, 'x')
  // The turn begins in a later millisecond than the last of these files.
  for (const last = Date.now(); Date.now() === last;);
  files.begin('next')
  await files.keepUncommitted()
  editPart('a')
  run(() => append('new/1', 'more'))
  expect(await files.summarize('next')).toMatchObject({ fileList: [{ path: path('a') }], unlisted: 1 })
  expect(await undo(true, files, 'next')).toEqual([])
  expect(read('a')).toBe(OLD)
})

test('an undo keeps uncommitted lines if the agent has begun by itself, and written before the copies were made', async () => {
  const before = read('b')
  write('b', before.replace('three', '3'))
  note('1', 'b', false, { oldText: 'three', newText: '3' })
  await files.keepUncommitted()
  note('1', 'b', true)
  await files.summarize('turn')
  expect(await undo(true)).toEqual([])
  expect(read('b')).toBe(before)
})

test('the oldest copies are removed if there are too many, and their files are left by an undo', async () => {
  write('long', randomBytes(1000))
  for (const turnId of ['first', 'second']) {
    files.begin(turnId)
    await files.keepUncommitted()
    run(() => write('long', randomBytes(1000)))
    await files.summarize(turnId)
  }
  new KeptFiles(() => database, 'thread').removeOldest(1500)
  expect(await undo(true, files, 'second')).toEqual(['long (not reported)'])
  expect(await files.revert('first')).toEqual({ unclear: [], restored: 0, left: [path('long')] })
  const left = readAll()
  new KeptFiles(() => database, 'thread').removeOldest(0)
  await expect(files.redo('second')).rejects.toThrow('no longer has the copy of long')
  expect(readAll()).toEqual(left)
})

test('an undo names a large file without restoring it, and restores all others', async () => {
  write('large', Buffer.alloc(11 * 1024 * 1024, 'x'))
  for (const name of ['film', 'untouched']) write(name, Buffer.alloc(11 * 1024 * 1024, 'x'))
  // With these, there is no room for a copy of the uncommitted file.
  for (const name of ['data 1', 'data 2', 'data 3']) write(name, Buffer.alloc(7 * 1024 * 1024, 'x'))
  await files.keepUncommitted()
  for (const name of ['a', 'uncommitted']) editPart(name)
  editLate('ignored')
  run(() => {
    append('large', 'more')
    rmSync(path('film'))
  })
  const { filesChanged, fileList } = (await files.summarize('turn'))!
  const film = fileList.find(file => file.path === path('film'))
  expect([filesChanged, film?.kind]).toEqual([5, 'deleted'])
  const { left, ...others } = await files.revert('turn')
  expect([others, left.toSorted()]).toEqual([{ unclear: [], restored: 3 }, [path('film'), path('large')]])
  expect(['a', 'uncommitted', 'ignored'].map(read)).toEqual([OLD, OLD, OLD])
})

test('an undo leaves moved photos and films of which there is no copy, instead of deleting them as new files', async () => {
  rmSync(path('.git'), { recursive: true })
  const megabytes = { 'Geburtstag.mp4': 11, 'Oma 1.jpg': 9, 'Oma 2.jpg': 9, 'Oma 3.jpg': 9 }
  for (const [name, size] of Object.entries(megabytes))
    write(`Fotos/${name}`, randomBytes(size * 1024 * 1024))
  await files.keepUncommitted()
  run(() => renameSync(path('Fotos'), path('Bilder')))
  await files.summarize('turn')
  await undo(true)
  const found = Object.keys(readAll()).filter(name => /^(Bilder|Fotos)/.test(name))
  const moved = ['Bilder/Geburtstag.mp4', 'Bilder/Oma 3.jpg']
  expect(found).toEqual([...moved, 'Fotos/Oma 1.jpg', 'Fotos/Oma 2.jpg'])
})

test('an undo never deletes a file that git ignored before the turn', async () => {
  await files.keepUncommitted()
  edit('1', '.gitignore', 'node_modules\n')
  const changes = await files.summarize('turn')
  expect(changes!.fileList.map(file => nameOf(file.path))).toEqual(['.gitignore'])
  expect(await undo(true)).toEqual([])
  expect(read('ignored')).toBe(OLD)
})

test('an undo restores a file that is marked with `git update-index --skip-worktree`', async () => {
  const local = `${OLD}password\n`
  write('a', local)
  git('update-index', '--skip-worktree', 'a')
  await files.keepUncommitted()
  editPart('a')
  await files.summarize('turn')
  expect(await undo(true)).toEqual([])
  expect(read('a')).toBe(local)
})

test('after an undo that failed, another one can be redone', async () => {
  await files.keepUncommitted()
  edit('1', 'a', NEW)
  edit('2', 'packages/own/d', null)
  await files.summarize('turn')
  rmSync(path('packages/own'), { recursive: true })
  write('packages/own', 'a file in place of the folder')
  await expect(files.revert('turn')).rejects.toThrow('EEXIST')
  expect(read('a')).toBe(NEW)
  rmSync(path('packages/own'))
  write('packages/own/d', 'mine')
  expect(await undo(false)).toEqual(['packages/own/d'])
  await files.redo('turn')
  expect([read('a'), read('packages/own/d')]).toEqual([NEW, 'mine'])
})

test('an undo of an edit through a link restores the file, and keeps the link', async () => {
  const outside = join(folder, 'outside')
  mkdirSync(outside)
  symlinkSync(outside, path('link'))
  symlinkSync('a', path('alias'))
  git('add', '.')
  git('commit', '-qm', 'Links')
  await files.keepUncommitted()
  editPart('alias')
  edit('1', 'link/new', 'made')
  const changes = await files.summarize('turn')
  expect(changes!.fileList.map(file => file.path)).toEqual([path('a'), join(outside, 'new')])
  expect(await undo(true)).toEqual([])
  expect([read('a'), readdirSync(outside), git('status', '--short', 'alias')]).toEqual([OLD, [], ''])
})

test('an undone edit that was staged is not committed, but what the person had staged is', async () => {
  // The person has staged a version of a file that differs from the one on the disk.
  write('mine', 'mine')
  const mine = git('hash-object', '-w', 'mine').trim()
  rmSync(path('mine'))
  git('update-index', '--cacheinfo', `100644,${mine},b`)
  await files.keepUncommitted()
  for (const name of ['a', 'b', 'packages/own/d', 'new']) edit(name, name, 'by the agent')
  git('add', 'a', 'b', 'packages/own/d', 'new')
  edit('again', 'a', 'after staging')
  await files.summarize('turn')
  await files.revert('turn')
  expect(git('status', '--porcelain', 'a', 'b', 'packages', 'new').trim()).toBe('MM b')
  expect(git('show', ':b')).toBe('mine')
})

test('an undo can be redone at any time, but not over later changes', async () => {
  await files.keepUncommitted()
  edit('1', 'a', NEW)
  edit('2', 'new', 'made')
  await files.summarize('turn')
  // The person puts the agent's changes away with `git stash`, and restores them later.
  write('a', OLD)
  rmSync(path('new'))
  await expect(files.revert('turn')).rejects.toThrow('nothing to undo')
  write('a', NEW)
  write('new', 'made')
  await files.revert('turn')
  write('new', 'by hand')
  await expect(files.redo('turn')).rejects.toThrow('new was changed since')
  expect([read('a'), read('new')]).toEqual([OLD, 'by hand'])
  rmSync(path('new'))
  files.begin('next')
  await files.redo('turn')
  expect([read('a'), read('new')]).toEqual([NEW, 'made'])
})

test('turns that an earlier version has stored can be undone, unless their copies lack text by others', async () => {
  const marks = {
    whole: {},
    mixed: { mixed: true },
    older: { isOlder: true },
    lost: { lost: true },
    unclear: { unclear: true },
    script: { mode: 0o755 },
  }
  for (const [name, mark] of Object.entries(marks)) {
    write(name, NEW)
    if ('mode' in mark) chmodSync(path(name), mark.mode)
    const state = { was: digestOf(Buffer.from(OLD)), toolIds: ['1'], ...mark }
    database.sql
      .prepare('INSERT INTO ai_file (thread, turn, path, before, after, state) VALUES (?, ?, ?, ?, ?, ?)')
      .run('thread', 'turn', path(name), gzipSync(OLD), digestOf(Buffer.from(NEW)), JSON.stringify(state))
  }
  expect(await undo(true)).toEqual(['unclear'])
  expect(Object.keys(marks).map(read)).toEqual([OLD, NEW, NEW, NEW, OLD, OLD])
  await files.redo('turn')
  expect(read('whole')).toBe(NEW)
})

test('a change shows the letters of an older encoding, and that an agent has lost them', async () => {
  const text = 'Привет, мир\nСтарый отчёт за январь\ntotal\n'
  for (const name of ['lost', 'kept']) write(name, iconv.encode(text, 'windows-1251'))
  commit()
  await files.keepUncommitted()
  edit('1', 'lost', read('lost').replace('total', 'sum'))
  run(() => write('kept', iconv.encode(text.replace('мир', 'дом'), 'windows-1251')))
  const { fileList } = (await files.summarize('turn'))!
  expect(fileList.map(({ additions, deletions, newText }) => [additions, deletions, newText])).toEqual([
    [3, 3, expect.stringContaining('\ufffd')],
    [1, 1, expect.stringContaining('Привет, дом')],
  ])
})

test('a long change can be read whole until the file is changed again', async () => {
  const newText = OLD.repeat(5000)
  edit('1', 'a', newText)
  const [change] = (await files.summarize('turn'))!.fileList
  expect(change!.newText.length).toBeLessThan(newText.length)
  expect(await files.readTexts('turn', path('a'))).toEqual({ oldText: OLD, newText })
  append('a', 'by hand')
  expect(await files.readTexts('turn', path('a'))).toBeNull()
})

test("summarizing a turn with very much text doesn't block the event loop", async () => {
  for (let at = 0; at < 10; at++) {
    write(`f${at}`, 'old\n'.repeat(400_000))
    edit(`${at}`, `f${at}`, 'new\n'.repeat(400_000))
  }
  let turns = 0
  const timer = setInterval(() => turns++, 0)
  const changes = await files.summarize('turn')
  clearInterval(timer)
  expect(turns).toBeGreaterThanOrEqual(9)
  expect(changes).toMatchObject({ filesChanged: 10, totalAdditions: 4_000_000 })
  expect(JSON.stringify(changes).length).toBeLessThan(2_000_000)
})

test('a change of the right to run is told, though the text is the same, but not for a renamed file', async () => {
  await files.keepUncommitted()
  run(() => {
    chmodSync(path('a'), 0o755)
    renameSync(path('long'), path('moved'))
  })
  const changes = await files.summarize('turn')
  const texts = { oldText: '(not executable)', newText: '(executable)' }
  expect(changes!.fileList).toMatchObject([
    { path: path('a'), kind: 'modified', ...texts },
    { path: path('moved'), oldText: read('moved'), newText: read('moved') },
  ])
})
