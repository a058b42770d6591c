/*
 * Checks that backslashes separate folders in patterns and paths alike, and that the pattern is
 * returned as it was written.
 */
import { expect, test } from 'vitest'
import { createProtection } from './matches-pattern.ts'

test.each([
  [String.raw`C:\Users\Ana Maria\keys\**`, String.raw`C:\Users\Ana Maria\keys\own\id.pem`],
  [String.raw`keys\*.pem`, String.raw`D:\shop\keys\id.pem`],
])('%s, as Windows writes paths, protects %s', (pattern, path) => {
  expect(createProtection([pattern])(path)).toBe(pattern)
})
