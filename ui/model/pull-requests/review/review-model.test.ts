import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { describe, expect, it } from 'vitest'
import type { DiffFile } from '../../git/diff-types.ts'
import { addComposerSummary, buildLineThreadSummaries, listThreadStops } from './line-thread-summaries.ts'
import { extendReviewAnchor, isReorderOnly, threadRevealTarget } from './review-anchors.ts'
import {
  canSubmitReview,
  discardedReviewDescription,
  draftCommentKey,
  sanitizeReviewDrafts,
} from './review-drafts.ts'
import { buildThreadActionTarget, buildThreadMenuItems } from './thread-actions.ts'
import { formatThreadLocation, formatThreadPath } from './thread-texts.ts'
import {
  createUploadPlaceholder,
  hasUploadPlaceholder,
  insertOnOwnLines,
  replacePlaceholder,
  withoutUploadPlaceholders,
} from '../upload-placeholders.ts'

const file = (path: string, previousPath: string | null = null): DiffFile => ({
  path,
  previousPath,
  kind: 'modified',
  additions: 1,
  deletions: 1,
  binary: false,
})
/**
 * The only comment has the id 100 for thread 1, and its body has 7 characters and one line break.
 * Tests below rely on these values.
 */
const thread = (id: number, more: Partial<ReviewThread> = {}): ReviewThread => ({
  id,
  nodeId: `node-${id}`,
  path: 'src/new.ts',
  line: 10,
  side: 'RIGHT',
  outdated: false,
  isResolved: false,
  viewerCanResolve: true,
  comments: [
    {
      id: id * 100,
      body: 'one\ntwo',
      authorLogin: 'Ada',
      authorAvatarUrl: null,
      createdAt: '2026-01-01T00:00:00Z',
      htmlUrl: `https://forge.test/${id}`,
    },
  ],
  ...more,
})
const entriesOf = (...files: DiffFile[]) => files.map(known => ({ key: `key of ${known.path}`, file: known }))

describe('review anchors', () => {
  const click = { path: 'a.ts', side: 'new', line: 3, extend: true } as const
  it.each([
    ['lines up to a click with Shift', { ...click }, { line: 8, startLine: 3, startSide: 'RIGHT' }],
    ['a line of the other side', { ...click, side: 'old' }, { side: 'LEFT', line: 3 }],
    ['a line of another file', { ...click, path: 'b.ts' }, { path: 'b.ts', line: 3 }],
    ['a plain click', { ...click, extend: false }, { line: 3 }],
  ] as const)('extend to %s', (_, clicked, expected) => {
    const current = { path: 'a.ts', side: 'RIGHT', line: 8, startLine: 5, startSide: 'RIGHT' } as const
    // The expected fields override path and side. As toEqual compares whole objects, it also shows
    // that a single line has no startLine.
    expect(extendReviewAnchor(current, clicked)).toEqual({ path: 'a.ts', side: 'RIGHT', ...expected })
  })

  it('find a thread of a renamed file, and none for an outdated thread', () => {
    const entries = entriesOf(file('src/new.ts', 'src/old.ts'))
    // Combines two lenient matches: the path from before the rename, and the side in lower case.
    const moved = thread(1, { path: 'src/old.ts', side: 'left' as 'LEFT' })
    expect(threadRevealTarget(entries, moved)).toMatchObject({ fileKey: 'key of src/new.ts', side: 'old' })
    expect(threadRevealTarget(entries, { ...moved, outdated: true })).toBeNull()
  })
  it('isReorderOnly recognizes a list in another order', () => {
    // Each string is spread into one-letter keys. The pairs stand for the same order, another
    // order, an unknown key and a different length.
    const cases = [
      ['ab', 'ab'],
      ['ba', 'ab'],
      ['ac', 'ab'],
      ['a', 'ab'],
    ].map(lists => isReorderOnly([...lists[0]!], [...lists[1]!]))
    expect(cases).toEqual([false, true, false, false])
  })
})

describe('review threads', () => {
  const files = [file('src/new.ts', 'src/old.ts'), file('other.ts')]
  const pending = { path: 'other.ts', side: 'RIGHT', line: 4, body: 'wait' } as const

  it('are summarized by line, and the stops are sorted by file, line and side', () => {
    // Thread 2 uses the former path and still lands in the renamed file. Thread 4 is outdated and
    // thread 5 lies outside the diff, so neither gives a stop. Threads 1 and 7 share a line and
    // thus a stop.
    const threads = [
      thread(1),
      thread(2, { side: 'LEFT', path: 'src/old.ts' }),
      thread(3, { line: 2, isResolved: true }),
      thread(4, { outdated: true }),
      thread(5, { path: 'gone.ts' }),
      thread(6, { path: 'other.ts' }),
      thread(7),
    ]
    const summaries = buildLineThreadSummaries(files, threads, [pending])
    // A file's key joins the former and the current path; the former is empty if there was no
    // rename.
    const keys = ['src/old.ts:src/new.ts', ':other.ts']
    expect(listThreadStops(keys, summaries).map(({ threadIds }) => threadIds)).toEqual([
      [3],
      [2],
      [1, 7],
      [6],
    ])
    // Two bodies of 7 characters with one break each make 14 and 2, while their common author is
    // listed once.
    expect(summaries.get(keys[0]!)!.get('new:10')).toMatchObject({
      commentCount: 2,
      authorLogins: ['Ada'],
      bodyChars: 14,
      bodyBreaks: 2,
    })
    // This line has a draft but no thread, which is why it is missing from the stops above.
    expect(summaries.get(keys[1]!)!.get('new:4')).toMatchObject({ draftCount: 1, hasPendingDraft: true })
  })
  it('addComposerSummary leaves the given summaries unchanged', () => {
    const summaries = buildLineThreadSummaries(files, [], [pending])
    // The pending comment can serve as the anchor, since it has a path, side and line. Its draft
    // must survive next to the composer.
    const withComposer = addComposerSummary(summaries, files, pending)
    expect(withComposer.get(':other.ts')!.get('new:4')).toMatchObject({ draftCount: 1, hasComposer: true })
    expect(summaries.get(':other.ts')!.get('new:4')!.hasComposer).toBe(false)
  })
  it('are labelled with path, lines and side', () => {
    const texts = (more: Partial<ReviewThread>) => {
      const shown = thread(1, { path: 'a.ts', line: 12, ...more })
      return [formatThreadPath(shown), formatThreadLocation(shown)]
    }
    // A range needs a startLine that differs from the line; 12 to 12 is shown as one line.
    expect(texts({ startLine: 10, side: 'LEFT' })).toEqual(['a.ts:10-12', 'a.ts:10-12 (old)'])
    expect(texts({ startLine: 12 })).toEqual(['a.ts:12', 'a.ts:12 (new)'])
    expect(texts({ outdated: true, originalLine: 7 })).toEqual(['a.ts:7', 'a.ts:7'])
    expect(texts({ outdated: true })).toEqual(['a.ts', 'a.ts'])
    expect(texts({ line: null })).toEqual(['a.ts', 'a.ts'])
  })
  it('have a menu that depends on side, author and forge', () => {
    // Every action but deleting a comment is allowed here. The menu comes in groups, which are
    // flattened to compare labels alone.
    const labels = (...input: Parameters<typeof buildThreadActionTarget>) =>
      buildThreadMenuItems(buildThreadActionTarget(...input), { can: key => key !== 'threads.deleteComment' })
        .flat()
        .map(({ label }) => label)
    const onThread = ['Reply', 'Resolve', 'Add to AI prompt', 'Copy link']
    // With null as the comment, the menu is for the thread as a whole, so nothing can be edited
    // even though the viewer is the author.
    expect(labels(thread(1), null, 'ada')).toEqual([...onThread, 'Copy path:line', 'Open on GitHub'])
    // Comment 100 is by "Ada" and the viewer is "ada", so logins are compared without regard to
    // case. On the old side the path is offered without its line.
    expect(labels(thread(1, { side: 'LEFT' }), 100, 'ada')).toEqual([
      ...onThread,
      'Copy path',
      'Copy Markdown',
      'Open on GitHub',
      'Edit…',
    ])
    expect(labels(thread(1), 100, 'Bob')).not.toContain('Edit…')
  })
})

describe('pending reviews', () => {
  it('drop invalid stored comments', () => {
    const sound = { path: 'a.ts', side: 'RIGHT', line: 1, body: 'x', headSha: null }
    // The side must be in upper case here, unlike in the anchors, which accept both.
    const wrong = [{ ...sound, body: ' ' }, { ...sound, line: Infinity }, { ...sound, side: 'left' }, null, 1]
    expect(sanitizeReviewDrafts([...wrong, sound])).toEqual([sound])
    // The text of a list isn't parsed; anything but an array gives no drafts.
    expect(sanitizeReviewDrafts('[]')).toEqual([])
    const several = { ...sanitizeReviewDrafts([sound])[0]!, startLine: 1 }
    // The first line of a range is part of a draft's key, so a range and a single line with the
    // same text stay distinct.
    expect(draftCommentKey(several)).not.toBe(draftCommentKey({ ...several, startLine: undefined }))
  })
  it('can be sent once they have a verdict, a text or a comment', () => {
    // The body is blank on purpose: a plain comment then needs a pending comment, whereas an
    // approval needs neither.
    const state = { ready: true, submitting: false, body: ' ', pendingCount: 0 }
    expect(canSubmitReview('comment', state)).toBe(false)
    expect(canSubmitReview('comment', { ...state, pendingCount: 1 })).toBe(true)
    expect(canSubmitReview('approve', state)).toBe(true)
    // An unfinished upload blocks even an approval, because the placeholder would be sent as text.
    expect(canSubmitReview('approve', { ...state, body: createUploadPlaceholder('a.png') })).toBe(false)
    expect(canSubmitReview('approve', { ...state, ready: false })).toBe(false)
  })
  it('list what was discarded', () => {
    // A summary of mere spaces counts as none, so there is no "and" either.
    expect(discardedReviewDescription(1, ' ')).toBe('1 pending comment')
    expect(discardedReviewDescription(2, 'text')).toBe('2 pending comments and the summary')
    expect(discardedReviewDescription(0, 'text')).toBe('the summary')
  })
})

describe('upload placeholders', () => {
  it('stand on their own lines and are removed together with them', () => {
    // Brackets and a line break in the file's name must not keep the placeholder from being
    // recognized.
    const place = createUploadPlaceholder('a]\n[b.png')
    expect(hasUploadPlaceholder(place)).toBe(true)
    // The selection from 6 to 7 is the space between the words. It is replaced, and the caret ends
    // up behind the added line break.
    const { text, caret } = insertOnOwnLines('before after', place, [6, 7])
    expect(text).toBe(`before\n${place}\nafter`)
    expect(text.slice(caret)).toBe('after')
    // Position 9 lies beyond the empty text and is treated as its end. No line break is put in
    // front, as there is no text before it.
    expect(insertOnOwnLines('', place, [9, 9]).text).toBe(`${place}\n`)
    // In a replacement string, "$&" would insert the matched text, so the new text has to be taken
    // literally.
    expect(replacePlaceholder(text, place, '![b]($&)')).toBe('before\n![b]($&)\nafter')
    // An empty replacement also removes the placeholder's line, leaving no blank line behind.
    expect(replacePlaceholder(text, place, '')).toBe('before\nafter')
    expect(withoutUploadPlaceholders(text)).toBe('before\nafter')
  })
})
