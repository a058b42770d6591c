/*
 * Pins down how stored pane data becomes bindings. A table pairs raw input with the expected
 * binding, or null if it must be rejected; a second test runs each kind through sparse and
 * malformed fields up to its runtime key. The last one enters through `normalizeLayoutTree`, since
 * moving threads between environments concerns a whole pane.
 */
import { expect, test } from 'vitest'
import { normalizeLayoutTree } from './layout-normalize.ts'
import type { LayoutLeaf } from './layout-types.ts'
import { normalizePaneBinding, PANE_KINDS } from './pane-kinds.ts'
import { getBindingRuntimeKey } from './runtime-keys.ts'

/**
 * The fields shared by the git kinds, so that a row fails just because of what it leaves out.
 */
const place = { projectId: 'p', cwd: '/p', label: 'P' }
const ai = { kind: 'ai', provider: 'a', cwd: '/p', label: 'A', target: 'local', projectRootPath: null }

// `toEqual` treats a key with the value undefined like a missing one.
test.each<[string, unknown, unknown]>([
  ['a script by its name alone', 'dev', { kind: 'script', scriptId: 'dev' }],
  ['a script by its oldest name', { script_id: 'dev' }, { kind: 'script', scriptId: 'dev' }],
  [
    'a script in the own checkout',
    { kind: 'script', scriptId: 'dev', envId: 'local', envRootPath: '/p' },
    { kind: 'script', scriptId: 'dev' },
  ],
  [
    'a script in a worktree',
    { kind: 'script', scriptId: 'dev', envId: 'wt:/w' },
    { kind: 'script', scriptId: 'dev', envId: 'wt:/w', envRootPath: null },
  ],
  ['a comparison without an end', { kind: 'gitRefDiff', ...place, baseRef: 'main' }, null],
  ['the blame of no file', { kind: 'gitBlame', ...place }, null],
  ['an extension without an instance', { kind: 'extension', extensionId: 'x', paneId: 'y' }, null],
  ['what no layout keeps a place for', { kind: 'unresolvedBinding', originalKind: 'extension' }, null],
  [
    'library content without a filter',
    { kind: 'libraryContent', label: ' ', filter: { type: '' } },
    { kind: 'libraryContent', projectId: null, filter: { type: 'screenshot' }, label: 'Library content' },
  ],
  [
    'a task that was a draft',
    { kind: 'task', projectId: 'p', taskId: 't', draftId: 'd' },
    { kind: 'task', projectId: 'p', taskId: 't', label: '' },
  ],
  [
    'a thread beside itself',
    { ...ai, threadId: 't1', threadTabs: ['t1', ' t1 ', ''] },
    { ...ai, threadId: 't1' },
  ],
  [
    'threads that work elsewhere',
    {
      ...ai,
      threadId: 't3',
      threadTabs: ['t1', 't2'],
      threadContexts: { t1: { cwd: '/w', provider: 'a' }, t2: { ...ai }, t3: { cwd: '/x', provider: 'a' } },
    },
    {
      ...ai,
      threadId: 't3',
      threadTabs: ['t1', 't2', 't3'],
      threadContexts: { t1: { cwd: '/w', provider: 'a', projectRootPath: null } },
    },
  ],
  ['a kind that nobody knows', { kind: 'hologram' }, null],
])('reads %s', (_, stored, binding) => expect(normalizePaneBinding(stored)).toEqual(binding))

test('every stored binding gets a valid runtime key', () => {
  // The three sets stand for nothing stored, a usable place, and fields of the wrong type, such as
  // a number for `threadTabs`.
  for (const fields of [{}, place, { hint: 3, filter: 'x', originalKind: 'ai', threadTabs: 7 }])
    for (const kind of [...Object.keys(PANE_KINDS), null]) {
      // A rejected binding has a null key and passes as an empty string.
      const key = getBindingRuntimeKey(normalizePaneBinding({ ...fields, kind }), 'pane')
      // A field that a reader let through without a value would show up as this word in the key's
      // template string.
      expect(key ?? '').not.toContain('undefined')
    }
})

test('threads that a pane kept for other environments become its tabs', () => {
  const parked = { ...ai, cwd: '/w', threadId: 't2' }
  const shell = { kind: 'shell', scope: 'project', groupId: null, ...place }
  // `t2` works in `/w` and the pane in `/p`, so its context has to be kept with the tab. The shell
  // isn't a thread and stays in `envBindings`.
  const stored = {
    kind: 'terminal',
    id: 'pane',
    binding: { ...ai, threadId: 't1' },
    envBindings: { 'wt:/w': parked, local: shell },
    pinnedEnvId: 'wt:/w',
  }
  const leaf = normalizeLayoutTree(stored) as LayoutLeaf
  expect(leaf.binding).toMatchObject({
    threadTabs: ['t1', 't2'],
    threadContexts: { t2: { cwd: '/w', provider: 'a', projectRootPath: null } },
  })
  expect([leaf.envBindings, leaf.pinnedEnvId]).toEqual([{ local: shell }, null])
})
