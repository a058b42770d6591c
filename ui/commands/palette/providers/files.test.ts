/*
 * Checks which typed terms lead to a file search, and that the search goes on to other projects if
 * the active one lacks the file. A hand-built store answers the lookups, and a spy records what is
 * opened.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { expect, it, vi } from 'vitest'
import { defaultWorkspaceAreaState } from '@/model/workspace/state.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { palette } from '../palette-store.ts'
import { buildFileSearch } from './files.ts'

const projects = ['docs', 'shop'].map(id => ({ id, name: id, path: `/${id}` }))
const openGitBlamePaneInDedicatedTab = vi.fn<(...file: unknown[]) => void>()
const store = {
  state: {
    ...defaultWorkspaceAreaState({ id: 'tab', root: null } as WorkspaceTab),
    data: { projects },
    git: { repoSnapshots: {} },
    explorer: { projectOrder: [] },
  },
  inboxOpen: { value: false },
  activePaneId: { value: null },
  activeSpace: { value: 'docs' },
  activeTab: { value: null },
  getPaneBinding: () => null,
  getProjectForBinding: () => null,
  getProjectById: (id: string) => projects.find(project => project.id === id),
  getPaneEnvLocation: () => null,
  getProjectEnvs: () => [],
  // An empty object is enough: `findAnywhere` only skips projects whose snapshot is falsy.
  getGitRepoSnapshot: () => ({}),
  // In `docs`, the search finds nothing, so it has to move on to `shop`.
  listGitTrackedFiles: async (cwd: string) => (cwd === '/shop' ? ['src/cart.js'] : []),
  openGitBlamePaneInDedicatedTab,
} as unknown as Velmora

palette.open = true

// `discount` passes as a single word, the other accepted terms by a slash or a dot before a
// letter. `2.5` and `6/2` lack a letter, the URL has a colon, and `new terminal` has a space.
it.each([
  ['cart.js', true],
  ['src/cart', true],
  ['.env', true],
  ['discount', true],
  ['2.5', false],
  ['6/2', false],
  ['https://shop.test/cart.js', false],
  ['new terminal', false],
])('"%s" is called like a file: %s', (term, isOffered) => {
  expect(!!buildFileSearch(store, term, [])).toBe(isOffered)
})

it('a file that only another project has is opened there', async () => {
  const [item] = buildFileSearch(store, 'cart.js', [])!.items!
  await item!.onSelect!()
  expect(openGitBlamePaneInDedicatedTab).toHaveBeenCalledWith(
    'shop',
    '/shop',
    'Blame · cart.js',
    'src/cart.js',
    null,
  )
})
