import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { KnownError, toErrorMessage } from '@shared/errors.ts'
import { conversationKey, diffCommentKey } from '@shared/pull-requests/unsent-comments.ts'
import type { ReviewVerdict } from '@shared/pull-requests/reviews.ts'
import { afterEach, expect, test, vi } from 'vitest'
import type { Backend } from '../service.ts'
import { createCommentDrafts } from './comment-drafts.ts'
import type { PullReader } from './pull-reader.ts'

const repo = { forge: 'github', instance: 'github.com', repoFullName: 'acme/app' }
const of = { cwd: '/app', repoFullName: 'acme/app', number: 1 }
const pullId = pullRequestId(of)
// An earlier version stored plain texts.
const store = () => new Map<string, unknown>([['unanswered-comments', ['["/app","Done"]']]])
function open(stored = store()) {
  const documents = {
    get: (_: string, id: string) => stored.get(id),
    put: (_: string, id: string, body: unknown) => stored.set(id, body),
    list: () => [],
  }
  const backend = { database: { documents }, emit() {} } as unknown as Backend
  return createCommentDrafts(backend, { findPull: () => Promise.resolve({ repo }) } as unknown as PullReader)
}
type Send = (drafts: ReturnType<typeof open>, request: () => Promise<string>) => Promise<string>

const reply =
  (thread: number, body: string): Send =>
  (drafts, request) =>
    drafts.post({ ...of, keyOf: id => diffCommentKey(id, pullId, thread), body }, request)
const comment =
  (commitId: string, line: number, body: string): Send =>
  (drafts, request) =>
    drafts.post(
      { ...of, keyOf: id => diffCommentKey(id, pullId, 'a.ts', 'RIGHT', line), body, commitId },
      request,
    )
const review =
  (event: ReviewVerdict, commitId: string, line = 0, ...bodies: string[]): Send =>
  (drafts, request) => {
    const comments = bodies.map((body, i) => ({
      path: 'a.ts',
      side: 'RIGHT' as const,
      line: line + i,
      body,
    }))
    return drafts.postReview(of, { event, body: null, comments, commitId }, request)
  }

const answer = () => Promise.resolve('done')
const loseAnswer = () => Promise.reject(new KnownError('No answer', 'unanswered'))

test.each<[what: string, first: Send, next: Send, outcome: string]>([
  ['the same reply', reply(1, 'Done'), reply(1, 'Done'), 'This comment was'],
  ['the same reply to another thread', reply(1, 'Done'), reply(2, 'Done'), 'done'],
  ['the same words on another line', comment('a', 5, 'Typo'), comment('a', 9, 'Typo'), 'done'],
  ['a comment moved by new commits', comment('a', 5, 'Typo'), comment('b', 9, 'Typo'), 'This comment was'],
  [
    'a review that now has the comment',
    comment('a', 5, 'Typo'),
    review('comment', 'a', 4, 'So?', 'Typo'),
    'A part of this review was',
  ],
  [
    'the same comments with another verdict',
    review('comment', 'a', 5, 'Typo'),
    review('approve', 'b', 6, 'Typo'),
    'A part of this review was',
  ],
  ['an approval of new commits', review('approve', 'a'), review('approve', 'b'), 'done'],
])('after a lost answer, the person is asked about %s only if it may appear twice', async (...given) => {
  const [, first, next, outcome] = given
  const drafts = open()
  await expect(first(drafts, loseAnswer)).rejects.toThrow('No answer')
  expect(await next(drafts, answer).catch(toErrorMessage)).toContain(outcome)
})

afterEach(() => void vi.useRealTimers())
test('a lost answer is forgotten after a day, and an approval that was answered is repeated only after a question', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const drafts = open()
  await expect(reply(1, 'Done')(drafts, loseAnswer)).rejects.toThrow('No answer')
  vi.setSystemTime(Date.now() + 25 * 60 * 60_000)
  expect(await reply(1, 'Done')(drafts, answer)).toBe('done')

  const approve = () => review('approve', 'a')(drafts, answer)
  await approve()
  await expect(approve()).rejects.toThrow('This review was already sent to GitHub')
  await approve()
  await review('requestChanges', 'a')(drafts, answer)
  await approve()
})

test('after an answered review, its texts are sent with another verdict only after a question, and about new commits without', async () => {
  const stored = store()
  await review('comment', 'a', 5, 'Good')(open(stored), answer)
  // The backend was restarted, and the page still shows the comment as unsent.
  const approve = (commitId: string) => review('approve', commitId, 5, 'Good')(open(stored), answer)
  await expect(approve('a')).rejects.toThrow('A part of this review was already sent')
  await approve('a')
  await approve('b')
})

test('comments in the diff are kept apart from the record that earlier versions clear of them', () => {
  const stored = store()
  const { handlers } = open(stored)
  const [line, talk] = [diffCommentKey('p', pullId, 'a.ts', 'RIGHT', 5), conversationKey('p', 'acme/app', 1)]
  for (const key of [line, talk])
    handlers.update_pull_request_comment_draft({ key, text: 'Half a', over: '' })
  expect(stored.get('comment-drafts')).toEqual({ [talk]: 'Half a' })
  expect(handlers.list_pull_request_comment_drafts()).toEqual({ [talk]: 'Half a', [line]: 'Half a' })
})
