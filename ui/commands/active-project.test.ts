/*
 * Checks which project commands act on when none is named, one situation for each row of a table.
 * Each row changes a few things in a small imitation of the store, in which panes carry the id of
 * their project, so the result shows which source has won.
 */
import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { defaultWorkspaceAreaState } from '@/model/workspace/state.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { getPaletteProjectId } from './active-project.ts'
import { palette } from './palette/palette-store.ts'

const tabWith = (id: string, projectId: string) =>
  ({ id, root: { kind: 'terminal', id: projectId, binding: { projectId } } }) as unknown as WorkspaceTab

test.each([
  { title: 'the pane', expected: 'shop' },
  { title: 'an empty tab, which names it', isEmpty: true, expected: 'docs' },
  { title: 'a pane opened above the tabs', glance: 'blog', expected: 'blog' },
  { title: 'the focused explorer row', row: 'notes', expected: 'notes' },
  { title: "the inbox's selected item", inbox: true, item: 'docs', row: 'notes', expected: 'docs' },
  { title: 'nothing, if no item of the inbox is selected', inbox: true, expected: null },
])(
  'the active project is that of $title',
  ({ expected, glance, inbox = false, isEmpty = false, item = null, row = null }) => {
    // With the palette open, the row comes from `rowProjectId`, so the test needs no explorer with
    // a focus.
    Object.assign(palette, { open: true, rowProjectId: row })
    const tab = tabWith('tab', 'shop')
    if (isEmpty) tab.root = null
    const state = defaultWorkspaceAreaState(tab)
    if (glance) state.glances = [{ tab: tabWith('glance:1', glance) }] as typeof state.glances
    // With four projects, the rule that a single open project is taken can't supply an answer.
    state.data.projects = ['shop', 'blog', 'notes', 'docs'].map(id => ({ id })) as typeof state.data.projects
    const store = {
      state: { ...state, inboxPaneId: item },
      inboxOpen: { value: inbox },
      activeSpace: { value: 'notes' },
      activeTab: { value: tab },
      // No other source gives "docs" for the empty tab, as the space is "notes".
      findTabProject: () => ({ id: 'docs' }),
      getPaneBinding: (projectId: string) => projectId && { projectId },
      getProjectForBinding: (binding: { projectId: string } | null) => binding && { id: binding.projectId },
    } as unknown as Velmora
    expect(getPaletteProjectId(store)).toBe(expected)
  },
)
