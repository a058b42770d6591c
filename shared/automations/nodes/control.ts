/*
 * Defines the nodes that steer a run: setting a variable, branching on a condition and looping
 * over items. Branch and loop have named outputs, which edges refer to by `sourceHandle`. The name
 * "each" is also used by forEachBodyNodes to find the nodes of a loop, so renaming it only here
 * would leave the loop without a body. The operators come from CONDITION_OPERATORS, which decides
 * both the choices and whether a right side is needed.
 */
import { CONDITION_OPERATORS } from '../../automation-templates.ts'
import { defineNodes, isBlank } from './define-nodes.ts'
import { is, type NodeValues, number, offCheck, OPTIONAL, select, text, variable } from './field.ts'
import { clamped, namedBy, oneOf, orTemplate } from './rules.ts'

/**
 * Used twice by the concurrency field: spread into its options and passed to its rule, so that
 * both have the same limits.
 */
export const FOR_EACH_CONCURRENCY = { min: 1, max: 16, fallback: 2 } as const

/**
 * Undefined if the data holds an operator that isn't in the list. Both uses below must allow for
 * that.
 */
const operatorOf = ({ conditionOp }: NodeValues) =>
  CONDITION_OPERATORS.find(({ value }) => value === conditionOp)

export const controlNodes = defineNodes({
  setVariableAction: {
    label: 'Set variable',
    icon: 'variable',
    description: 'Write a value to a named run variable. Supports {{var}} templates.',
    changesNothing: true,
    fields: {
      name: variable('Variable name', {
        placeholder: 'e.g. result',
        help: 'Letters, digits, underscores. Other nodes read it via {{ name }}.',
        missing: 'Set-variable action has no variable name.',
      }),
      value: text('Value', {
        rows: 3,
        placeholder: 'Hello {{ name }}',
        help: "Plain text or {{ expression }}, e.g. {{ currentProject.aiThreads.filter(t, t.status == 'idle') }}.",
      }),
    },
    gives: { name: 'Set variable' },
  },
  branchAction: {
    label: 'Branch',
    icon: 'split',
    description: 'Branch the flow into "true" / "false" outputs based on a condition.',
    changesNothing: true,
    outputs: ['true', 'false'],
    fields: {
      conditionLeft: text('Left', {
        expression: is('conditionOp', 'expression'),
        looksInside: true,
        placeholder: '{{ result.severity }}',
        help: 'Plain text or {{ expression }}. The Expression operator takes a CEL expression, with or without {{ }}.',
        missing: 'Branch is missing the left-hand operand.',
      }),
      conditionOp: select('Operator', CONDITION_OPERATORS, {
        rule: oneOf(
          CONDITION_OPERATORS.map(({ value }) => value),
          'truthy',
        ),
      }),
      conditionRight: text('Right', {
        looksInside: true,
        placeholder: 'real',
        help: 'Plain text or {{ expression }}.',
        // An unknown operator also shows the field, since only a truthy `unary` hides it.
        shown: data => !operatorOf(data)?.unary,
      }),
    },
    checks: [
      {
        field: 'conditionRight',
        // A function, because the text names the operator chosen in the node.
        message: ({ conditionOp }) => `Branch op "${String(conditionOp)}" requires a right-hand operand.`,
        // Compares with false exactly. For an unknown operator the left side is undefined, so a
        // blank right side isn't reported, while `!operatorOf(data)?.unary` would report it.
        fails: data => operatorOf(data)?.unary === false && isBlank(data.conditionRight),
      },
    ],
  },
  forEachAction: {
    label: 'For each',
    icon: 'repeat',
    description:
      'Run the nodes after Each once per array item, several at a time, then continue from Done with every result.',
    changesNothing: true,
    outputs: ['each', 'done'],
    fields: {
      items: text('Items', {
        placeholder: '{{ items }}',
        help: 'A JSON array, or {{ expression }} returning a list, e.g. {{ currentProject.aiThreads }}.',
        missing: 'For each is missing the items to iterate over.',
      }),
      itemVariable: variable('Item variable', {
        rule: namedBy('item'),
        placeholder: 'e.g. item',
        missing: 'For each is missing the item variable.',
      }),
      indexVariable: variable('Index variable', {
        rule: namedBy(''),
        hint: OPTIONAL,
        placeholder: 'e.g. index',
      }),
      concurrency: number('Concurrency', {
        ...FOR_EACH_CONCURRENCY,
        step: 1,
        help: 'Items take turns if their steps run commands or change files in the same folder.',
        rule: orTemplate(
          clamped(FOR_EACH_CONCURRENCY.fallback, FOR_EACH_CONCURRENCY.min, FOR_EACH_CONCURRENCY.max),
        ),
      }),
      resultVariable: variable('Result variable', { rule: namedBy('results'), placeholder: 'e.g. results' }),
      failFast: offCheck('Stop on first failure'),
    },
    gives: {
      itemVariable: 'For each item',
      indexVariable: 'For each index',
      resultVariable: 'For each results',
    },
  },
})
