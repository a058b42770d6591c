import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { shownPane } from '@/store/workspace/base/shown-pane.ts'
import { useCloseOnFocusChange } from './useCloseOnFocusChange.ts'

test('a page gives way to the pane that somebody turns to, also to the one beneath it', async () => {
  const page = reactive({ isOpen: false })
  const state = reactive({ activeTabId: 't', focusedPaneByTab: { t: 'a' }, tabs: [] }) as unknown as AppState
  const close = vi.fn<() => void>()
  const turnTo = (paneId: string) => (shownPane.value = { tabId: 't', paneId })
  effectScope().run(() => useCloseOnFocusChange({ state, open: () => page.isOpen, close }))
  // Its button may stand in a pane.
  turnTo('a')
  page.isOpen = true
  await nextTick()
  expect(close).not.toHaveBeenCalled()
  turnTo('a')
  await nextTick()
  expect(close).toHaveBeenCalledOnce()
})
