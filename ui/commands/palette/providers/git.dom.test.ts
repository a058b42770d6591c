/*
 * Runs the palette's git items against a fake backend and checks their ranking, which repositories
 * are read, and that operations changed outside the app are noticed. Each test sets the backend's
 * answers, opens a page, initialises the store and loads snapshots before it imports the git
 * provider. Answers are functions called on each request, so a test can record the requests or
 * change the reply between two reads.
 */
import { createAiBinding } from '@shared/workspace/pane-binding-factories.ts'
import { expect, it } from 'vitest'
import { createApp } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import { searchPaletteItems } from '../search-ranking.ts'

// The agent's worktree is on `fix`. If `fix` has an upstream, its push is listed before that of
// `main`; if not, it counts as unpublished and comes after.
it.each([
  { upstream: 'origin/fix', first: 'fix' },
  { upstream: null, first: 'main' },
])(
  'on an agent\'s branch that follows $upstream "push" means $first; undoing means that branch, a commit is found by its hash, and a rebase by its name',
  async given => {
    const { first, upstream } = given
    const backend = new FakeBackend()
    backend.addProject('/shop')
    const fix = { kind: 'local', shortName: 'fix', upstream, gone: false, current: false }
    backend.answers.get_git_repo_snapshot = () => ({
      summary: {
        branch: 'main',
        headSha: 'a',
        upstream: 'origin/main',
        operation: { kind: 'rebase', conflictedPaths: [] },
      },
      recentCommits: [{ sha: '0123abcdef', shortSha: '0123abc', subject: 'Add shipping', author: 'Kim' }],
      branches: [fix],
    })
    const worktree = {
      path: '/w',
      folder: '/w',
      branch: 'fix',
      displayName: null,
      threadId: null,
      appManaged: true,
    }
    backend.answers.list_git_worktrees = () => [worktree]
    const store = await backend.openPage()
    await store.init()
    // The snapshot needs the branches: if `fix` weren't found in it, it would count as unpublished
    // in both cases.
    await store.refreshGitProject('id:/shop', { includeBranches: true })
    await store.refreshProjectEnvs('id:/shop')
    const { installToastQueue } = await import('@/platform/toast-queue.ts')
    installToastQueue(createApp({}))
    const { buildGitItems } = await import('./git.ts')
    // The pane works in `/w`, which makes that worktree the one the commands are meant for.
    // Without it, there would be no push item for `fix`.
    await store.openPane({
      binding: createAiBinding('scripted', '/w', 'AI'),
      placement: { mode: 'newTab' },
    })
    const items = buildGitItems({ store, kbds: () => [] })
    const [item] = searchPaletteItems(items, 'push', { projectId: 'id:/shop' })
    // Commits are only found by certain words, among them `fullsha` followed by the whole hash, of
    // which this term is the beginning.
    const [commit] = searchPaletteItems(items, 'fullsha0123abcd', { projectId: 'id:/shop' })
    expect(commit?.item).toMatchObject({ label: 'Add shipping' })
    const [resume] = searchPaletteItems(items, 'continue rebase', { projectId: 'id:/shop' })
    expect(resume?.item).toMatchObject({ label: 'Continue: Rebasing' })
    // Unlike pushing, undoing puts `fix` first in both cases, because the worktree's own commands
    // precede the remote ones regardless of the upstream.
    const undo = searchPaletteItems(items, 'undo last commit', { projectId: 'id:/shop' })
    expect(undo.slice(0, 2).map(({ item: { suffix } }) => suffix)).toEqual(['/shop · fix', '/shop · main'])
    expect(item?.item).toMatchObject({ label: 'Push repository', suffix: `/shop · ${first}` })
  },
)

it('reads other repositories than those in the list only once a word is typed', async () => {
  const backend = new FakeBackend()
  const folders = ['/a', '/b', '/c', '/d']
  for (const folder of folders) backend.addProject(folder)
  const read: unknown[] = []
  backend.answers.get_git_repo_snapshot = ({ cwd, includeBranches }) => {
    // Records only reads that include branches, so the light reads of the setup below don't count.
    if (includeBranches !== false) read.push(cwd)
    return {
      summary: { branch: 'main', headSha: null, upstream: null },
      recentCommits: [],
      ...(includeBranches !== false && { branches: [] }),
    }
  }
  backend.answers.list_git_worktrees = () => []
  const store = await backend.openPage()
  await store.init()
  // Gives each project a snapshot without branches. `readPaletteGit` skips projects that have no
  // snapshot, and asks for branches where they are unknown.
  for (const folder of folders)
    await store.refreshGitProject(`id:${folder}`, { includeBranches: false, includeWorktrees: false })
  const { palette } = await import('../palette-store.ts')
  const { readPaletteGit } = await import('./git.ts')
  store.setActiveSpace('id:/c')
  palette.openPalette()
  read.length = 0
  await readPaletteGit(store)
  // Without a term, only the active project `/c` and the first in order, `/a`, are read.
  expect(read).toEqual(['/c', '/a'])
  palette.term = 'fix'
  await readPaletteGit(store)
  // The second call adds `/c`, whose branches are read each time, then `/b` and `/d`. `/a` is
  // missing because its branches are known by now, so its refresh isn't recorded.
  expect(read).toEqual(['/c', '/a', '/c', '/b', '/d'])
})

it('offers to abort a rebase that was started in a terminal, and no longer a merge that has ended there', async () => {
  const backend = new FakeBackend()
  for (const folder of ['/a', '/b']) backend.addProject(folder)
  let kind = 'merge'
  backend.answers.get_git_repo_snapshot = ({ cwd }) => ({
    summary: {
      branch: 'main',
      headSha: null,
      upstream: null,
      ...(cwd === '/b' && { operation: { kind, conflictedPaths: [] } }),
    },
    recentCommits: [],
    branches: [],
  })
  backend.answers.list_git_worktrees = () => []
  const store = await backend.openPage()
  await store.init()
  // Stores the merge in the snapshot of `/b`, so that there is an outdated operation to replace.
  for (const id of ['id:/a', 'id:/b']) await store.refreshGitProject(id)
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { palette } = await import('../palette-store.ts')
  const { buildGitItems, readPaletteGit } = await import('./git.ts')
  store.setActiveSpace('id:/a')
  kind = 'rebase'
  // The term matters: without one, only `/a` would be read, and `/b` would still show the merge.
  palette.openPalette('abort')
  await readPaletteGit(store)
  const found = searchPaletteItems(buildGitItems({ store, kbds: () => [] }), 'abort', { projectId: 'id:/a' })
  expect(found.map(({ item }) => item.label)).toEqual(['Abort: Rebasing'])
})
