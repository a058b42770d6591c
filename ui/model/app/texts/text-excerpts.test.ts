/*
 * Checks that toPlainExcerpt removes emphasis and code marks but keeps underscores within a name.
 */
import { expect, test } from 'vitest'
import { toPlainExcerpt } from './text-excerpts.ts'

test('an excerpt has no emphasis, but names with underscores as they are', () => {
  expect(toPlainExcerpt('**Done:** _größe_max_ now calls `read_file`, __not__ the other.')).toBe(
    'Done: größe_max now calls read_file, not the other.',
  )
})
