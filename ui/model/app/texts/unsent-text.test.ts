/*
 * Checks mergeWritten against a table whose rows hold the common start, the two texts edited from
 * it and the expected result.
 */
import { expect, test } from 'vitest'
import { mergeWritten } from './unsent-text.ts'

// In the last row one side adds an `a` at 2 and the other removes the one from 1 to 2. These
// ranges only touch, so both changes apply and `aa` remains.
test.each([
  ['Fix carts', 'Fix all carts', 'Fix carts and prices', 'Fix all carts and prices'],
  ['Fix carts', 'Fix carts and prices', 'Fix all carts', 'Fix all carts and prices'],
  ['Fix ', 'Fix carts', 'Fix prices', 'Fix carts\n\nprices'],
  ['Fix carts ', 'Fix carts \n\nprices', 'Fix carts f', 'Fix carts f\n\nprices'],
  ['Fix carts', 'Fix carts f', 'Fix carts\n\nprices', 'Fix carts f\n\nprices'],
  ['', 'Fix carts', 'Fix carts and prices', 'Fix carts and prices'],
  ['Fix carts', '', 'Fix carts\n\nMend prices', 'Mend prices'],
  ['Fix carts', 'Mend all', 'Fix prices', 'Mend all\n\nFix prices'],
  ['aa', 'aaa', 'a', 'aa'],
])('merging "%s" with "%s" and "%s" gives "%s"', (before, stands, written, merged) => {
  expect(mergeWritten(before, stands, written)).toBe(merged)
})
