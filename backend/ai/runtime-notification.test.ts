/*
 * Checks which body resolveNotification gives for plain event objects, where a null result is read
 * as undefined. One test sets a project's override against the global settings, the other follows
 * a finished turn through the states of a goal.
 */
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import type { Project } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { resolveNotification } from './runtime-notification.ts'

test('a project has its own rules for its threads, also for those in its worktrees', () => {
  const projects = [{ id: 'shop', path: '/shop' }] as Project[]
  const ai = { sessionComplete: true, permissionRequest: true, error: false }
  const settings = {
    aiNotifyOnSessionComplete: false,
    notifications: { projectOverrides: { shop: { enabled: true, ai } } },
  } as unknown as AppSettings
  // The event has the fields of several kinds at once, so that one helper serves all cases.
  const tell = (kind: string, cwd: string, projectRootPath: string | null = null) =>
    resolveNotification(settings, projects, { title: 'Prices', snippet: null, cwd, projectRootPath }, {
      kind,
      message: 'Out of memory',
      questions: [{ question: 'Which color?' }],
    } as AiSessionEvent)?.body
  expect(tell('done', '/shop/api')).toBe('Finished')
  // The folder lies outside the project, so only the root path can lead to its rules.
  expect(tell('done', '/trees/blue', '/shop')).toBe('Finished')
  expect(tell('question-request', '/shop')).toBe('Asks you: Which color?')
  expect(tell('error', '/shop')).toBeUndefined()
  expect(tell('done', '/elsewhere')).toBeUndefined()
  // Without a project the global settings count. The one for errors isn't set, which counts as
  // wanted.
  expect(tell('error', '/elsewhere')).toBe('Out of memory')
})

test.each([
  ['active', undefined],
  ['blocked', 'Needs you for its goal: Which key?'],
  ['completed', 'Finished'],
] as const)('a turn for a goal that is %s then tells: %s', (status, told) => {
  // The detail is preferred to the objective, so the blocked case tells "Which key?".
  const goal = { id: 'g', objective: 'All prices', status, detail: 'Which key?' }
  const thread = { title: 'Prices', snippet: null, cwd: '/shop', projectRootPath: null }
  expect(resolveNotification({}, [], thread, { kind: 'done', reason: 'end_turn' }, goal)?.body).toBe(told)
})
