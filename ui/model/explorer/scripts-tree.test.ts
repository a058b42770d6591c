import type { AppData, Project } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { defaultAppData } from '../workspace/state.ts'
import { flattenExplorerTree } from './flat-rows.ts'
import { buildScriptsNodes, type ScriptsTreeSource } from './scripts-tree.ts'
import { defaultExplorerAreaState, defaultExplorerState } from './state.ts'
import { followAppData, restoreExplorer } from './stored-explorer.ts'
import { defaultExpandedIds, findTreePath } from './tree-nodes.ts'

const script = (id: string) => ({ id, label: id, command: id, cwd: '/', sourceType: 'node' })
const project = (id: string, groups: Record<string, string[]>): Project =>
  ({
    id,
    name: id,
    path: `/${id}`,
    scriptGroups: Object.entries(groups).map(([group, scripts]) => ({
      id: group,
      label: group,
      path: group === 'root' ? `/${id}/` : `/${id}/${group}`,
      sourceType: group === 'mine' ? 'custom' : 'node',
      scripts: scripts.map(script),
    })),
  }) as Project

function build(source: Partial<ScriptsTreeSource>) {
  const nodes = buildScriptsNodes({
    projects: [],
    spaceProjectId: null,
    dashboards: [],
    explorer: defaultExplorerState(),
    missingProjectIds: [],
    canManageScripts: true,
    limit: 2,
    projectOfDashboard: () => null,
    projectsOfDashboard: () => [],
    ...source,
  })
  const rows = flattenExplorerTree(nodes, new Set(defaultExpandedIds(nodes)))
  return { nodes, labels: rows.map(({ depth, item }) => `${'- '.repeat(depth)}${item.label}`) }
}

test('packages are sorted, and shortened lists keep the status and the path of hidden rows', () => {
  const shop = project('shop', { mine: ['deploy'], web: ['dev'], api: ['test'], root: ['a', 'b', 'c'] })
  const explorer = { ...defaultExplorerState(), pinnedGroupIds: ['web'], pinnedScriptIds: ['c'] }
  const { nodes, labels } = build({ projects: [shop], explorer })
  expect(labels).toEqual([
    'shop',
    '- web',
    '- - dev',
    '- root',
    '- - c',
    '- - a',
    '- - Show 1 more',
    '- Show 2 more',
  ])
  expect(nodes[0]!.statusKeys).toEqual(['dev', 'c', 'a', 'b', 'test', 'deploy'])
  expect(nodes[0]!.children!.at(-1)!.statusKeys).toEqual(['test', 'deploy'])
  expect(findTreePath(nodes, 'deploy')).toMatchObject({ ancestors: ['mine', 'shop'], lists: ['shop'] })
  expect(build({ projects: [shop], explorer, spaceProjectId: 'shop' }).labels[0]).toBe('web')
})

const data = (...projects: Project[]): AppData => ({ ...defaultAppData(), projects })

test('new containers are expanded, and collapsed ones stay collapsed, even if they were missing for a while', () => {
  const state = defaultExplorerAreaState({ collapsed: false, size: 25 })
  const open = () => state.explorer.expandedItemIds.toSorted()
  // Older versions stored collapsed rows with the prefix "closed:".
  Object.assign(state.explorer, restoreExplorer({ expandedItemIds: ['closed:web'] }, new Set(['shop'])))
  followAppData(state, data(project('shop', { web: [], api: [] })))
  expect(open()).toEqual(['api', 'shared-dashboards', 'shop'])

  followAppData(state, data(project('shop', { api: [], docs: [] }), project('blog', { posts: [] })))
  followAppData(state, data(project('shop', { web: [], api: [], docs: [] })))
  expect(open()).toEqual(['api', 'docs', 'shared-dashboards', 'shop'])

  const again = defaultExplorerAreaState({ collapsed: false, size: 25 })
  const stored = JSON.parse(JSON.stringify(state.explorer)) as Record<string, unknown>
  Object.assign(again.explorer, restoreExplorer(stored, new Set(['shop'])))
  followAppData(again, data(project('shop', { web: [], api: [], docs: [] })))
  expect(again.explorer.expandedItemIds.toSorted()).toEqual(open())
})
