/*
 * Feeds damaged or outdated records to the functions that normalize stored state and checks what
 * is left of them. The cases share one known project, `shop`. Ids such as `gone` belong to no
 * known project, so references to them must disappear while valid neighbours stay.
 */
import { expect, test } from 'vitest'
import { defaultAppData } from '../workspace/state.ts'
import { normalizeAppData, repairDashboardLayouts } from '../workspace/stored-data.ts'
import { normalizeProjectSpacesState } from '../workspace/projects/project-spaces.ts'
import { normalizeClosedWorkspaces, restoreTabs } from '../workspace/stored-workspace.ts'
import { normalizeTimestampMap, restoreExplorer } from '../explorer/stored-explorer.ts'
import { normalizePinnedRailState } from '../explorer/pinned-rail.ts'
import { normalizeOnboardingState } from '../onboarding/checklist.ts'
import { defaultOnboardingState } from '../onboarding/state.ts'
import type { Project, SavedDashboard, WorkspaceTab } from '@shared/contract/workspace.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'

const known = new Set(['shop'])
const shop: Project = { id: 'shop', name: 'shop', path: '/shop', scriptGroups: [] }

test('an invalid explorer record is repaired', () => {
  // Valid and invalid values are mixed within the same lists, to show that single entries are
  // dropped and not the whole list.
  const raw = {
    sidebarView: 'settings',
    scrollTop: '12',
    expandedItemIds: ['a', 7, 'a'],
    collapsedEnvProjectIds: ['shop', 'gone'],
    expandedPullRequestIds: ['shop:1', 'gone:2'],
    pullRequestSort: 'colour',
    panelChipSnooze: { aiSessionKeys: ['ai:1'], scriptItemIds: ['script:dev'] },
    pinnedRailViews: ['ai', 'ai', 'other'],
    pinnedRailSizes: { ai: 300.6, other: 200 },
    pinnedRailHidden: true,
  }
  // The text `12` isn't accepted as a scroll position and gives -1, while the size 300.6 is
  // rounded to 301. The pinned view `ai` also becomes the active one, as the record names none.
  const explorer = restoreExplorer(raw, known)
  expect(explorer).toMatchObject({
    sidebarView: 'explorer',
    scrollTop: -1,
    expandedItemIds: ['a'],
    collapsedEnvProjectIds: ['shop'],
    expandedPullRequestIds: ['shop:1'],
    panelChipSnooze: { aiSessionKeys: ['ai:1'], scriptItemIds: [], pullRequestKeys: [] },
    pinnedRailViews: ['ai'],
    pinnedRailSizes: { ai: 301 },
    pinnedRailActive: 'ai',
    pinnedRailHidden: true,
  })
  // The invalid sort order is left out instead of being replaced by a default.
  expect(explorer).not.toHaveProperty('pullRequestSort')
  // Without pinned views the rail doesn't stay hidden; above, `ai` is pinned and the flag is kept.
  expect(normalizePinnedRailState({ pinnedRailHidden: true }).pinnedRailHidden).toBe(false)
})

test('only the latest timestamps are kept', () => {
  // The times are numeric texts from 1000 to 1500. `k0` holds the oldest, and there is one entry
  // more than the 500 that are kept.
  const times = Object.fromEntries(Array.from({ length: 501 }, (_, i) => [`k${i}`, String(1000 + i)]))
  const kept = normalizeTimestampMap(times)
  expect(Object.keys(kept)).toHaveLength(500)
  expect(kept).not.toHaveProperty('k0')
})

test('tabs, closed tabs and spaces lose invalid values', () => {
  const [tab, ...others] = restoreTabs(
    [
      { id: 't', spaceProjectId: 'gone', dirty: 1, templateEdit: { templateId: 'a', projectId: '' } },
      { name: 'no id' },
      null,
    ],
    known,
  )
  // Only the first entry has an id, so it is the single tab that survives.
  expect(others).toEqual([])
  // The number 1 doesn't count as true for `dirty`, and a template edit with an empty project id
  // is dropped as a whole.
  expect(tab).toMatchObject({ name: 'Workspace', dirty: false, templateEdit: null, spaceProjectId: null })

  // The entry with id 0 gets a text as its time, the others get their number.
  const closed = Array.from({ length: 25 }, (_, i) => ({ id: `${i}`, closedAt: i ? i : '123' }))
  const restored = normalizeClosedWorkspaces([{ name: 'no id' }, ...closed])
  // The list is cut to 20 and still starts with id 0, so the cut falls on the later entries.
  expect(restored).toHaveLength(20)
  expect(restored[0]).toMatchObject({ id: '0', name: 'Workspace', closedAt: 0, root: null })

  const spaces = {
    active: 'all',
    lastTabBySpace: { all: 't', shop: 'lost', gone: 't' },
    recent: ['all', 'gone', 'shop'],
    hidden: ['all', 'shop'],
  }
  // `all` may be a recent space and have a last tab, but as the active space it becomes null, and
  // it can't be hidden. `shop` loses its last tab because `lost` isn't among the given tab ids.
  expect(normalizeProjectSpacesState(spaces, known, new Set(['t']))).toEqual({
    active: null,
    lastTabBySpace: { all: 't' },
    recent: ['all', 'shop'],
    hidden: ['shop'],
  })
})

test('onboarding keeps only known ids and a valid time', () => {
  const raw = { checklistDone: ['commit', 'fly', 'commit'], hintsSeen: 'all', checklistCompletedAtMs: -1 }
  // The repeated `commit` is kept once and `fly` is dropped. The text in hintsSeen and the
  // negative time give way to the defaults.
  expect(normalizeOnboardingState(raw)).toEqual({ ...defaultOnboardingState(), checklistDone: ['commit'] })
  expect(normalizeOnboardingState([])).toEqual(defaultOnboardingState())
})

/**
 * With null this builds a pane without a script, which the layout test uses as a lost layout.
 */
const pane = (scriptId: string | null): LayoutLeaf => ({
  kind: 'terminal',
  id: 'pane',
  binding: scriptId ? { kind: 'script', scriptId } : null,
  scriptId,
  titleOverride: null,
  envBindings: null,
  pinnedEnvId: null,
})
const dashboard = (fields: Partial<SavedDashboard>): SavedDashboard => ({
  id: 'd',
  name: 'D',
  icon: ' ',
  attachedProjectId: null,
  root: null,
  ...fields,
})

test('stored records lose references to deleted projects', () => {
  expect(normalizeAppData({})).toEqual(defaultAppData())
  const data = normalizeAppData({
    projects: [shop],
    dashboards: [dashboard({ attachedProjectId: 'gone' })],
    projectTemplateDefaults: { shop: { kind: 'none' }, gone: { kind: 'none' } },
  })
  // The stored icon was a blank, which counts as missing.
  expect(data.dashboards[0]).toMatchObject({ attachedProjectId: null, icon: 'lucide:layout-dashboard' })
  expect(data.projectTemplateDefaults).toEqual({ shop: { kind: 'none' } })
})

test('a dashboard that lost its layout gets that of its open tab', () => {
  const tab = { id: 't', kind: 'dashboard', dashboardId: 'd', root: pane('dev') } as WorkspaceTab
  // The stored layout has no script and the tab's has `dev`, so the tab's layout is taken over.
  expect(repairDashboardLayouts([dashboard({ root: pane(null) })], [tab])).toMatchObject([
    { root: { scriptId: 'dev' } },
  ])
  // The result is null if no dashboard needed a repair: a layout with a script stays, even if the
  // open tab has another one.
  expect(repairDashboardLayouts([dashboard({ root: pane('test') })], [tab])).toBeNull()
})
