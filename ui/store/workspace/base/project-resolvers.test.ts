/*
 * Checks which project a path resolves to when two projects both list the same worktree folder.
 */
import { expect, test } from 'vitest'
import type { AppState } from '@/model/app/app-state.ts'
import { createProjectResolvers } from './project-resolvers.ts'

test('a worktree that is a project of its own belongs to that project, not to the one that was added first', () => {
  const projects = ['/code/shop', '/code/shop-fix'].map(path => ({ id: path, path, scriptGroups: [] }))
  const worktrees = [{ path: '/code/shop-fix', folder: '/code/shop-fix', branch: 'fix' }]
  // Both projects yield a root at /code/shop-fix, so path length ties. A stable sort by length
  // alone would keep the entry of /code/shop first, and only the preference for the local folder
  // reverses that.
  const linkedWorktrees = { '/code/shop': worktrees, '/code/shop-fix': worktrees }
  const state = { data: { projects, dashboards: [] }, git: { linkedWorktrees } } as unknown as AppState
  const { getProjectIdForCwd, resolveWorkspaceLocation } = createProjectResolvers(state)
  expect(getProjectIdForCwd('/code/shop-fix/src')).toBe('/code/shop-fix')
  expect(resolveWorkspaceLocation('/code/shop-fix/src')).toMatchObject({
    projectId: '/code/shop-fix',
    envId: 'local',
  })
})
