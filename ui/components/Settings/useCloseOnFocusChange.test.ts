import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { shownPane } from '@/store/workspace/base/shown-pane.ts'
import { useCloseOnFocusChange } from './useCloseOnFocusChange.ts'

test('a page closes when a pane is focused, also the one that was focused before', async () => {
  const page = reactive({ isOpen: false })
  const state = reactive({ activeTabId: 't', focusedPaneByTab: { t: 'a' }, tabs: [] }) as unknown as AppState
  const close = vi.fn<() => void>()
  const turnTo = (paneId: string) => (shownPane.value = { tabId: 't', paneId })
  effectScope().run(() => useCloseOnFocusChange({ state, open: () => page.isOpen, close }))
  // The page may be opened by a button in a pane, which focuses this pane at the same time. The page must stay open.
  turnTo('a')
  page.isOpen = true
  await nextTick()
  expect(close).not.toHaveBeenCalled()
  turnTo('a')
  await nextTick()
  expect(close).toHaveBeenCalledOnce()
})
