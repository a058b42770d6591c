/*
 * Checks what the app derives from the open tabs: a free workspace name, a tab's main folder, the
 * folder for new work, and the git pane to reuse. Small builders make the layout trees, and two
 * projects, one inside the other, show that a folder belongs to the innermost project around it.
 */
import { expect, test } from 'vitest'
import type { Project, WorkspaceTab } from '@shared/contract/workspace.ts'
import type { LayoutLeaf, LayoutNode } from '@shared/workspace/layout-types.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { findReusableGitPane, findTabFolder, findWorkingFolder, nextWorkspaceName } from './tab-answers.ts'

const leaf = (id: string, binding: PaneBinding | null): LayoutLeaf => ({
  kind: 'terminal',
  id,
  binding,
  scriptId: null,
  titleOverride: null,
  envBindings: null,
  pinnedEnvId: null,
})
/**
 * The folder also serves as the pane's id.
 */
const shell = (cwd: string) =>
  leaf(cwd, { kind: 'shell', scope: 'project', projectId: 'a', groupId: null, label: '', cwd })
const commit = (projectId: string, cwd: string): PaneBinding => ({
  kind: 'gitCommit',
  projectId,
  cwd,
  label: '',
})
/**
 * A split has exactly two children, so three panes need nested calls.
 */
const beside = (first: LayoutNode, second: LayoutNode): LayoutNode => ({
  kind: 'split',
  id: 's',
  direction: 'horizontal',
  ratio: 0.5,
  first,
  second,
})
const tab = (id: string, name: string, root: LayoutNode | null = null): WorkspaceTab => ({
  id,
  kind: 'workspace',
  name,
  root,
  dirty: false,
  readOnly: false,
})
const projects: Project[] = [
  { id: 'a', name: 'a', path: '/a', scriptGroups: [] },
  { id: 'inner', name: 'inner', path: '/a/inner', scriptGroups: [] },
]

test('a new workspace gets an unused name', () => {
  // The plain name counts as the first, so 1 to 3 are taken, in mixed order. Leaving out tab `3`
  // frees 'Workspace 2' again.
  const tabs = [tab('1', 'Workspace'), tab('2', 'Workspace 3'), tab('3', 'Workspace 2')]
  expect(nextWorkspaceName(tabs, null)).toBe('Workspace 4')
  expect(nextWorkspaceName(tabs, '3')).toBe('Workspace 2')
  expect(nextWorkspaceName([], null)).toBe('Workspace')
})

test('a tab has the folder of most of its panes, or the first of several', () => {
  // Two panes in `/y` outvote the earlier `/x`; in the tie below, the first one wins.
  expect(findTabFolder(beside(shell('/x'), beside(shell('/y'), shell('/y'))), projects)).toBe('/y')
  expect(findTabFolder(beside(shell('/x'), shell('/y')), projects)).toBe('/x')
  expect(findTabFolder(leaf('p', null), projects)).toBe('/a')
  expect(findTabFolder(null, [])).toBe('')
})

test('the working folder is that of the first pane that runs something', () => {
  const git = leaf('git', commit('a', '/a'))
  const panes = beside(git, beside(shell('/x'), beside(shell('/y'), shell('/y'))))
  // The git pane comes first but runs nothing, and unlike above, the majority for `/y` doesn't
  // count.
  expect(findWorkingFolder(panes, projects)).toBe('/x')
  expect(findWorkingFolder(git, projects)).toBe(undefined)
})

test('reuses a git pane of the same project, preferably the focused one in the active tab', () => {
  // `front` is the visible pane of the stack, and `hidden` lies behind it.
  const stack: LayoutNode = {
    kind: 'stack',
    id: 'k',
    activeIndex: 1,
    panes: [leaf('hidden', commit('a', '/a')), leaf('front', commit('other', '/a/src'))],
  }
  const tabs = [
    tab('1', '', leaf('first', commit('a', '/a'))),
    tab('2', '', beside(leaf('inner', commit('x', '/a/inner')), stack)),
  ]
  const find = (
    activeTabId: string,
    focused: string | null,
    binding: PaneBinding,
    reuseMode = 'sameProject',
    isInHand = false,
  ) =>
    findReusableGitPane(
      {
        tabs,
        activeTabId,
        focusedPaneByTab: { '2': focused },
        binding,
        reuseMode,
        isInHand: () => isInHand,
      },
      projects,
    )?.paneId
  // `front` names the project `other`, yet it matches because its folder `/a/src` lies in project
  // `a`.
  expect(find('2', 'front', commit('a', '/a'))).toBe('front')
  // Focus counts even for a pane behind another in its stack.
  expect(find('2', 'hidden', commit('a', '/a'))).toBe('hidden')
  // The focused pane of tab 2 has no say while tab 1 is active.
  expect(find('1', 'front', commit('a', '/a'))).toBe('first')
  // Both projects contain this folder, but the inner one is closer, so the search passes over
  // `first` and goes on to the other tab.
  expect(find('1', null, commit('new', '/a/inner/src'))).toBe('inner')
  expect(find('1', null, commit('new', '/elsewhere'))).toBeUndefined()
  // This mode needs no common project, so it takes the pane that the line above refused.
  expect(find('1', null, commit('new', '/elsewhere'), 'focusedThenFirst')).toBe('first')
  expect(find('1', null, commit('a', '/a'), 'never')).toBeUndefined()
  // A pane with an unfinished commit message keeps its folder.
  expect(find('1', null, commit('a', '/a/other'), 'sameProject', true)).toBeUndefined()
  // The folder stays the same here, so the pane may be reused despite the message.
  expect(find('1', null, commit('a', '/a'), 'sameProject', true)).toBe('first')
})
