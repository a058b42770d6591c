/*
 * Checks that renaming a branch rewrites the refs and label of graph and comparison bindings, and
 * leaves the binding of another branch untouched.
 */
import { expect, it } from 'vitest'
import { branchGitTreeBinding, renameBranchIn } from './git-pane-bindings.ts'

const place = { id: 'shop', path: '/shop', name: 'shop' }
const tree = (name: string) =>
  branchGitTreeBinding(place, { name: `refs/heads/${name}`, shortName: name } as never)
const comparison = (base: string, head: string) => ({
  kind: 'gitRefDiff' as const,
  projectId: 'shop',
  cwd: '/shop',
  label: `${base}…${head}`,
  baseRef: base,
  headRef: head,
  mergeBase: true,
  path: null,
})

it('renameBranchIn updates panes of the renamed branch and leaves others alone', () => {
  expect(renameBranchIn(tree('search'), 'search', 'find')).toEqual(tree('find'))
  expect(renameBranchIn(comparison('main', 'search'), 'search', 'find')).toEqual(comparison('main', 'find'))
  // The name begins with the old one, which would expose matching by prefix; `toBe` also demands
  // the same object, not an equal copy.
  const other = tree('search-page')
  expect(renameBranchIn(other, 'search', 'find')).toBe(other)
})
