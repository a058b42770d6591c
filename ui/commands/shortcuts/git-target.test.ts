import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { createGitCommitBinding, createGitWorktreeBinding } from '@shared/workspace/pane-binding-factories.ts'
import { expect, test } from 'vitest'
import type { Velmora } from '@/store/useVelmora.ts'
import { resolveGitPaneProjectId, resolveGitPaneRepository } from './git-target.ts'

const store = { getProjectById: () => ({ path: '/shop' }) } as unknown as Velmora
test.each<[string, PaneBinding, { cwd: string; own: string | null }]>([
  ['the project', createGitCommitBinding('p1', '/shop', 'Git'), { cwd: '/shop', own: 'p1' }],
  ['a worktree', createGitWorktreeBinding('p1', '/shop', '/fix', 'Fix'), { cwd: '/fix', own: null }],
  ['changes of a worktree', createGitCommitBinding('p1', '/fix', 'Git'), { cwd: '/fix', own: null }],
])('a command in a pane for %s acts there', (_, binding, { cwd, own }) => {
  const target = { getActiveBinding: () => binding }
  expect(resolveGitPaneRepository(store, target)).toMatchObject({ cwd, worktreePath: own ? null : cwd })
  expect(resolveGitPaneProjectId(store, target)).toBe(own)
})
