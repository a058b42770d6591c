import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { createGitBlameBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { expect, test } from 'vitest'
import { getPaneEnvId, retargetBindingToEnv, switchLeafEnv } from './pane-environments.ts'

const local = { id: 'local', rootPath: '/shop' }
// A worktree may lie inside the project's own folder.
const fix = { id: 'wt:/shop/.trees/fix', rootPath: '/shop/.trees/fix' }
const roots = [local.rootPath, fix.rootPath]
const shell = (cwd: string): PaneBinding => ({
  kind: 'shell',
  scope: 'project',
  projectId: 'p',
  groupId: null,
  label: 'shop',
  cwd,
})

test('folders inside a project are moved to the corresponding folder of another environment', () => {
  const place = (cwd: string, env = fix) => retargetBindingToEnv(shell(cwd), env, roots)
  expect(place('/shop/web')).toEqual({ ...shell('/shop/.trees/fix/web'), envId: fix.id })
  expect(place('/shop/.trees/fix/web', local)).toEqual(shell('/shop/web'))
  expect(place('/elsewhere')).toEqual({ ...shell('/elsewhere'), envId: fix.id })
  const script: PaneBinding = { kind: 'script', scriptId: 's' }
  const there = retargetBindingToEnv(script, fix, roots)
  expect(there).toEqual({ ...script, envId: fix.id, envRootPath: fix.rootPath })
  expect(retargetBindingToEnv(there, local, roots)).toEqual(script)
})

test('a pane restores what it showed in an environment before', () => {
  const leaf = createBoundLeaf(shell('/shop'))
  const away = switchLeafEnv(leaf, 'local', fix, roots)
  expect(away.envBindings).toEqual({ local: leaf.binding })
  const changed = { ...away, binding: { kind: 'script', scriptId: 's' } as const }
  const back = switchLeafEnv(changed, fix.id, local, roots)
  expect(back).toEqual({ ...leaf, envBindings: { [fix.id]: changed.binding } })
  expect(switchLeafEnv(back, 'local', fix, roots).scriptId).toBe('s')
})

test("a pane opened for a worktree's folder belongs to that worktree, whatever the environment of its tab", () => {
  const shown = (cwd: string) => {
    const leaf = createBoundLeaf(createGitBlameBinding('p', cwd, 'Blame', 'cart.js'))
    return getPaneEnvId(leaf, { activeEnvByProject: null }, 'p', [local, fix])
  }
  expect(shown(fix.rootPath)).toBe(fix.id)
  expect(shown(local.rootPath)).toBe('local')
})
