/*
 * Checks that references and names get code marks, while mail addresses and text already in code
 * stay as they are.
 */
import { expect, test } from 'vitest'
import { neutralize } from './open-task-pull.ts'

test.each([
  ['Fixes #3 for @ann', '`Fixes #3` for `@ann`'],
  ['see acme/app#12, mail a@b.test', 'see `acme/app#12`, mail a@b.test'],
  ['`#3` stays, and so does\n```\n@x #4\n```', '`#3` stays, and so does\n```\n@x #4\n```'],
])('%j closes no issue and mentions nobody', (text, harmless) => {
  expect(neutralize(text)).toBe(harmless)
})
