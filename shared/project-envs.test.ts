import { expect, test } from 'vitest'
import {
  envScopedKey,
  findEnv,
  listProjectEnvs,
  normalizeActiveEnvMap,
  rebasePath,
  worktreePathOfEnvId,
} from './project-envs.ts'

test.each([
  ['/p/src/a', '/p/', '/w/', '/w/src/a'],
  ['C:\\p\\src', 'C:\\p', 'D:\\w', 'D:\\w\\src'],
  ['/p2/a', '/p', '/w', '/p2/a'],
  ['/p', '/p/', '/w/', '/w/'],
])('%s moves from %s to %s as %s', (path, from, to, moved) => expect(rebasePath(path, from, to)).toBe(moved))

test('the local environment has several names, a worktree only one', () => {
  expect(envScopedKey('k', ' local ')).toBe('k')
  expect(envScopedKey('k', 'wt:/w/a')).toBe('k@env:wt:/w/a')
  expect(worktreePathOfEnvId('wt:')).toBeNull()
  expect(normalizeActiveEnvMap({ a: 'local', b: 'wt:/x' })).toEqual({ b: 'wt:/x' })
  expect(normalizeActiveEnvMap({ a: 'local' })).toBeNull()
})

test('environments are found by id and labelled by name, branch or folder', () => {
  const worktree = {
    path: '/w/feature/',
    folder: '/w/feature',
    branch: null,
    displayName: ' ',
    threadId: null,
    pullRequest: null,
  }
  const envs = listProjectEnvs({ id: 'shop', path: '/shop' }, [
    worktree,
    { ...worktree, path: '/w/b', folder: '/w/b/app', branch: 'velmora/fix-x' },
    { ...worktree, path: '/w/c', branch: 'main', displayName: 'Checkout' },
  ])
  expect(envs.map(({ label }) => label)).toEqual(['Local', 'feature', 'fix-x', 'Checkout'])
  expect(findEnv(envs, '')?.rootPath).toBe('/shop')
  expect(findEnv(envs, 'wt:/w/b')?.rootPath).toBe('/w/b/app')
})
