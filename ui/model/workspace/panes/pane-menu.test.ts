import { expect, it } from 'vitest'
import type { MenuGroups } from '../../app/menu-entry.ts'
import type { PaneAction } from './pane-action.ts'
import type { PaneHost } from './pane-host.ts'
import { buildPaneMenu, buildStackTabMenu } from './pane-menu.ts'

const tabs = { tabs: [{ id: 'a', label: 'A' }], currentTabId: 'a' }
const labels = (groups: MenuGroups<PaneAction>) => groups.flat().map(({ label }) => label)

it('a pane above the workspace can only be moved there or closed', () => {
  const host: PaneHost = { kind: 'detached', promoteLabel: 'Open in workspace', promote: () => {} }
  const menuIn = (place: PaneHost) =>
    buildPaneMenu({ ...tabs, host: place, fullscreen: false, isEmpty: false, canRename: false })
  expect(labels(menuIn(host))).toEqual(['Open in workspace', 'Close glance'])
  expect(labels(menuIn({ ...host, back: () => {} }))).toEqual(['Open in workspace', 'Back'])
  const move = menuIn({ kind: 'workspace' })
    .flat()
    .find(({ label }) => label === 'Move to tab')
  expect(labels(move!.children!)).toEqual(['New workspace'])
})

it('the last tab of a stack has none to its right, and only the visible tab shows shortcuts', () => {
  const menuOf = (index: number) =>
    buildStackTabMenu({ ...tabs, index, count: 2, isShown: index === 0, fullscreen: false })
  expect(labels(menuOf(0))).toContain('Close tabs to the right')
  expect(labels(menuOf(1))).not.toContain('Close tabs to the right')
  expect(JSON.stringify(menuOf(0))).toContain('moveOutOfStackRight')
  expect(JSON.stringify(menuOf(1))).not.toContain('command')
})
