import { expect, test } from 'vitest'
import { pullRequestId, readPullRequestId } from './pull-request-id.ts'

test.each([
  { repoFullName: 'ann/shop', number: 7 },
  { forge: 'gitlab', instance: 'firm.test/git', repoFullName: 'team/tools/shop', number: 7 },
])('the id of %o contains its whole name', name => {
  expect(readPullRequestId(pullRequestId(name))).toEqual(name)
})
