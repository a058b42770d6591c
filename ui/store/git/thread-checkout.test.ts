/*
 * Checks which folder's changes belong to a thread, using a stub store with one project and one
 * worktree.
 */
import { expect, test } from 'vitest'
import { findThreadCheckout } from './thread-checkout.ts'

test("a thread in an unknown worktree never offers the changes of the project's own folder", () => {
  const project = { id: 'p', path: '/shop' }
  const worktree = { path: '/trees/fix' }
  const find = (cwd: string, projectRootPath: string | null, isKnown = true, target?: 'newWorktree') =>
    findThreadCheckout(
      {
        getGitLinkedWorktreeForPath: (path: string) =>
          isKnown && path === worktree.path ? { projectId: 'p', worktree } : null,
        getProjectById: () => project,
        // Answers with the project for every folder. The unknown worktree "/trees/fix" therefore
        // does get a project, and only the check that the folder lies inside "/shop" turns the
        // result into null.
        getProjectForCwd: () => project,
      } as never,
      { cwd, projectRootPath, target },
    )
  expect(find('/trees/fix', '/shop')).toEqual({ project, worktree })
  expect(find('/trees/fix', '/shop', false)).toBeNull()
  expect(find('/shop/api', '/shop')).toEqual({ project, worktree: null })
  expect(find('/shop', null)).toEqual({ project, worktree: null })
  // The thread gets a worktree with its first prompt, so it has no changes yet.
  expect(find('/shop', '/shop', true, 'newWorktree')).toBeNull()
})
