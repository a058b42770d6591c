/*
 * Runs a flat list of debug steps through the tree builder and compares a condensed drawing of the
 * result. The one scenario covers a nested loop, iterations that arrive out of order, and statuses
 * that rise from inner steps to the iterations around them.
 */
import type { AutomationDebugStep } from '@shared/automations/records.ts'
import { expect, test } from 'vitest'
import { buildDebugStepTree, type DebugStepTreeNode } from './debug-step-tree.ts'

/**
 * The label decides the node type: one that starts with "loop" becomes a `forEachAction`, the type
 * the builder accepts as a parent.
 */
const step = (label: string, iterationPath = '', status = 'succeeded') =>
  ({
    stepId: label,
    label,
    iterationPath,
    status,
    nodeType: label.startsWith('loop') ? 'forEachAction' : 'runShellCommandAction',
  }) as AutomationDebugStep
/**
 * A node without iterations is drawn as its bare label, so a loop with no steps inside would look
 * like a plain step.
 */
const draw = (nodes: DebugStepTreeNode[]): unknown[] =>
  nodes.map(({ iterations, step: { label } }) =>
    iterations.length
      ? { [label]: iterations.map(one => [one.index, one.status, ...draw(one.nodes)]) }
      : label,
  )

test('steps of a loop are sorted by iteration, whichever came first', () => {
  const steps = [
    step('start'),
    step('loop'),
    step('b', '1', 'failed'),
    step('a', '0'),
    step('loop inside', '1'),
    step('deep', '1.0', 'running'),
    step('b2', '1'),
    step('end'),
  ]
  // The path "1.0" puts `deep` in iteration 0 of the loop that itself ran in iteration 1.
  const inside = { 'loop inside': [[0, 'running', 'deep']] }
  expect(draw(buildDebugStepTree(steps))).toEqual([
    'start',
    {
      loop: [
        [0, 'succeeded', 'a'],
        [1, 'failed', 'b', inside, 'b2'],
      ],
    },
    'end',
  ])
})
