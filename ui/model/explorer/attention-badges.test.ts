/*
 * Checks which badge each part of the explorer tree gets. The first test varies a single AI
 * thread; the second combines threads, scripts and pull requests and then narrows them to one
 * project.
 */
import { expect, test } from 'vitest'
import { type AttentionThread, explorerTreeBadges } from './attention-badges.ts'

/**
 * An unarchived thread with nothing pending or unread; each case overrides only the fields that
 * matter to it.
 */
const thread = (fields: Partial<AttentionThread>): AttentionThread => ({
  threadId: 't',
  archived: false,
  pending: [],
  activity: null,
  unreadBadge: null,
  ...fields,
})
const question = { pending: [{ kind: 'question' }] }

test.each<[string, Partial<AttentionThread>, string | undefined]>([
  ['a question', question, 'aiAttention'],
  ['a plan to review', { activity: 'planReady', unreadBadge: 'completion' }, 'aiAttention'],
  ['a call to another agent', { pending: [{ kind: 'agentCall' }] }, undefined],
  [
    'a finished call to another agent',
    { pending: [{ kind: 'agentCall' }], unreadBadge: 'completion' },
    'aiCompletion',
  ],
  ['an archived thread', { ...question, archived: true }, undefined],
  ['a thread of a git view', { ...question, link: { kind: 'gitCommitSplit' } }, undefined],
  ['a snoozed thread', { ...question, threadId: 'snoozed' }, undefined],
])('%s', (_, fields, kind) => {
  // Only the thread with the id "snoozed" is snoozed, through its key with the prefix "ai:". Its
  // map key remains `t`, so the match has to use `threadId`.
  const badges = explorerTreeBadges({
    aiThreadSummaries: { t: thread(fields) },
    failedScriptItemIds: [],
    snooze: { aiSessionKeys: ['ai:snoozed'], scriptItemIds: [], pullRequestKeys: [] },
  })
  expect(badges.ai?.kind).toBe(kind)
})

test('badges only cover the given projects, and a requested review outranks failing checks', () => {
  // The shop project has a requested review and a snoozed failing pull request; the api project
  // has a failing one that isn't snoozed. Over both projects, the review must win.
  const all = {
    aiThreadSummaries: { t: thread(question) },
    failedScriptItemIds: ['dev'],
    pullRequestSignals: {
      shop: { repoFullName: 'ann/shop', reviewRequested: [{ number: 1 }], checksFailing: [{ number: 2 }] },
      api: { repoFullName: 'ann/api', reviewRequested: [], checksFailing: [{ number: 3 }] },
    },
    snooze: { aiSessionKeys: [], scriptItemIds: [], pullRequestKeys: ['shop#ann/shop#2'] },
  }
  expect(explorerTreeBadges(all).pullRequests?.kind).toBe('prReviewRequested')
  // The script belongs to api alone and the thread to no project. Limiting to api therefore drops
  // the AI badge and the review but keeps the script error, while limiting to shop leaves no
  // script badge.
  const places = { aiSessionProjectIds: {}, scriptProjectIds: { dev: ['api'] } }
  expect(explorerTreeBadges({ ...all, only: { projectIds: ['api'], ...places } })).toMatchObject({
    ai: null,
    scripts: { kind: 'scriptError' },
    pullRequests: { kind: 'prChecksFailing' },
  })
  expect(explorerTreeBadges({ ...all, only: { projectIds: ['shop'], ...places } }).scripts).toBeNull()
})
