/*
 * Runs decideDelivery on a table of situations and compares what it returns. A row names only the
 * facts that differ from an idle thread, so it shows which of them decide the outcome.
 */
import { FAILED } from '@shared/ai/held-prompts.ts'
import { expect, test } from 'vitest'
import { BUDGET_SPENT } from '../../ai-usage/budgets.ts'
import { type Arrival, decideDelivery, type Delivery } from './decide-delivery.ts'

/**
 * No rule applies to these facts, so decideDelivery gets to its last line and returns 'begin'.
 */
const idle: Arrival = {
  policy: undefined,
  isFromOthers: false,
  refusal: undefined,
  hasFailed: false,
  state: 'rests',
  isBudgetSpent: false,
  hasQueue: false,
}
/**
 * Some rows set facts for two rules at once, which pins their order: the last row has a running
 * turn and 'interrupt', but the refusal is checked first.
 */
const CASES: [what: string, facts: Partial<Arrival>, Delivery][] = [
  ['to an idle thread', {}, 'begin'],
  ['after a failure', { hasFailed: true }, 'begin'],
  ['written for a turn that failed meanwhile', { hasFailed: true, policy: 'queue' }, { heldBy: FAILED }],
  ['behind prompts that wait', { hasQueue: true }, 'queue'],
  ['that answers a question', { state: 'asks', hasQueue: true }, 'begin'],
  ['queued behind a question', { state: 'asks', policy: 'queue' }, 'wait'],
  ['from an agent, behind a question', { state: 'asks', isFromOthers: true }, 'wait'],
  ['while a turn runs', { state: 'works', policy: 'steer' }, 'wait'],
  ['that interrupts a turn', { state: 'works', policy: 'interrupt' }, 'interrupt'],
  ['from the person over the budget', { isBudgetSpent: true }, 'begin'],
  ['from an agent over the budget', { isBudgetSpent: true, isFromOthers: true }, { heldBy: BUDGET_SPENT }],
  ['that the person has to allow', { refusal: 'no', state: 'works', policy: 'interrupt' }, { heldBy: 'no' }],
]
test.each(CASES)('a prompt %s', (_, facts, delivery) => {
  expect(decideDelivery({ ...idle, ...facts })).toEqual(delivery)
})
