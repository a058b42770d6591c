/*
 * Tests the requests that wait for the person: which items are listed, how a permission's command,
 * files or tool are described, how plans are named and how answers are checked. Small builders at
 * the top supply valid defaults, so that each case spells out only the fields it is about.
 */
import type { PendingPermission, PendingQuestion } from '@shared/ai/session-records.ts'
import { describe, expect, test } from 'vitest'
import { listAttentionItems } from './attention-items.ts'
import { askUserErrors, listAskUserRows, setAskUserAnswer } from './ask-user-answers.ts'
import { commandTextOf, permissionDetailOf, permissionSubject } from '../tools/permission-detail.ts'
import { planStepsText, planTitle } from '../transcript/plan-text.ts'

/**
 * The given fields are spread last and override the defaults. Without any, this is a shell
 * permission that has no detail to show.
 */
const permission = (fields: Partial<PendingPermission> = {}): PendingPermission => ({
  requestId: 'r',
  toolTitle: 'Bash',
  toolKind: 'execute',
  toolContent: null,
  detail: null,
  options: [],
  planApproval: false,
  ...fields,
})
/**
 * The rejecting option comes first and `allow_once` last, so the plan test passes only if the
 * options are really reordered.
 */
const options = ['reject_once', 'allow_always', 'allow_once'].map(kind => ({ id: kind, title: kind, kind }))
/**
 * The raw input is a JSON string, not an object. Cases that need diffs spread this result first
 * and then replace the empty list.
 */
const withInput = (input: unknown) => ({ rawInput: JSON.stringify(input), diffs: [], locations: [] })

test('a plan that comes as a permission replaces the separate plan, with "allow once" first', () => {
  const items = listAttentionItems({
    permissions: [permission(), permission({ requestId: 'p', planApproval: true, options })],
    plan: { toolId: 'own', planText: 'x', recoverable: false },
    questions: [],
    agentCalls: [],
  })
  // The separate plan `own` must not appear as a third item, and the order of the permissions is
  // kept.
  expect(items.map(({ kind }) => kind)).toEqual(['permission', 'plan'])
  // `toMatchObject` ignores fields that aren't listed, but an array must have the same length, so
  // this also proves that no option is lost or added.
  expect(items[1]).toMatchObject({
    requestId: 'p',
    model: { options: [{ id: 'allow_once', primary: true }, { id: 'allow_always' }, { kind: 'deny' }] },
  })
})

// A shell wrapper is removed, even behind `env`, and its script is shown as it is. Other argument
// lists are quoted where a shell needs it, and a blank or empty command gives null.
test.each([
  [['bash', '-lc', 'npm test'], 'npm test'],
  [['env', '/bin/zsh', '--login', '-c', 'make'], 'make'],
  [['git', 'commit', '-m', 'fix it'], "git commit -m 'fix it'"],
  [['echo', "it's"], String.raw`echo 'it'\''s'`],
  [' ', null],
  [[], null],
])('shows the command %j as it would run', (argument, shown) => {
  expect(commandTextOf(argument)).toBe(shown)
})

describe('permissionDetailOf', () => {
  // Each row has a name, the permission and the expected detail. The working folder is `/code`, so
  // `/code/` counts as the same folder and isn't shown.
  test.each([
    ['nothing that is known', permission(), null],
    [
      'a command in another folder',
      permission({ detail: withInput({ command: 'ls', cwd: '/tmp' }) }),
      { kind: 'command', command: 'ls', cwd: '/tmp' },
    ],
    [
      'a command in the same folder',
      permission({ detail: withInput({ command: 'ls', cwd: '/code/' }) }),
      { kind: 'command', cwd: null },
    ],
    [
      'one file, named twice',
      permission({
        toolTitle: 'Edit',
        toolKind: 'edit',
        detail: { ...withInput({ file_path: 'a' }), diffs: [{ path: 'a', oldText: '1', newText: '2' }] },
      }),
      { kind: 'files', files: [{ path: 'a', diff: { oldText: '1', newText: '2' } }] },
    ],
    [
      'a tool of a server',
      permission({
        toolTitle: 'mcp__forge__create_issue',
        toolKind: 'other',
        detail: withInput({ title: 'x' }),
      }),
      { kind: 'tool', server: 'forge', name: 'create_issue' },
    ],
  ])('%s', (_, asked, detail) => {
    // Both values are wrapped in an object because `toMatchObject` doesn't accept null, which the
    // first row expects.
    expect({ shown: permissionDetailOf(asked, '/code') }).toMatchObject({ shown: detail })
  })

  test('permissionSubject describes a permission briefly, also one that answers for another thread', () => {
    // One path lies inside the working folder and one outside. The first is shown relative to the
    // folder, the second is only counted.
    const diffs = ['/code/src/a.js', '/etc/hosts'].map(path => ({ path, oldText: '', newText: 'x' }))
    const edit = permission({ toolTitle: 'Edit', toolKind: 'edit', detail: { ...withInput({}), diffs } })
    const command = permission({ detail: withInput({ command: 'npm test' }) })
    // This permission answers another one, which it carries in `targetPermission`. Its subject has
    // to be that of the carried command, not the name of the tool.
    const answer = permission({
      toolTitle: 'respond_thread_permission',
      toolKind: 'other',
      detail: { ...withInput({ threadId: 't' }), targetPermission: command } as never,
    })
    expect([edit, command, answer].map(one => permissionSubject(one, '/code'))).toEqual([
      'src/a.js and 1 more',
      'npm test',
      'npm test',
    ])
  })
})

test('a plan is named by its heading, and steps inside code blocks are not counted', () => {
  // The heading and the step inside the fence must be skipped. Of the rest, `1) one` and `+ two`
  // make the two steps, while the indented `- part` belongs to the first. The closing `##` isn't
  // part of the title.
  const plan = 'Some words\n```\n# no\n1. no\n```\n## The plan ##\n1) one\n  - part\n+ two'
  expect([planTitle(plan), planStepsText(plan)]).toEqual(['The plan', '2 steps'])
  // Without a heading, the title comes from the first line, stripped of its quote and list marks.
  // Text without steps gives undefined rather than a count of zero.
  expect([planTitle('> - 1. First'), planStepsText('text')]).toEqual(['First', undefined])
})

test('answers are validated by type, and a free-text answer replaces the choice', () => {
  // `age` breaks the rule for integers although it is above the minimum. `color` has no answer of
  // its own, but `other` refers to it and is filled in.
  const request: PendingQuestion = {
    toolId: 'q',
    requestId: 'q',
    source: 'tool',
    message: null,
    questions: [
      { id: 'age', question: 'Age', type: 'integer' as 'number', min: 1 },
      { id: 'color', question: 'Colour', options: [{ label: 'red' }] },
      { id: 'other', question: 'Other', customAnswerFor: 'color', description: 'Type instead of choosing' },
    ],
    answers: { age: 3.5, other: 'green' },
  }
  const rows = listAskUserRows([request])
  // Three questions make two rows, because `other` becomes the free-text field of `color`.
  expect(rows).toHaveLength(2)
  // There is no `Required` for `color`, since its free-text field has an answer.
  expect([...askUserErrors(rows, () => true).values()]).toEqual(['Enter a whole number'])
  // The words `instead of` in the description make the two fields exclusive, so choosing `red`
  // resets `other` to null.
  expect(setAskUserAnswer(rows[1]!, request.questions[1]!, 'red')).toMatchObject({
    color: 'red',
    other: null,
  })
})
