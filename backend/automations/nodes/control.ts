/*
 * Decides which way a run takes at a branch, and stores a value under a variable name. A branch
 * fills its operands, compares them by the operator chosen in the node, and returns the result
 * both as output and as the name of the way to follow. Comparisons work on formatted text, except
 * that ordering prefers numbers and truthiness has its own rules.
 */
import type { controlNodes as known } from '@shared/automations/nodes/control.ts'
import type { CONDITION_OPERATORS } from '@shared/automation-templates.ts'
import { evaluateExpression, formatValue } from '../expressions.ts'
import { fieldText, filledValue, type StepsOf } from '../run-context.ts'

type Steps = StepsOf<typeof known>

type Operator = (typeof CONDITION_OPERATORS)[number]['value']
/**
 * Number('') and Number(null) would be 0, so both become NaN here and an empty operand doesn't
 * count as zero.
 */
const number = (value: unknown) => (value === '' || value === null ? NaN : Number(value))
/**
 * Compares as numbers when both sides are numeric, otherwise as text: '10' is greater than '9',
 * although it sorts before it as text.
 */
function isGreater(left: unknown, right: unknown): boolean {
  const [a, b] = [number(left), number(right)]
  return Number.isNaN(a) || Number.isNaN(b) ? formatValue(left) > formatValue(right) : a > b
}
/**
 * Filled fields may hold text, so the words 'false', '0' and 'null' count as false, and so does an
 * empty array.
 */
const isTruthy = (value: unknown) => {
  const isNothing = Array.isArray(value) && !value.length
  return Boolean(value) && !isNothing && value !== 'false' && value !== '0' && value !== 'null'
}
const exists = (value: unknown) => value !== undefined && value !== null && value !== ''
const CONDITIONS: Readonly<
  Record<Exclude<Operator, 'expression'>, (left: unknown, right: unknown) => boolean>
> = {
  equals: (left, right) => formatValue(left) === formatValue(right),
  notEquals: (left, right) => formatValue(left) !== formatValue(right),
  // A list contains an item only if the whole item matches; text matches on any part of it.
  contains: (left, right) =>
    Array.isArray(left)
      ? left.some(item => formatValue(item) === formatValue(right))
      : formatValue(left).includes(formatValue(right)),
  startsWith: (left, right) => formatValue(left).startsWith(formatValue(right)),
  endsWith: (left, right) => formatValue(left).endsWith(formatValue(right)),
  greaterThan: isGreater,
  lessThan: (left, right) => isGreater(right, left),
  exists,
  notExists: left => !exists(left),
  truthy: isTruthy,
  falsy: left => !isTruthy(left),
}

const branch: Steps['branchAction'] = context => {
  const operator = context.node.data.conditionOp as Operator
  const source = fieldText(context, 'conditionLeft')
  // An expression without {{ is evaluated as a whole; with {{ it is filled like other fields and
  // the result is tested.
  const isBare = operator === 'expression' && !source.includes('{{')
  const operand = (field: 'conditionLeft' | 'conditionRight') => {
    const value = filledValue(context, field)
    // The output of a command ends with a line break, which nobody means to compare.
    return typeof value === 'string' ? value.replace(/[\r\n]+$/, '') : value
  }
  const left = isBare ? evaluateExpression(source, context.scope()) : operand('conditionLeft')
  const holds =
    operator === 'expression' ? isTruthy(left) : CONDITIONS[operator](left, operand('conditionRight'))
  // The way is the text 'true' or 'false'.
  return { output: holds, way: String(holds) }
}

export const controlNodes: Steps = {
  branchAction: branch,
  setVariableAction(context) {
    const value = filledValue(context, 'value')
    context.set(context.node.data.name, value)
    return { output: value }
  },
}
