/*
 * Checks which changes of a task lead to a notification, and how the settings of the app and of a
 * project decide that. Each case compares a task at work with a later state of it.
 */
import type { Task } from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { expect, test } from 'vitest'
import { resolveTaskNotification } from './task-notification.ts'

/**
 * Sets only the fields that the notification reads, hence the cast. Further fields go into the
 * workflow and replace the nulls there.
 */
const task = (state: string, { status = 'implementing', step = 'implementation', ...more } = {}): Task =>
  ({
    number: 7,
    title: 'Prices',
    projectId: 'shop',
    status,
    workflow: { state, step, reason: null, error: null, ...more },
  }) as unknown as Task
const working = task('running')

test.each([
  [task('awaitingInput'), 'Needs your input'],
  [task('error', { error: 'No agent' } as object), 'No agent'],
  [task('idle', { reason: 'proposalPending' } as object), 'Slice plan waiting'],
  [task('idle', { status: 'humanReview' }), 'Ready for human review'],
  [task('idle', { status: 'aiReviewing' }), undefined],
  [task('stopped'), undefined],
])('a task notifies the person once, and only if they are needed', (now, body) => {
  expect(resolveTaskNotification({}, working, now)?.body).toBe(body)
  // With the same task before and after, nothing is new, so a state that lasts isn't reported
  // again.
  expect(resolveTaskNotification({}, now, now)).toBeNull()
})

test('the notification settings of a project apply to its tasks', () => {
  const rules = (tasks: object, own: object) =>
    ({ notifications: { tasks, projectOverrides: { shop: own } } }) as unknown as AppSettings
  const ready = task('idle', { status: 'humanReview' })
  const tell = (settings: AppSettings) => resolveTaskNotification(settings, working, ready)?.body
  // The project's own rules are off, so the general ones apply: review is silenced, which leaves
  // the finished step.
  expect(tell(rules({ humanReview: false, stepFinished: true }, { enabled: false }))).toBe('Step finished')
  expect(tell(rules({}, { enabled: true, tasks: { humanReview: false } }))).toBeUndefined()
})
