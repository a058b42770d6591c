import { expect, test } from 'vitest'
import { createUploadPlaceholder } from '../pull-requests/upload-placeholders.ts'
import { normalizePaneDrafts } from './pane-drafts.ts'

test('a text comes back without the files that were on their way to the forge', () => {
  const waiting = createUploadPlaceholder('a.png')
  const anchor = { path: 'a.ts', line: 3, side: 'RIGHT' }
  const draft = (path: string[], value: unknown) => ({ paneId: 'p', path, value })
  const stored = [
    draft(['pull-request-conversation', 'body'], `See\n${waiting}\nbelow`),
    draft(['pull-request', 'review-input', 'composer'], { anchor, body: `Why?\n${waiting}` }),
    draft(['pull-request', 'review-input', 'replies'], [[5, `${waiting}\nYes`]]),
    draft(['pull-request-review-summary'], waiting),
  ]
  expect(normalizePaneDrafts(stored).map(({ value }) => value)).toEqual([
    'See\nbelow',
    { anchor, body: 'Why?\n' },
    [[5, 'Yes']],
  ])
})
