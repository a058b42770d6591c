import { expect, it } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import { buildFileSearch } from './files.ts'

const store = {
  state: { data: { projects: [] } },
  inboxOpen: { value: false },
  activePaneId: { value: null },
  activeSpace: { value: 'shop' },
  getPaneBinding: () => null,
  getProjectForBinding: () => null,
  getProjectById: (id: string) => ({ id, name: id }),
  getPaneEnvLocation: () => null,
  getProjectEnvs: () => [],
  getGitRepoSnapshot: () => ({}),
} as unknown as Velmora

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
