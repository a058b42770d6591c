/*
 * Tests the tabs of the explorer's panels and the badges on them. The first test covers order,
 * hiding and the fallback panel; the others run `useExplorerPanelChips` and check when a failure
 * or a requested review counts as seen. Watchers update the record of seen items, so the tests
 * wait for `nextTick` before they read a badge that depends on it.
 */
import type { ExplorerTreeId, ExplorerTreeLayout } from '@shared/explorer-trees.ts'
import type { PullRequestSignals } from '@shared/pull-requests/records.ts'
import { beforeEach, expect, test } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'

let backend: FakeBackend
let store: Velmora
beforeEach(async () => {
  backend = new FakeBackend()
  // The id doubles as the key in the status events below, for example `shop-test`.
  const script = (id: string) => ({ id, label: id, command: id, cwd: '/', sourceType: 'node' })
  backend.setProjects(
    ['shop', 'api'].map(id => ({
      id,
      name: id,
      path: `/${id}`,
      scriptGroups: [
        { id: `${id}-group`, label: id, path: `/${id}`, sourceType: 'node', scripts: [script(`${id}-test`)] },
      ],
    })) as never,
  )
  store = await backend.openPage()
  await store.init()
})

test('only available panels have a tab, and moving one keeps the order of the others', async () => {
  const { explorerPanels, activeExplorerPanel } = store
  store.offerExplorerPanels(['ai', 'scripts', 'envs', 'activity'])
  // The stored panel isn't available in this page, so the first one is shown.
  store.state.explorer.activePanel = 'library'
  expect([explorerPanels.value, activeExplorerPanel.value]).toEqual([
    ['ai', 'scripts', 'envs', 'activity'],
    'ai',
  ])

  const layout: ExplorerTreeLayout = { ...store.state.settings.explorerPanelLayout, hidden: ['envs'] }
  await store.persistExplorerPanelLayout(layout)
  // `envs` has just lost its tab but can still be shown, because hiding affects the tabs alone.
  store.setExplorerActivePanel('envs')
  store.reorderExplorerPanels('activity', 'scripts', 'before')
  expect([explorerPanels.value, activeExplorerPanel.value]).toEqual([['ai', 'activity', 'scripts'], 'envs'])
  // Contains panels that this page doesn't offer, as the move applies to the complete order.
  const order: ExplorerTreeId[] = [
    'ai',
    'activity',
    'scripts',
    'automations',
    'library',
    'git',
    'pullRequests',
    'envs',
  ]
  // Polls because `reorderExplorerPanels` doesn't return a promise for the saving.
  await expect
    .poll(() => backend.stored.settings)
    .toMatchObject({ explorerPanelLayout: { order, hidden: ['envs'] } })
})

test('a failure shows a badge until its panel or pane is viewed, and again when it recurs', async () => {
  const { useExplorerPanelChips } = await import('./panel-chips.ts')
  store.offerExplorerPanels(['scripts', 'activity'])
  // Starts in another panel, because it is the switch to `scripts` that marks failures as seen.
  store.setExplorerActivePanel('activity')
  const chips = effectScope(true).run(useExplorerPanelChips)!
  async function end(displayStatus: string): Promise<string | undefined> {
    backend.emit('pane-status:changed', {
      status: { key: 'shop-test', source: 'terminal', displayStatus },
    })
    await nextTick()
    return chips.value.scripts?.kind
  }

  expect(await end('failed')).toBe('scriptError')
  // The failed script belongs to `shop`, so its badge is absent in the space of `api`. That
  // doesn't mark it as seen.
  store.openSpace('api')
  expect(chips.value.scripts).toBeNull()
  store.openSpace(null)
  store.setExplorerActivePanel('scripts')
  await nextTick()
  expect(chips.value.scripts).toBeNull()

  // Once the script runs, its row is no longer failed and is forgotten. The next failure therefore
  // shows a badge, although `scripts` is still the active panel.
  expect(await end('running')).toBeUndefined()
  expect(await end('failed')).toBe('scriptError')
  // A dashboard that contains the failed script is marked as failed, too, until the script has been seen.
  const pane = { type: 'pane', id: 'saved', binding: { kind: 'script', scriptId: 'shop-test' } }
  store.state.data.dashboards = [{ id: 'board', name: 'Board', root: pane }] as never
  // No panel is switched here: the visible pane marks the script as seen, and also the dashboard,
  // whose one failed pane is this script.
  await store.openScriptInDedicatedTab('shop-test')
  await nextTick()
  expect(chips.value.scripts).toBeNull()
})

test('a requested review shows a badge until its panel is viewed, even if the forge responds late', async () => {
  const { useExplorerPanelChips } = await import('./panel-chips.ts')
  store.offerExplorerPanels(['ai', 'pullRequests'])
  const chips = effectScope(true).run(useExplorerPanelChips)!
  // Simulates the forge's response for one project. Without numbers, it says that no review is
  // requested, which differs from no response yet.
  async function answer(projectId: string, ...numbers: number[]): Promise<string | undefined> {
    const reviewRequested = numbers.map(number => ({ number, title: '', htmlUrl: '' }))
    const signals = {
      projectId,
      repoFullName: 'ann/app',
      reviewRequested,
      checksFailing: [],
    } as unknown as PullRequestSignals
    store.state.pullRequests.signalsByProjectId[projectId] = signals
    await nextTick()
    return chips.value.pullRequests?.kind
  }
  // Number 1 was seen in both projects earlier, so a badge needs number 2. The key of `api` must
  // survive the responses for `shop`, as `api` hasn't responded yet.
  store.state.explorer.panelChipSnooze.pullRequestKeys = ['shop#ann/app#1', 'api#ann/app#1']
  expect(await answer('shop', 1)).toBeUndefined()
  expect(await answer('shop', 1, 2)).toBe('prReviewRequested')

  store.setExplorerActivePanel('pullRequests')
  await nextTick()
  expect(chips.value.pullRequests).toBeNull()
  // Arrives while the panel is open, so number 2 of `api` counts as seen at once.
  expect(await answer('api', 1, 2)).toBeUndefined()

  store.setExplorerActivePanel('ai')
  // The empty response makes both keys of `shop` forgotten, so number 2 shows a badge when it is
  // requested again.
  expect(await answer('shop')).toBeUndefined()
  expect(await answer('shop', 2)).toBe('prReviewRequested')
  expect(store.state.explorer.panelChipSnooze.pullRequestKeys.toSorted()).toEqual([
    'api#ann/app#1',
    'api#ann/app#2',
  ])
})
