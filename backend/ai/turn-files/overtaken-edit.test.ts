import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PendingPermission } from '@shared/ai/session-records.ts'
import { type ToolFiles, WRITE_PREFIX } from '../../agents/agent-files.ts'
import { noteRename, noteSwitch } from '../../git/own-switches.ts'
import { findOvertakenFile, WaitingEdits } from './overtaken-edit.ts'

test('an edit is overtaken when its file was changed after the agent had asked', () => {
  const cwd = mkdtempSync(join(tmpdir(), 'edit-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  writeFileSync(join(cwd, 'a.js'), 'mine')
  utimesSync(join(cwd, 'a.js'), 1000, 1000)
  const find = (path: string, createdAtMs: number, oldText: string | null = null) => {
    const detail = { rawInput: null, locations: [], diffs: [{ path, oldText, newText: 'new' }] }
    return findOvertakenFile({ createdAtMs, detail }, cwd)
  }
  expect(find('a.js', 900_000)).toBe('a.js')
  expect(find('a.js', 1_100_000)).toBeNull()
  // The file was written again with the content that the agent had read, as by switching branches back and forth. That undoes
  // nothing.
  expect(find('a.js', 900_000, 'mine')).toBeNull()
  expect(find('a.js', 900_000, 'ours')).toBe('a.js')
  expect(find('new.js', 0)).toBeNull()
  // The file was deleted since, for example by a stash.
  expect(find('gone.js', 0, 'old')).toBe('gone.js')
  // A named pipe has no content to compare. Reading it in the usual way would block the backend.
  execFileSync('mkfifo', [join(cwd, 'pipe')])
  expect(find('pipe', 0)).toBeNull()
})

function editOf(oldText: string, newText: string, cwd = mkdtempSync(join(tmpdir(), 'edit-'))) {
  onTestFinished(() => rmSync(cwd, { recursive: true, force: true }))
  const path = join(cwd, 'a.js')
  const call = { toolId: '1', kind: 'edit', paths: [path], diffs: [{ path, oldText, newText }] }
  const asked = { toolCallId: '1', createdAtMs: 0, detail: { diffs: call.diffs } } as PendingPermission
  return { asked, call, cwd, path }
}

test.each([
  { name: 'all of the file as it was', read: 'a\nb\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\n' },
  // Another agent's edit changed the file before this agent asked, so this agent's text is based on an older version.
  { name: 'what it had read long before', read: 'a\nb\nmine\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\n' },
  { name: 'only its own lines', read: 'a\nb\n', now: 'a\nb\nmine\n', leaves: 'a\nb\nnew\nmine\n' },
])(
  'an edit that waited keeps what others wrote, if the agent writes $name',
  async ({ leaves, now, read }) => {
    const { asked, call, cwd, path } = editOf('a\nb\n', 'a\nb\nnew\n')
    const edits = new WaitingEdits(() => cwd)
    writeFileSync(path, read)
    edits.note({ ...call, ended: false, waits: true })
    writeFileSync(path, now)
    expect(edits.findNews(asked)).toBeNull()
    // Some agents write the file through Orvo first and then again by themselves, some never report the end of a call, and some
    // report an edit only before they ask for permission.
    for (const reportsEnd of [true, false]) {
      writeFileSync(path, now)
      await edits.allow('1')
      writeFileSync(path, 'a\nb\nnew\nmine\n')
      edits.note({ ...call, toolId: `${WRITE_PREFIX}1`, ended: true })
      writeFileSync(path, leaves)
      if (reportsEnd) edits.note({ ...call, ended: true })
      else edits.endTurn()
      expect(readFileSync(path, 'utf8').split('\n').toSorted()).toEqual(['', 'a', 'b', 'mine', 'new'])
      writeFileSync(path, read)
      edits.note({ ...call, ended: false })
      edits.note({ ...call, diffs: [], ended: false, waits: true })
    }
  },
)

const WARNING = 'a.js was changed after the agent read it. Allowing this may undo that.'
test.each<[string, string | null, string, ToolFiles['kind']?]>([
  ['lacks a line that was added', WARNING, 'a\nnew\n'],
  ['brings a changed line back', WARNING, 'a\nb\nmine\n'],
  ['has all changes', null, 'a\nB\nmine\nnew\n'],
  ['comes after another look at the file', null, 'a\nnew\n', 'read'],
  // The agent's own formatter, for example, has changed the file.
  ['comes after a command', null, 'a\nnew\n', 'execute'],
])('a whole new text that %s is asked about with the warning %s', (_, warning, newText, last) => {
  const now = 'a\nB\nmine\n'
  const { asked, call, cwd, path } = editOf(now, newText)
  const edits = new WaitingEdits(() => cwd)
  // Many agents name the kind of a call and its file only at the beginning.
  const run = (kind: string, paths: string[]) => {
    edits.note({ toolId: kind, kind, paths, diffs: [], ended: false })
    edits.note({ toolId: kind, kind: null, paths: [], diffs: [], ended: true })
  }
  writeFileSync(path, 'a\nb\n')
  symlinkSync('a.js', join(cwd, 'link.js'))
  run('read', ['link.js'])
  writeFileSync(path, now)
  if (last) run(last, last === 'read' ? [path] : [])
  edits.note({ ...call, ended: false, waits: true })
  expect(edits.findNews(asked)).toBe(warning)
})

test('two agents that are allowed to write the same file at once do it one after the other', async () => {
  const first = editOf('a\nb\n', 'A\nb\n')
  const { cwd, path } = first
  const second = editOf('a\nb\n', 'a\nb\nc\n', cwd)
  const clashing = editOf('a\nb\n', 'a!\nb\n', cwd)
  writeFileSync(path, 'a\nb\n')
  const [one, two, three] = [first, second, clashing].map(({ call }) => {
    const edits = new WaitingEdits(() => cwd)
    edits.note({ ...call, ended: false, waits: true })
    return edits
  })
  await one!.allow('1')
  expect([two!.findNews(second.asked), three!.findNews(clashing.asked)]).toEqual([null, WARNING])
  const order: string[] = []
  const isAllowed = two!.allow('1').then(() => order.push('two'))
  await new Promise(setImmediate)
  order.push('one')
  writeFileSync(path, 'A\nb\n')
  one!.note({ ...first.call, ended: true })
  await isAllowed
  writeFileSync(path, 'a\nb\nc\n')
  two!.note({ ...second.call, ended: true })
  expect([order, readFileSync(path, 'utf8')]).toEqual([['one', 'two'], 'A\nb\nc\n'])
})

test('an edit warns when the branch has changed since, unless the person switched it', async () => {
  const { asked, call, cwd, path } = editOf('a\n', 'b\n')
  const enter = (branch: string) => writeFileSync(join(cwd, '.git', 'HEAD'), `ref: refs/heads/${branch}\n`)
  writeFileSync(path, 'a\n')
  const edits = new WaitingEdits(() => cwd)
  edits.note({ ...call, ended: false, waits: true })
  mkdirSync(join(cwd, '.git'))
  enter('main')
  // When the agent asked, the folder had no repository. Creating one isn't reported as a change of branch.
  expect(edits.findNews(asked)).toBeNull()
  edits.note({ ...call, ended: false, waits: true })
  expect(edits.findNews(asked)).toBeNull()
  enter('discounts')
  expect(edits.findNews(asked)).toBe('The branch was changed from main to discounts since.')
  // The person switched the branch in Orvo, so the switch isn't reported.
  await noteSwitch(cwd, Promise.resolve())
  expect(edits.findNews(asked)).toBeNull()
  enter('sale')
  expect(edits.findNews(asked)).toBe('The branch was changed from main to sale since.')
  // A renamed branch counts as the same one in all worktrees of its repository, but not in other repositories.
  const [other, worktree] = [editOf('', '').cwd, editOf('', '').cwd]
  mkdirSync(join(other, '.git'))
  writeFileSync(join(other, '.git', 'HEAD'), 'ref: refs/heads/sale\n')
  await noteRename(other, 'main', 'sale', Promise.resolve())
  expect(edits.findNews(asked)).toBe('The branch was changed from main to sale since.')
  const own = join(cwd, '.git', 'worktrees', 'one')
  mkdirSync(own, { recursive: true })
  writeFileSync(join(own, 'HEAD'), 'ref: refs/heads/search\n')
  writeFileSync(join(own, 'commondir'), '../..\n')
  writeFileSync(join(worktree, '.git'), `gitdir: ${own}\n`)
  await noteRename(worktree, 'main', 'offers', Promise.resolve())
  await noteRename(worktree, 'offers', 'sale', Promise.resolve())
  expect(edits.findNews(asked)).toBeNull()
  // A new branch gets the old name. It isn't mistaken for the renamed one.
  enter('main')
  await new Promise(done => setTimeout(done, 2))
  edits.note({ ...call, ended: false, waits: true })
  expect(edits.findNews(asked)).toBeNull()
})
