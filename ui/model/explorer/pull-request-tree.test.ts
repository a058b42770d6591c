/*
 * Runs small project entries through the tree builder and the panel notice, and compares labels
 * and ids rather than whole nodes. `entry` and `build` fill in defaults that tests override, so a
 * test names just the fields it is about. With `inSpace` the group nodes are at the top level;
 * without it, they are children of a project node.
 */
import type { Project } from '@shared/contract/workspace.ts'
import type { ForgeAvailability } from '@shared/pull-requests/availability.ts'
import type { GitHubAuthStatus } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestList, PullRequestSummary } from '@shared/pull-requests/records.ts'
import { expect, test } from 'vitest'
import {
  buildPullRequestPanelNotice,
  buildPullRequestTree,
  type PullRequestProjectEntry,
  type PullRequestTreeNode,
  type PullRequestTreeOptions,
} from './pull-request-tree.ts'
import { explorerRowForBinding } from './row-refs.ts'

const NO_AVAILABILITY = { reviewRequested: null, assigned: null, yours: null, allOpen: null }
/**
 * The default date grows with the number, so a higher number is also the more recently updated
 * one. It is a real date up to number 21; the long list goes beyond that and sorts by number
 * instead.
 */
const pull = (number: number, title: string, updatedAt = `2026-01-${10 + number}T00:00:00Z`) =>
  ({
    number,
    title,
    updatedAt,
    labels: [{ name: 'Fix' }],
    authorLogin: 'ann',
  }) as unknown as PullRequestSummary
const list = (pullRequests: PullRequestSummary[]) => ({ pullRequests, rateLimited: false }) as PullRequestList
const entry = (id: string, rest: Partial<PullRequestProjectEntry> = {}): PullRequestProjectEntry => ({
  project: { id, name: id, path: `/${id}` } as Project,
  repo: { forge: 'github', instance: 'github.com', repoFullName: `acme/${id}` },
  repoError: null,
  availability: null,
  listAvailability: NO_AVAILABILITY,
  lists: {},
  ...rest,
})
const build = (entries: PullRequestProjectEntry[], rest: Partial<PullRequestTreeOptions> = {}) =>
  buildPullRequestTree(entries, {
    sort: 'updated',
    query: '',
    showAllGroupIds: new Set(),
    github: null,
    inSpace: false,
    nowMs: 0,
    limitText: () => '',
    inPlace: (_, sorted) => sorted,
    ...rest,
  })
const labels = (node: PullRequestTreeNode | undefined) => node?.children?.map(({ label }) => label)
/**
 * Finds the group among the top-level nodes, so it needs a tree built with `inSpace`, where the
 * project node has been unwrapped.
 */
const allOpen = (nodes: readonly PullRequestTreeNode[]) => nodes.find(({ id }) => id === 'shop:allOpen')

// `local` has no forge repository and `new` hasn't been read yet, so both are left out. `broken`
// is also unread, but its error keeps it in the tree.
test('lists only projects on a forge, and shows an error if the remote cannot be read', () => {
  const nodes = build([
    entry('shop'),
    entry('local', { repo: null }),
    entry('new', { repo: undefined }),
    entry('broken', { repo: undefined, repoError: 'No such remote.' }),
  ])
  expect(nodes.map(({ id }) => id)).toEqual(['shop', 'broken'])
  expect(labels(nodes[1])).toEqual(['No such remote.'])
})

test('a long list is shortened until it is expanded or searched', () => {
  const many = Array.from({ length: 26 }, (_, i) => pull(i + 1, `Change ${i + 1}`))
  const shop = [entry('shop', { lists: { allOpen: list(many) } })]
  const space = { inSpace: true, sort: 'number' as const }
  // Sorted by descending number, rows 26 to 2 fill the 25 places, which leaves one hidden.
  expect(labels(allOpen(build(shop, space)))!.slice(-2)).toEqual(['Change 2', 'Show 1 more'])
  const whole = { ...space, showAllGroupIds: new Set(['shop:allOpen']) }
  expect(labels(allOpen(build(shop, whole)))!.slice(-2)).toEqual(['Change 1', 'Show less'])
  expect(labels(allOpen(build(shop, { ...space, query: 'change' })))).toHaveLength(26)
  // `#2` must equal the number, so 20 to 26 don't match, while `fix` is found in the label. In the
  // next query `2` matches, but `bob` is nowhere in the pull request's text.
  expect(labels(allOpen(build(shop, { ...space, query: '#2 fix' })))).toEqual(['Change 2'])
  expect(labels(allOpen(build(shop, { ...space, query: '2 bob' })))).toEqual(['No matches'])
})

test('an unreachable forge is reported above the tree, and in lists that were never read', () => {
  const offline = { kind: 'offline', message: 'No route.', projectId: 'shop' } as ForgeAvailability
  const limited = { kind: 'rateLimited', projectId: 'shop' } as ForgeAvailability
  const shop = entry('shop', {
    lists: { yours: list([pull(1, 'Mine')]) },
    listAvailability: { ...NO_AVAILABILITY, assigned: limited, allOpen: offline },
  })
  // A rate limit leaves an unread list at the loading text, whereas being offline replaces it with
  // a notice.
  const [project] = build([shop])
  expect(project!.children!.map(group => labels(group))).toEqual([
    ['Loading...'],
    ['Loading...'],
    ['Mine'],
    ['Can’t reach GitHub'],
  ])
  expect(buildPullRequestPanelNotice([shop], null, 0)).toMatchObject({ title: 'Can’t reach GitHub' })
  expect(buildPullRequestPanelNotice([entry('shop')], null, 0)).toBeNull()
  const work = {
    ...entry('work'),
    repo: { forge: 'gitlab', instance: 'gitlab.com', repoFullName: 'acme/work' },
  }
  const down = { ...work, availability: { ...offline, projectId: 'work' } } as PullRequestProjectEntry
  const signedOut = { authenticated: false } as GitHubAuthStatus
  // The GitLab project is offline, but `shop` is on GitHub and the sign-in notice goes first.
  expect(buildPullRequestPanelNotice([entry('shop'), down], signedOut, 0)).toMatchObject({
    title: 'Not connected to GitHub',
  })
})

test('a pull request’s pane does not mark the row of another repository’s with the same number', () => {
  const original = { ...list([pull(1, 'Theirs')]), repoFullName: 'acme/shop' }
  const [row] = allOpen(
    build([entry('shop', { lists: { allOpen: original } })], { inSpace: true }),
  )!.children!
  const place = { projectId: 'shop', cwd: '/shop', number: 1, label: '' }
  const pane = (repoFullName: string) =>
    explorerRowForBinding({ kind: 'pullRequest', ...place, repoFullName })
  // Owner names that differ in case give the same row id.
  expect(pane('Acme/shop')).toEqual({ panel: 'pullRequests', rowId: (row as { rowId: string }).rowId })
  expect(pane('ann/shop')).not.toEqual(pane('acme/shop'))
})
