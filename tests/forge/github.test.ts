/*
 * Runs the backend through one client against a seeded forge, then checks its answers, the events
 * it sends and what the forge's own records hold afterwards. Setup fills the shared variables
 * once, and the tests use them in file order, so later ones build on what earlier ones left: the
 * review tests count threads that came before, and the merge needs pull request 1 to be open
 * again. Tests that replace the forge's interference hook, a repository or a token put it back
 * before they end. Automatic looks at the forge are kept off or rare except where a test waits for
 * them.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { PullRequestTimelineData } from '@shared/pull-requests/records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import type { ReviewSubmission } from '@shared/pull-requests/reviews.ts'
import { conversationKey, diffCommentKey } from '@shared/pull-requests/unsent-comments.ts'
import { BackendClient } from '../support/backend-client.ts'
import type { Pull, Repository } from './github/records.ts'
import { type SeededForge, seedForge } from './seeded-forge.ts'

/**
 * These are assigned in beforeAll, so they are undefined while the file loads and while describe
 * bodies run. That is why the helpers below are functions that read them when called.
 */
let seeded: SeededForge
let backend: BackendClient
let folder: string
let repo: Repository
/**
 * The forge's live record and not a copy: changing it changes what the forge answers, and reading
 * it shows what the backend really did there.
 */
let pull: Pull
/** Bob is signed in through the command-line client. */
const of = (number = 1) => ({ cwd: seeded.app, repoFullName: 'acme/app', number })
/**
 * For reads that must show a change made directly on the forge's records, which the backend has no
 * other way to learn of at once.
 */
const fresh = () => ({ ...of(), forceRefresh: true })

beforeAll(async () => {
  seeded = await seedForge()
  repo = seeded.forge.repositories.get('acme/app')!
  pull = repo.pulls.get(1)!
  folder = join(seeded.sample.root, 'profile')
  // The folder for commands comes first in PATH, so its programs win over installed ones of the
  // same name. HOME leads into the sample, which keeps the settings of whoever runs the tests out
  // of it.
  backend = new BackendClient(folder, {
    PATH: `${seeded.bin}:${process.env.PATH}`,
    HOME: seeded.sample.root,
    ORVO_GITHUB_ADDRESS: seeded.forge.base,
    ORVO_GITHUB_CLIENT_ID: 'test',
  })
  // Both have the backend look at the forge. Trusted first, the folder has no project yet, and so only one look asks anything.
  await backend.invoke('trust_git_repository', { cwd: seeded.app })
  await backend.invoke('add_project', { path: seeded.app })
  // The look that adding the project began has to be over before the tests start, because the
  // first one counts the requests in the forge's log.
  await backend.event('git:pull-request-signals')
})
// The backend ends first, while the forge can still answer it. The sample goes last, because the
// backend's profile folder lies inside it.
afterAll(async () => {
  await backend.end()
  seeded.forge.close()
  seeded.sample.remove()
})
// The forge collects faults itself, so a test fails here even if its own expectations held.
// Nothing in these tests empties the list, so one fault also shows up after the tests that follow.
afterEach(() => expect(seeded.forge.faults).toEqual([]))

const commitId = () => pull.headSha
/**
 * The defaults make a plain comment review of the current head. The given fields are spread last,
 * so a test names only what differs, and can even replace the commit.
 */
const submit = (submission: Partial<ReviewSubmission>) =>
  backend.invoke('submit_pull_request_review', {
    ...of(),
    submission: { event: 'comment', body: null, comments: [], commitId: commitId(), ...submission },
  })

describe('reading', () => {
  test('the lists of a project are loaded with one request', async () => {
    // The log already holds the requests of the setup. Remembering its length lets the slice below
    // contain only what this test caused.
    const asked = seeded.forge.log.length
    const filters = ['reviewRequested', 'yours', 'allOpen'] as const
    const lists = await Promise.all(
      filters.map(filter =>
        backend.invoke('list_pull_requests', { cwd: seeded.app, filter, forceRefresh: false }),
      ),
    )
    // Promise.all keeps the order of the filters: pull request 1 waits for bob's review, 2 is his
    // own, and both are open.
    expect(lists.map(list => list!.pullRequests.map(({ number }) => number))).toEqual([[1], [2], [2, 1]])
    const questions = seeded.forge.log.slice(asked).filter(line => line.includes('/graphql'))
    expect(questions).toHaveLength(1)
  })

  test("a repository that the account can't access is reported as such instead of as empty lists", async () => {
    const known = seeded.forge.repositories.get('acme/busy')!
    // Without its record the forge no longer knows the repository. The same object is put back
    // afterwards, since later tests use its pull requests.
    seeded.forge.repositories.delete('acme/busy')
    const wanted = { cwd: seeded.busy, filter: 'allOpen' as const, forceRefresh: true }
    await expect(backend.invoke('list_pull_requests', wanted)).rejects.toThrow("your account can't see it")
    seeded.forge.repositories.set('acme/busy', known)
  })

  test('pull requests are found after their repository was renamed, though the remote has its former name', async () => {
    const { busy: cwd, forge } = seeded
    const known = forge.repositories.get('acme/busy')!
    // Only the name inside the record changes, while its key in the map stays 'acme/busy'. The
    // forge can thus still be asked by the former name and answers with the new one.
    known.fullName = 'new-acme/busy'
    const wanted = { cwd, filter: 'allOpen' as const, forceRefresh: true }
    const list = await backend.invoke('list_pull_requests', wanted)
    const ofBranch = { cwd, branch: 'small', forceRefresh: true }
    const status = await backend.invoke('get_git_branch_pr_status', ofBranch)
    // Restored before the expectations, so that a failure here doesn't leave the repository
    // renamed for later tests.
    known.fullName = 'acme/busy'
    expect(list!.pullRequests).toHaveLength(3)
    // The result goes by the name in the remote, 'acme/busy', although the forge called it
    // 'new-acme/busy' when asked.
    expect(status!.pullRequest).toMatchObject({ headRef: 'small', repoFullName: 'acme/busy' })
  })

  test('a pull request with all its parts', async () => {
    const detail = (await backend.invoke('get_pull_request', fresh()))!
    expect(detail).toMatchObject({
      forge: 'github',
      headRef: 'feature',
      requestedReviewers: ['bob', 'carol'],
      mergeableState: 'unstable',
      linkedIssues: [{ number: 7, state: 'OPEN' }],
      summary: { unresolvedThreads: 1, checks: 'failing', reviewDecision: 'reviewRequired' },
    })
    const [timeline, threads, checks, diff, commits, actions] = await Promise.all([
      backend.invoke('get_pull_request_timeline', fresh()),
      backend.invoke('get_pull_request_review_threads', fresh()),
      backend.invoke('get_pull_request_checks', fresh()),
      backend.invoke('get_pull_request_diff', fresh()),
      backend.invoke('get_pull_request_commits', fresh()),
      backend.invoke('get_pull_request_actions', of()),
    ])
    expect(timeline!.entries.map(({ kind }) => kind)).toEqual(['committed', 'comment'])
    expect(threads!.threads[0]).toMatchObject({
      path: 'app.txt',
      line: 20,
      comments: [{ authorLogin: 'carol' }],
    })
    // One failure among three runs is enough for the 'failing' in the summary above.
    expect(checks!.runs.map(({ name, conclusion }) => `${name} ${conclusion}`)).toEqual([
      'build success',
      'test failure',
      'spelling success',
    ])
    expect(diff!.files).toMatchObject([{ path: 'app.txt', additions: 1, deletions: 1 }])
    expect(commits).toMatchObject([{ subject: 'Say twenty in words' }])
    // A failed check and an outstanding review make the state 'unstable' but don't block the
    // merge, so canMerge is still true. It can't be marked ready because it isn't a draft.
    expect(actions).toMatchObject({ canMerge: true, canMarkReady: false, canClose: true })
    const texts = await backend.invoke('get_pull_request_file_diff', {
      ...of(),
      path: 'app.txt',
      previousPath: null,
    })
    expect(texts.newText).toContain('line twenty')
    expect(texts.oldText).toContain('line 20')
  })

  test("comments of a review that was begun on the forge's page aren't shown as sent", async () => {
    const draft = await seeded.forge.addThread(repo, pull, 'bob', { path: 'app.txt', line: 21, body: 'Hm' })
    // The thread is added as usual and then turned into a draft, so only this flag separates it
    // from carol's thread, which must remain the only one counted.
    draft.isDraft = true
    expect((await backend.invoke('get_pull_request', fresh()))!.summary.unresolvedThreads).toBe(1)
    expect((await backend.invoke('get_pull_request_review_threads', fresh()))!.threads).toHaveLength(1)
    // Takes the draft away again, as addThread put it last. Later tests address threads by index
    // and expect exactly one before they add their own.
    pull.threads.pop()
  })

  test('loaded data is shown while the forge is offline, which is reported', async () => {
    // The hook's result tells the forge whether the request has been dealt with. Destroying the
    // socket returns the socket, which becomes true, so the client sees a broken connection and no
    // answer.
    seeded.forge.interfere = request => !!request.socket.destroy()
    const isTold = () =>
      backend.events.some(({ event, payload }) => {
        const { kind, message, number } = payload as { kind: string; message: string; number: number }
        return event === 'git:pull-request-availability' && kind === 'offline' && message && number === 1
      })
    // Each poll asks anew. The title has to come from data loaded earlier, as no request gets
    // through, while the second value turns true once the event has arrived.
    const read = async () => {
      const detail = await backend.invoke('get_pull_request', fresh())
      return [detail!.summary.title, isTold()]
    }
    await expect.poll(read).toEqual(['Say twenty in words', true])
    seeded.forge.interfere = undefined
    // Any response shows that the forge is online again.
    await backend.invoke('list_pull_requests', { cwd: seeded.app, filter: 'yours', forceRefresh: true })
    // The request above was for a list, yet the event names pull request 1: success anywhere on
    // the forge ends the offline state of what was reported before.
    await backend.event('git:pull-request-availability', ({ kind, number }) => kind === 'ok' && number === 1)
  })

  test('each error is reported, even if it is of the same type as the last one', async () => {
    const { forge } = seeded
    // Collects one entry for each fitting event. An empty array drops an event, whereas an absent
    // retry time still counts, so the length is the number of reports even for 'offline'.
    const told = (wanted: string) =>
      backend.events.flatMap(({ event, payload }) => {
        const { kind, number, retryAtMs } = payload as ForgeAvailability
        return event === 'git:pull-request-availability' && kind === wanted && number === 1 ? retryAtMs : []
      })
    // The previous test has already caused such reports, so only the increase is compared.
    const offlineBefore = told('offline').length
    forge.interfere = request => !!request.socket.destroy()
    // Each report is awaited before the next request, so two failures of the same kind must give
    // two events and may not be merged into one.
    for (const count of [1, 2]) {
      await backend.invoke('get_pull_request', fresh())
      await expect.poll(() => told('offline').length - offlineBefore).toBe(count)
    }
    // Times in the past, so that the account can send requests again at once.
    const ends = [2, 1].map(hours => new Date(Math.floor(Date.now() / 1000 - 3600 * hours) * 1000))
    for (const end of ends) {
      // The header is an HTTP date, which has whole seconds only. The ends were therefore rounded
      // down: with a clock at 1700000000.5 seconds, one hour earlier becomes 1699996400, that is
      // 1699996400000 in milliseconds, and survives the round trip unchanged.
      forge.interfere = (_, response) => !!response.writeHead(429, { 'retry-after': end.toUTCString() }).end()
      await backend.invoke('get_pull_request', fresh())
    }
    // Both limits must be told, in order and with their own times, although both are of the kind
    // 'rateLimited'.
    await expect.poll(() => told('rateLimited')).toEqual(ends.map(Number))
    forge.interfere = undefined
    // One normal answer, so that the next test doesn't begin with a limited forge.
    await backend.invoke('get_pull_request', fresh())
  })
})

describe('periodic refreshes', () => {
  test('events that concern the person are reported once, with one request for all projects', async () => {
    const { settings } = await backend.invoke('get_app_state', null)
    // 0.02 minutes are 1.2 seconds, short enough to wait for. The value is only saved further
    // down, after the forge has changed.
    const often = { ...(settings as AppSettings), pullRequestPollIntervalMinutes: 0.02 }
    await backend.invoke('get_pull_request_poll_status', null)
    const told = await backend.event(
      'git:pull-request-signals',
      ({ repoFullName }) => repoFullName === 'acme/app',
    )
    expect(told).toMatchObject({ reviewRequested: [{ number: 1 }], recentReviewEvents: [] })
    const { projects } = await backend.invoke('add_project', { path: seeded.busy })
    // Both projects must have been looked at before anything changes on the forge. What the next
    // look finds can then be told as news.
    await backend.event('git:pull-request-signals', ({ repoFullName }) => repoFullName === 'acme/busy')
    const own = repo.pulls.get(2)!
    own.draft = false
    // Pull request 2 is bob's own, so a review by someone else concerns him. In the other
    // repository it is the request for his review that does.
    await seeded.forge.submitReview(repo, own, 'carol', { event: 'APPROVE' })
    seeded.forge.repositories.get('acme/busy')!.pulls.get(2)!.reviewers = ['bob']
    await backend.invoke('save_settings', { settings: often })
    expect(
      await backend.event('git:pull-request-news', ({ kind }) => kind === 'reviewSubmitted'),
    ).toMatchObject({ pullRequest: { number: 2, reviewDecision: 'approved' } })
    const asked = await backend.event('git:pull-request-news', ({ kind }) => kind === 'reviewRequested')
    // News carries a project's id and not its path, so the id is looked up to prove that the
    // request was assigned to the second project.
    expect(projects.find(({ id }) => id === asked.projectId)?.path).toBe(seeded.busy)
    const [signals] = await backend.invoke('get_pull_request_signals', { cwd: seeded.app })
    expect(signals!.recentReviewEvents).toMatchObject([{ kind: 'approved', entry: { number: 2 } }])
    // An interval of 0 turns the periodic looks off. The following tests would otherwise find
    // unexpected requests and events.
    await backend.invoke('save_settings', { settings: { ...often, pullRequestPollIntervalMinutes: 0 } })
    expect((await backend.invoke('get_pull_request_poll_status', null)).enabled).toBe(false)
  })

  test('who begins to wait for pull requests and reviews hears of the next one, not only of later ones', async () => {
    const { settings, data } = await backend.invoke('get_app_state', null)
    const lookEvery = (pullRequestPollIntervalMinutes: number) =>
      backend.invoke('save_settings', {
        settings: { ...(settings as AppSettings), pullRequestPollIntervalMinutes },
      })
    // Five minutes is far longer than this test should take, so a look that happens soon after the
    // automation was added comes from adding it and not from the timer.
    await lookEvery(5)
    const { id: projectId } = data.projects.find(({ path }) => path === seeded.app)!
    // Counts over all events since the backend started, so callers compare with an earlier count
    // unless nothing of the kind can have happened before.
    const count = (name: string, fits: (news: { kind?: string; projectId: string }) => boolean) =>
      backend.events.filter(({ event, payload }) => event === name && fits(payload as { projectId: string }))
        .length
    const countLooks = () => count('git:pull-request-signals', news => news.projectId === projectId)
    const countNews = (kind: string) => count('git:pull-request-news', news => news.kind === kind)
    const nodes = (['pullRequestOpenedTrigger', 'pullRequestReviewSubmittedTrigger'] as const).map(type => ({
      id: type,
      type,
      position: { x: 0, y: 0 },
      data: {},
    }))
    const automation = { id: 'a', projectId, name: 'Wait', enabled: true, graph: { nodes, edges: [] } }
    const before = countLooks()
    await backend.invoke('add_automation', { automation: { ...automation, updatedAt: '' } as never })
    // This look fixes what already exists. Without waiting for it, the pull request opened next
    // might count as known and never be told.
    await expect.poll(countLooks).toBeGreaterThan(before)
    const wanted = { title: 'News', base: 'main', head: 'small', author: 'ann' }
    const next = await seeded.forge.openPull(repo, wanted)
    const reviews = countNews('reviewSubmitted')
    const own = repo.pulls.get(2)!
    // Times of the forge have no fractions of a second.
    await new Promise(done => setTimeout(done, 1100))
    // The pause puts this review into a later second than the look. Within the same second its
    // time couldn't be told apart from what was there before.
    await seeded.forge.submitReview(repo, own, 'ann', { event: 'COMMENT', body: 'Not so loud.' })
    await lookEvery(0.02)
    // An absolute count: no earlier test has led to news of this kind. Reviews were reported
    // before, hence the comparison with an earlier count below.
    await expect.poll(() => countNews('opened')).toBe(1)
    await expect.poll(() => countNews('reviewSubmitted')).toBe(reviews + 1)
    await lookEvery(0)
    // Removed once the looks are off, so that the repository has its two pull requests again and
    // no look notices the change.
    repo.pulls.delete(next.number)
  })
})

describe('reviewing', () => {
  test('a comment on a missing line is named, and nothing is sent', async () => {
    const comments = [
      { path: 'app.txt', side: 'RIGHT' as const, line: 20, body: 'Fine' },
      { path: 'app.txt', side: 'RIGHT' as const, line: 50, body: 'Far away' },
    ]
    await expect(submit({ comments })).rejects.toThrow('Line 50 of app.txt is no longer part of the changes')
    expect(pull.reviews).toEqual([])
  })

  test('a verdict without text and with comments on several lines, then a reply and resolving the thread', async () => {
    const comment = { path: 'app.txt', side: 'RIGHT' as const, line: 21, startLine: 19, body: 'Why these?' }
    await submit({ event: 'requestChanges', comments: [comment] })
    // The missing text arrives as an empty string, and the verdict is accepted without one because
    // there is a comment.
    expect(pull.reviews).toMatchObject([{ author: 'bob', state: 'CHANGES_REQUESTED', body: '' }])
    // The first thread is carol's, the second the one just sent. Its ids come from the backend's
    // event, as the reply and the resolution need them.
    const told = await backend.event('git:pull-request-review-threads', ({ threads }) => threads.length === 2)
    const thread = told.threads[1]!
    expect(thread).toMatchObject({ line: 21, startLine: 19, viewerCanResolve: true })
    const reply = { ...of(), inReplyTo: thread.id, body: 'For readers.' }
    await backend.invoke('reply_to_pull_request_review_thread', reply)
    const resolution = { ...of(), threadNodeId: thread.nodeId!, resolved: true }
    await backend.invoke('set_pull_request_review_thread_resolved', resolution)
    // Waits until one event shows both changes, since the reply and the resolution may be reported
    // in separate ones.
    await backend.event(
      'git:pull-request-review-threads',
      ({ threads }) => threads[1]?.isResolved === true && threads[1].comments.length === 2,
    )
    await backend.invoke('create_pull_request_review_comment', {
      ...of(),
      commitId: commitId(),
      comment: { path: 'app.txt', side: 'LEFT', line: 20, body: 'It was shorter.' },
    })
    // The seeded thread, the one of the review and this single comment. The reply joined an
    // existing thread and adds none.
    expect(pull.threads).toHaveLength(3)
  })

  test('a comment that a page sends again before the response is posted once, and its field is cleared', async () => {
    const body = 'Once'
    const { projectId } = (await backend.invoke('get_pull_request_signals', { cwd: seeded.app }))[0]!
    const [thread] = (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads
    const comment = { path: 'app.txt', side: 'RIGHT' as const, line: 20, body }
    // Comments live in two places on the forge: the conversation's are events, the others belong
    // to threads. Adding both lets one count serve all three ways of posting.
    const count = () =>
      pull.events.filter(({ comment }) => comment).length +
      pull.threads.flatMap(({ comments }) => comments).length
    // Each pair is the key under which the page keeps the unsent text and the call that posts it.
    // The keys must match those the backend derives from the call, or the text would stay behind.
    for (const [key, post] of [
      [
        conversationKey(projectId, 'acme/app', 1),
        () => backend.invoke('comment_on_pull_request', { ...of(), body }),
      ],
      [
        diffCommentKey(projectId, pullRequestId(of()), thread!.id),
        () => backend.invoke('reply_to_pull_request_review_thread', { ...of(), inReplyTo: thread!.id, body }),
      ],
      [
        diffCommentKey(projectId, pullRequestId(of()), comment.path, comment.side, comment.line),
        () =>
          backend.invoke('create_pull_request_review_comment', { ...of(), commitId: commitId(), comment }),
      ],
    ] as const) {
      const before = count()
      // The stored text is 'Once ' and the posted one 'Once', so a space at the end must not keep
      // the field from being cleared.
      await backend.invoke('update_pull_request_comment_draft', { key, text: `${body} `, over: '' })
      // The second call starts before the first has an answer. Both must succeed, as one rejection
      // would fail Promise.all, yet the forge may gain only one comment.
      await Promise.all([post(), post()])
      expect(count()).toBe(before + 1)
      expect(await backend.invoke('list_pull_request_comment_drafts', null)).toEqual({})
    }
  })

  test('a comment whose response was lost is sent again only after the person was asked, whatever it is part of', async () => {
    const [thread] = (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads
    const comment = { path: 'app.txt', side: 'RIGHT' as const, line: 21, body: 'Lost' }
    const postLine = () =>
      backend.invoke('create_pull_request_review_comment', { ...of(), commitId: commitId(), comment })
    // The quotes are part of the search, so only a value that is exactly Lost counts and not a
    // longer text containing it.
    const count = () =>
      [...pull.events, ...pull.threads.flatMap(({ comments }) => comments)].filter(one =>
        JSON.stringify(one).includes('"Lost"'),
      ).length
    // A round without a second function repeats its own post. The last one first sends a comment
    // alone and then the same comment inside a review, which must be recognised too.
    for (const [post, repeat] of [
      [() => backend.invoke('comment_on_pull_request', { ...of(), body: 'Lost' })],
      [
        () =>
          backend.invoke('reply_to_pull_request_review_thread', {
            ...of(),
            inReplyTo: thread!.id,
            body: 'Lost',
          }),
      ],
      [postLine],
      [postLine, () => submit({ comments: [comment] })],
    ] as const) {
      const before = count()
      seeded.forge.interfere = ({ method, socket, url }, response) => {
        // The forge still carries out the request, but ending the response destroys the connection
        // instead, so the comment exists and the backend can't know. GraphQL requests are spared
        // and get their answers.
        if (method === 'POST' && !url!.endsWith('/graphql')) response.end = () => (socket.destroy(), response)
        return false
      }
      await expect(post()).rejects.toThrow('may have done it')
      seeded.forge.interfere = undefined
      // The first repeat is only refused, which gives the page its chance to ask the person. The
      // count stays at one more than before.
      await expect((repeat ?? post)()).rejects.toThrow('already sent')
      expect(count()).toBe(before + 1)
      // The second repeat counts as the person's consent and goes through. Starting from 5
      // comments, the count is 6 after the lost post, 6 after the refusal and 7 now. The memory of
      // the loss must end here, because the last round begins with the very post that the round
      // before it finished.
      await (repeat ?? post)()
      expect(count()).toBe(before + 2)
    }
  })

  test("commits that the person hasn't seen can't be approved", async () => {
    // Earlier tests have left reviews, so the number is compared and not an empty list.
    const sent = pull.reviews.length
    await expect(submit({ event: 'approve', commitId: '0'.repeat(40) })).rejects.toThrow('new commits')
    expect(pull.reviews).toHaveLength(sent)
  })

  test('reactions are added and removed', async () => {
    const { threads } = (await backend.invoke('get_pull_request_review_threads', fresh()))!
    // A pull request is addressed by its number, a review comment by the id the forge gave it.
    const targets = [
      { kind: 'pullRequest' as const, id: 1 },
      { kind: 'reviewComment' as const, id: threads[0]!.comments[0]!.id },
    ]
    for (const target of targets) {
      // The same call adds and removes, depending on what is there. Calling it twice proves both
      // directions and leaves the target as it was.
      const toggle = () =>
        backend.invoke('toggle_pull_request_reaction', { ...of(), target, content: 'rocket' })
      expect((await toggle()).summary).toMatchObject({ rocket: 1, total: 1 })
      expect((await toggle()).summary).toMatchObject({ rocket: 0, total: 0 })
    }
  })

  test('viewed files and failed checks', async () => {
    const read = async (forceRefresh: boolean) =>
      (await backend.invoke('get_pull_request_viewed_files', { ...of(), forceRefresh }))!.viewedPaths
    expect(await read(false)).toEqual([])
    const mark = (viewed: boolean, seen = commitId()) =>
      backend.invoke('set_pull_request_file_viewed', { ...of(), path: 'app.txt', viewed, commitId: seen })
    // The parent of the head is a real commit of the branch, just not the newest one, so the
    // refusal comes from being outdated.
    const before = await repo.git.git('rev-parse', `${commitId()}^`)
    await expect(mark(true, before)).rejects.toThrow('new commits that you may not have seen')
    expect(await read(true)).toEqual([])
    await mark(true)
    // The elements are awaited in turn: the first read shows that the backend took over its own
    // change, the second that the forge has it as well.
    expect([await read(false), await read(true)]).toEqual([['app.txt'], ['app.txt']])
    let asked = 0
    // Only counts. The number is raised first and so is never below 0, which makes the result
    // false and lets the forge answer normally.
    seeded.forge.interfere = () => ++asked < 0
    const marks = Array.from({ length: 120 }, () => mark(false))
    await Promise.all(marks)
    seeded.forge.interfere = undefined
    expect(await read(true)).toEqual([])
    // 120 marks set at once must be gathered into at most 11 requests. The read above isn't
    // included, as the counter was removed before it.
    expect(asked).toBeLessThan(12)
    const checks = await backend.invoke('rerun_pull_request_check', {
      ...of(),
      target: { kind: 'actionsRun', runId: 81 },
    })
    expect(checks.status).toBe('pending')
  })
})

describe('changing', () => {
  test('labels and teams that others added meanwhile are kept', async () => {
    // Loads the labels as the person sees them before others change them. The backend needs this
    // earlier state to work out what the person really changed.
    await backend.invoke('get_pull_request', fresh())
    pull.labels.push('bug')
    pull.teams = ['core']
    await backend.invoke('set_pull_request_labels', { ...of(), labels: ['ready', 'documentation'] })
    // Only the difference is applied: 'ready' was there before and stays, 'documentation' is
    // added, and 'bug' is kept because the person never saw it and so can't have removed it.
    expect(pull.labels).toEqual(['ready', 'bug', 'documentation'])
    const detail = await backend.invoke('set_pull_request_reviewers', { ...of(), reviewers: ['carol'] })
    expect(detail.requestedReviewers).toEqual(['carol'])
    // The call names people only, so a team that is absent from its list must not be taken as
    // removed.
    expect(pull.teams).toEqual(['core'])
    await backend.invoke('set_pull_request_assignees', { ...of(), assignees: ['bob'] })
    expect(pull.assignees).toEqual(['bob'])
  })

  test('title, draft, state and comments can be changed', async () => {
    const edited = await backend.invoke('update_pull_request', {
      ...of(),
      edit: { title: 'Twenty in words' },
    })
    expect(edited.summary.title).toBe('Twenty in words')
    // Each change is followed by its opposite, which leaves the pull request open and ready for
    // the merge tests. The answers themselves must already carry the new state.
    expect((await backend.invoke('convert_pull_request_to_draft', of())).summary.draft).toBe(true)
    expect((await backend.invoke('set_pull_request_ready', of())).summary.draft).toBe(false)
    expect((await backend.invoke('close_pull_request', of())).summary.state).toBe('closed')
    expect((await backend.invoke('reopen_pull_request', of())).summary.state).toBe('open')
    const countComments = () => pull.events.filter(({ comment }) => comment).length
    const before = countComments()
    await backend.invoke('comment_on_pull_request', { ...of(), body: 'Almost done' })
    const { entries } = (await backend.invoke('get_pull_request_timeline', fresh()))!
    // The newest comment of the conversation is the one just written. Its id comes from the
    // timeline, since that is how a page would know it.
    const target = {
      kind: 'issueComment' as const,
      id: entries.findLast(({ kind }) => kind === 'comment')!.id,
    }
    await backend.invoke('update_pull_request_comment', { ...of(), target, body: 'Done' })
    // The response also updates the timeline.
    const said = backend.events.flatMap(({ event, payload }) =>
      event === 'git:pull-request-timeline' ? (payload as PullRequestTimelineData).entries : [],
    )
    // Compares the whole text, so the earlier 'Almost done' can't satisfy it.
    expect(said.some(({ body }) => body === 'Done')).toBe(true)
    await backend.invoke('delete_pull_request_comment', { ...of(), target })
    expect(countComments()).toBe(before)
  })
})

describe('merging', () => {
  // Built at the time of the call, because the head is only known then. A test passes just the
  // fields that differ.
  const request = (changes = {}) => ({
    method: 'squash' as const,
    commitTitle: 'Twenty',
    commitMessage: '',
    headSha: commitId(),
    deleteBranch: true,
    ...changes,
  })
  test('an unexpected head commit is refused with a clear message', async () => {
    const merge = backend.invoke('merge_pull_request', {
      ...of(),
      request: request({ headSha: '0'.repeat(40) }),
    })
    await expect(merge).rejects.toThrow('new commits that you may not have seen')
  })

  test('a real merge deletes the branch', async () => {
    // From here on pull request 1 is closed for good, so tests that change or review it have to
    // come earlier.
    const { pullRequest } = await backend.invoke('merge_pull_request', { ...of(), request: request() })
    expect(pullRequest).toMatchObject({ mergedBy: 'bob', summary: { merged: true, state: 'closed' } })
    // Read from the repository itself: the newest commit of main must bear the title from the
    // request, which the forge's record alone wouldn't prove.
    expect(await repo.git.git('log', '-1', '--format=%s', 'main')).toBe('Twenty')
    expect(await repo.git.shaOf('refs/heads/feature')).toBeNull()
    // The changes of a merged pull request can still be read.
    expect((await backend.invoke('get_pull_request_diff', fresh()))!.files).toHaveLength(1)
    const again = backend.invoke('merge_pull_request', { ...of(), request: request() })
    // A repeated merge gets a message that names who did it, not a general refusal, so a second
    // click is explained.
    await expect(again).rejects.toThrow('bob has merged this a moment ago')
  })

  test('a new conflict is reported', async () => {
    // The merge in the previous test moved main, against which this pull request is now compared.
    // It is made ready first, so that being a draft can't be the reason for the block.
    await backend.invoke('set_pull_request_ready', of(2))
    const actions = await backend.invoke('get_pull_request_actions', of(2))
    expect(actions).toMatchObject({
      canMerge: false,
      mergeBlockedReason: expect.stringContaining('conflicts with main'),
    })
  })
})

test("the picture of a repository's owner can be its project's logo", async () => {
  const { data } = await backend.invoke('get_app_state', null)
  const projectId = data.projects.find(({ path }) => path === seeded.app)!.id
  const found = await backend.invoke('list_project_logo_candidates', { projectId })
  // The owner's picture is the last candidate, after whatever else is offered for the project.
  expect(found.at(-1)).toMatchObject({ source: { kind: 'forgeAvatar' }, mimeType: 'image/svg+xml' })
  await backend.invoke('set_project_logo_choice', { projectId, choice: { kind: 'forgeAvatar' } })
  const logos = await backend.invoke('list_project_logos', null)
  expect(logos.find(logo => logo.projectId === projectId)?.current?.source).toEqual({ kind: 'forgeAvatar' })
})

describe('accounts', () => {
  test('a token is checked, stored where only the person can read it, and deleted', async () => {
    const instance = seeded.forge.host
    const origin = { forge: 'github', instance }
    // Asked as GitLab, the address turns out to be GitHub. The answer gives the right forge and
    // reduces the input to its host, without scheme and path.
    expect(
      await backend.invoke('probe_forge_instance', { forge: 'gitlab', input: `http://${instance}/x` }),
    ).toEqual({ status: 'otherForge', forge: 'github', instance })
    const wrong = await backend.invoke('check_forge_account', { input: { ...origin, token: 'wrong' } })
    expect(wrong.status).toBe('rejected')
    const input = { ...origin, token: 'token-of-ann' }
    const check = await backend.invoke('check_forge_account', { input })
    expect(check).toMatchObject({ status: 'ok', login: 'ann' })
    // Adding takes only the id of the check, so the token doesn't have to be sent a second time.
    await backend.invoke('add_checked_forge_account', { checkId: check.checkId })
    await backend.invoke('discard_forge_account_check', { checkId: check.checkId })
    const accounts = await backend.invoke('list_forge_accounts', null)
    expect(accounts.map(({ login, source }) => `${login} ${source}`)).toEqual(['ann pat', 'bob cli'])
    // The mask keeps the permission bits and drops the file type: 0o100600 becomes 0o600, which
    // lets the owner read and write and gives others nothing.
    expect(statSync(join(folder, 'forge-tokens.json')).mode & 0o777).toBe(0o600)
    // The shared beginning of the tokens is searched for, so this covers bob's as well as ann's in
    // everything the backend has sent so far.
    expect(JSON.stringify(backend.events)).not.toContain('token-of-')
    await backend.invoke('remove_forge_account', origin)
    expect(await backend.invoke('list_forge_accounts', null)).toHaveLength(1)
  })

  test('a token of the command-line client that GitHub refuses is no longer connected', async () => {
    const { tokens } = seeded.forge
    const bob = tokens.get('token-of-bob')!
    const read = async (forceRefresh: boolean) =>
      (await backend.invoke('get_github_auth_status', { forceRefresh })).error
    expect(await read(true)).toBeNull()
    tokens.delete('token-of-bob')
    // Any refused request tells it.
    await backend.invoke('list_pull_requests', { cwd: seeded.app, filter: 'yours', forceRefresh: true })
    // No forced check is needed, because the refused list request has already told the backend.
    expect(await read(false)).toContain('no longer accepts your sign-in')
    tokens.set('token-of-bob', bob)
    expect(await read(true)).toBeNull()
    tokens.delete('token-of-bob')
    // This time no other request came between, so the forced check has to find the refusal by
    // itself.
    expect(await read(true)).toContain('no longer accepts your sign-in')
    tokens.set('token-of-bob', bob)
    // Lets the backend see the restored token, so that the next test starts with bob connected.
    await read(true)
  })

  test('sign-in with a device code', async () => {
    seeded.forge.deviceInterval = 1
    const { deviceCode, userCode } = await backend.invoke('start_github_device_flow', null)
    expect(userCode).toBe('ABCD-1234')
    const poll = () => backend.invoke('poll_github_device_flow', { deviceCode })
    // Null means that the person hasn't approved yet. It is not an error, and the page may ask
    // again.
    expect(await poll()).toBeNull()
    seeded.forge.approveDevices('carol')
    // Polls more often than the forge's interval would need, so early answers may still be null
    // even though carol has approved.
    await expect.poll(poll, { interval: 300 }).toMatchObject({ login: 'carol', source: 'oauth' })
    expect((await backend.invoke('get_github_auth_status', null)).cliLogin).toBe('bob')
    await backend.invoke('sign_out_github', null)
    // Signing out ends only carol's sign-in, and bob's from the command-line client is used again.
    expect((await backend.invoke('get_github_auth_status', null)).login).toBe('bob')
  })
})
