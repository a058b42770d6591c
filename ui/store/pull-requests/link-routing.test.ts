/*
 * Runs link routing and checkouts against a fake backend with one project, whose repository is
 * Ann/Shop on github.com. Before each test a new page is opened and the browser opener is
 * replaced, so a test can tell whether a link led to a pane or left the app.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Velmora } from '../store-slices.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add() {}, remove() {} }) }))

let backend: FakeBackend
let page: Velmora
let open: (address: string) => Promise<void>
const opened: string[] = []
beforeEach(async () => {
  // The array is shared by all tests and the opener below adds to it, so it is emptied in place.
  opened.length = 0
  backend = new FakeBackend()
  Object.assign(backend.answers, {
    resolve_forge_repo: () => ({ forge: 'github', instance: 'github.com', repoFullName: 'Ann/Shop' }),
    get_forge_capabilities: () => null,
    get_pull_request: () => null,
    get_pull_request_signals: () => [],
    get_pull_request_availability: () => [],
    get_pull_request_poll_status: () => null,
    get_git_status: () => null,
    list_git_worktrees: () => [],
  })
  backend.addProject('/shop')
  page = await backend.openPage()
  await page.init()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  getActivePlatformAdapter().opener.openExternalUrl = url => {
    opened.push(url)
    return Promise.resolve()
  }
  open = (await import('./link-routing.ts')).openPullRequestUrlOrExternal
})
/**
 * Collects the bindings of tabs whose root is a single pane; roots of another kind are left out.
 */
const shown = () =>
  page.state.tabs.flatMap(({ root }) => (root?.kind === 'terminal' && root.binding ? root.binding : []))

test('a link to a pull request of a project opens a pane, even if its repository has not been looked up yet', async () => {
  // The address says ann/shop and the backend Ann/Shop: case must not matter for the match, and
  // the pane takes the backend's spelling. The trailing /files must not matter either.
  await open('https://github.com/ann/shop/pull/7/files')
  expect(shown()).toMatchObject([
    {
      kind: 'pullRequest',
      projectId: 'id:/shop',
      cwd: '/shop',
      repoFullName: 'Ann/Shop',
      number: 7,
      label: '#7',
    },
  ])
  expect(opened).toEqual([])
})

// These differ from the link above in one respect each: the repository, the host, and an issue
// instead of a pull request.
test.each([
  'https://github.com/ann/other/pull/7',
  'https://elsewhere.dev/ann/shop/pull/7',
  'https://github.com/ann/shop/issues/7',
])('%s opens in the browser', async address => {
  await open(address)
  expect(opened).toEqual([address])
  expect(shown()).toEqual([])
})

test('concurrent checkouts of a pull request share one request', async () => {
  const { checkoutPullRequest, isCheckingOutPullRequest } = await import('./pull-request-envs.ts')
  backend.answers.checkout_pull_request = () => ({ branch: 'cards', headSha: 'a1' })
  const pull = pullRequestId({ repoFullName: 'ann/shop', number: 7 })
  // Holds back the answer, so that the second call surely comes while the first is still waiting.
  const release = backend.hold('checkout_pull_request')
  const asked = [1, 2].map(() => checkoutPullRequest('id:/shop', pull))
  expect(isCheckingOutPullRequest('id:/shop', pull)).toBe(true)
  release()
  expect(await Promise.all(asked)).toEqual(['cards', 'cards'])
  expect(backend.countCalls('checkout_pull_request')).toBe(1)
  // The busy mark has to go once the shared request is done.
  expect(isCheckingOutPullRequest('id:/shop', pull)).toBe(false)
})
