/*
 * Prints one plan as text, edits that text in various ways and checks the plan that is read back.
 */
import { expect, test } from 'vitest'
import { parsePlanText, planText } from './plan-text.ts'

const plan = {
  markdown: 'Move the *prices*.\n\n## Risks\n\n1. None',
  workstreams: [
    { title: 'New table', scope: 'with an index', files: ['db/a.sql', 'db/b.sql'] },
    { title: 'Drop the old table', files: [] },
  ],
}
/**
 * The cases alter this printed text, so they rely on its exact item lines, such as "2. Drop the
 * old table".
 */
const text = planText(plan)
const [first, second] = plan.workstreams

// The second workstream has no scope, so a plain line after it becomes its scope, and the blank
// line between is skipped.
test.each([
  ['the unchanged text', text, plan],
  ['a deleted workstream', text.replace('\n2. Drop the old table', ''), { ...plan, workstreams: [first] }],
  ['a new one', `${text}\n- Docs`, { ...plan, workstreams: [first, second, { title: 'Docs', files: [] }] }],
  [
    'more about the last one',
    `${text}\n\nBut keep a copy.`,
    { ...plan, workstreams: [first, { ...second, scope: 'But keep a copy.' }] },
  ],
  ['no list', 'Only text', { markdown: 'Only text', workstreams: [] }],
  [
    'words around the list',
    '## Workstreams\nIn turn:\n1. A\n# End',
    { markdown: 'In turn:\n# End', workstreams: [{ title: 'A', files: [] }] },
  ],
])('reads an edited plan with %s', (_, edited, expected) => {
  expect(parsePlanText(edited)).toEqual(expected)
})
