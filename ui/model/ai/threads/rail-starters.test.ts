/*
 * Checks which prompts are suggested for the kind of the active pane, its failure state and a
 * missing project. A helper fills in the usual options and reduces each suggestion to a string, so
 * the cases compare labels only.
 */
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { expect, test } from 'vitest'
import { buildRailStarters } from './rail-starters.ts'

test('suggested prompts depend on the active pane', () => {
  const offer = (binding: object | null, more: { projectId?: null; hasFailed?: true; paneLabel?: '' } = {}) =>
    buildRailStarters({
      projectId: 'shop',
      binding: binding as PaneBinding | null,
      paneLabel: 'dev',
      hasFailed: false,
      ...more,
    }).map(({ label, orvo }) => (orvo ? `@orvo ${label}` : label))
  const script = { kind: 'script', scriptId: 's' }
  const task = { kind: 'task', label: '#3 Mend it' }
  // Without a project the binding is ignored: even a script pane gets the general prompts.
  expect(offer(script, { projectId: null })).toHaveLength(4)
  expect(offer(null)).toEqual([])
  expect(offer(script)).toEqual([])
  expect(offer(script, { hasFailed: true })).toEqual(['Explain the failure in dev'])
  expect(offer(script, { hasFailed: true, paneLabel: '' })).toEqual(['Explain the failure in the terminal'])
  expect(offer({ ...task, taskId: 't' })).toEqual(['@orvo Start #3 Mend it in a new worktree'])
  expect(offer({ ...task, taskId: null })).toEqual([])
  expect(offer({ kind: 'pullRequest', number: 7 })).toEqual(['Summarize unresolved comments on #7'])
  expect(offer({ kind: 'pullRequest', forge: 'gitlab', number: 7 })).toEqual([
    'Summarize unresolved comments on !7',
  ])
})
