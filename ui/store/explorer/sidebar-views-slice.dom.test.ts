import { expect, test, vi } from 'vitest'
import { ref, watch } from 'vue'
import { createAppState } from '../app/state.ts'
import { pinnedRailPlace } from './pinned-rail-place.ts'
import { createSidebarViewsSlice } from './sidebar-views-slice.ts'

vi.mock('@/platform/window-in-use.ts', () => ({ useWindowInUse: () => ref(true) }))

test('a view is shown in the explorer column or in the pinned one, never in both', () => {
  const state = createAppState()
  const views = createSidebarViewsSlice(state)
  const shown = () => [views.sidebarView.value, views.pinnedRailShown.value]

  // The view isn't available yet, so the explorer stays visible.
  views.toggleRailView('ai')
  expect(shown()).toEqual(['explorer', null])
  views.offerRailViews(['ai', 'gettingStarted'])
  views.toggleRailView('ai')
  expect(shown()).toEqual(['ai', null])
  views.pinRailView('ai')
  expect(shown()).toEqual(['explorer', 'ai'])
  views.toggleRailView('ai')
  expect(shown()).toEqual(['explorer', null])
  views.setSidebarView('ai')
  expect(shown()).toEqual(['explorer', 'ai'])
  // A full-screen pane covers the view, so it must end.
  state.fullscreenPane = { tabId: 't', paneId: 'p' }
  views.toggleRailView('ai')
  expect([...shown(), state.fullscreenPane]).toEqual(['explorer', 'ai', null])
  pinnedRailPlace.fits = false
  expect(shown()).toEqual(['explorer', null])
  views.toggleRailView('ai')
  expect(shown()).toEqual(['ai', null])
  views.setSidebarView('explorer')
  pinnedRailPlace.fits = true
  views.pinRailView('gettingStarted')
  expect(shown()).toEqual(['explorer', 'gettingStarted'])
  views.unpinRailView('gettingStarted')
  expect(shown()).toEqual(['gettingStarted', 'ai'])

  state.onboarding.checklistHidden = true
  expect(shown()).toEqual(['explorer', 'ai'])
  views.setSidebarView('gettingStarted')
  expect(shown()).toEqual(['explorer', 'ai'])
})

test('a focused view stays visible while it moves to another column', () => {
  const state = createAppState()
  const views = createSidebarViewsSlice(state)
  views.offerRailViews(['ai'])
  views.setSidebarView('ai')
  const slot = document.createElement('div')
  slot.innerHTML = '<input>'
  document.body.append(slot)
  pinnedRailPlace.slot = slot
  const seen: boolean[] = []
  watch(
    () => views.isRailViewShown('ai'),
    isShown => seen.push(isShown),
    { flush: 'sync' },
  )
  views.pinRailView('ai')
  slot.querySelector('input')!.focus()
  views.setShelfRoom(false)
  expect(views.sidebarView.value).toBe('ai')
  views.setShelfRoom(true)
  expect(views.pinnedRailShown.value).toBe('ai')
  views.unpinRailView('ai')
  expect([views.sidebarView.value, seen]).toEqual(['ai', []])
  slot.remove()
  pinnedRailPlace.slot = null
})
