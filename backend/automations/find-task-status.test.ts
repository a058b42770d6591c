import { expect, it } from 'vitest'
import { findTaskStatus } from './find-task-status.ts'

it.each([
  ['humanReview', 'humanReview'],
  ['Human review', 'humanReview'],
  [' AI Reviewing ', 'aiReviewing'],
  ['done', 'done'],
  ['review', undefined],
])('the column "%s" is %s', (text, id) => expect(findTaskStatus(text)?.id).toBe(id))
