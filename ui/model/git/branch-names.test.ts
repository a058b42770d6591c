/*
 * Checks `findNameFault` with names that pass and names that fail, and the wording of one fault.
 */
import { expect, test } from 'vitest'
import { findNameFault } from './branch-names.ts'

test('findNameFault refuses the names that git refuses', () => {
  const good = ['fix', 'fix/cart-2', 'über', 'a.b', 'a@b', 'v1.0', 'locked']
  const bad = ['order total', 'a..b', '-a', '/a', 'a/', 'a//b', '.a', 'a/.b', 'a.', 'a.lock', 'a.lock/b']
  const worse = ['@', 'HEAD', 'a@{1}', 'a~1', 'a^', 'a:b', 'a?', 'a*', 'a[b', 'a\\b']
  // A good name that is refused breaks the equality, as does a bad one that is accepted.
  expect([...good, ...bad, ...worse].filter(name => !findNameFault(name, 'branch'))).toEqual(good)
  expect(findNameFault('order total', 'branch')).toBe("The name of a branch can't contain a space.")
})
