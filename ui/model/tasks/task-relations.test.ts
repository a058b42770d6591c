/*
 * Checks when a task counts as over, with a table of status roles and sub-task counts, given as
 * total and then done.
 */
import type { Task, TaskStatus } from '@shared/contract/task-records.ts'
import { expect, test } from 'vitest'
import { isTaskOver } from './task-relations.ts'

test.each([
  ['a completed task', 'done', [0, 0], true],
  ['a heading whose sub-tasks are all done', 'backlog', [2, 2], true],
  ['a heading with an open sub-task', 'backlog', [2, 1], false],
  ['a task that goes on after its sub-tasks', 'aiReviewing', [2, 2], false],
  ['a task without sub-tasks', 'backlog', [0, 0], false],
] as const)('tells if work is over: %s', (_, status, [childTotal, childDone], isOver) => {
  // The board has just the task's status, with its role as id, so one word sets both.
  const statuses = [{ id: status, role: status }] as TaskStatus[]
  expect(isTaskOver({ status, facts: { childDone, childTotal } } as Task, statuses)).toBe(isOver)
})
