import { expect, test } from 'vitest'
import { isPullRequestAddress } from './pane-open-links.ts'

test.each([
  ['https://github.com/ann/shop/pull/7', true],
  ['https://gitlab.com/ann/web/shop/-/merge_requests/7/diffs', true],
  ['https://codeberg.org/ann/shop/pulls/7#issuecomment-1', true],
  ['https://bitbucket.org/ann/shop/pull-requests/7', true],
  ['https://dev.azure.com/ann/web/_git/shop/pullrequest/7', true],
  ['https://github.com/ann/shop/issues/7', false],
])('%s opens in a pane: %s', (address, isOne) => expect(isPullRequestAddress(address)).toBe(isOne))
