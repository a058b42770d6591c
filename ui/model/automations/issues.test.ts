/*
 * Runs three node checks over small sample nodes and compares the names of the fields they report.
 */
import { expect, test } from 'vitest'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import {
  type AutomationIssue,
  checkCronTrigger,
  checkReservedOutputVariables,
  checkStructuredOutputSchema,
} from './issues.ts'

// The padded " env " shows that names are trimmed before the comparison. "run" is reported for the
// prompt node but not for `readFileAction`, where `sessionVariable` is not an output field. A
// blank cron passes here, as emptiness is not this check's concern.
test.each<[AutomationNodeType, Record<string, string>, string | undefined]>([
  ['readFileAction', { outputVariable: ' env ' }, 'outputVariable'],
  ['readFileAction', { outputVariable: 'environment', sessionVariable: 'run' }, undefined],
  ['runAiPromptAction', { sessionVariable: 'run' }, 'sessionVariable'],
  ['cronTrigger', { cron: '0 9 * *' }, 'cron'],
  ['cronTrigger', { cron: ' ' }, undefined],
  ['runAiStructuredOutputAction', { schema: '{' }, 'schema'],
  ['runAiStructuredOutputAction', { schema: '{}' }, undefined],
])('%s with %o has an issue with %s', (type, data, field) => {
  const issues: AutomationIssue[] = []
  for (const check of [checkReservedOutputVariables, checkCronTrigger, checkStructuredOutputSchema])
    check({ id: 'n', type, data }, issues)
  // Exactly one issue is allowed per row, so a second check that also reported something would
  // fail the test.
  expect(issues.map(issue => issue.field)).toEqual(field ? [field] : [])
})
