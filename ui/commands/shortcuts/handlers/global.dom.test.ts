import { expect, it } from 'vitest'
import { reactive } from 'vue'
import { doByItself } from '@/platform/hand.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ShortcutTarget } from '../shortcut-target.ts'
import { createGlobalShortcutHandlers } from './global.ts'

const press = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'w', ctrlKey: true }))

it('the key that closes a tab means the one in front, and none that nobody has seen there yet', async () => {
  const state = reactive({ tabs: ['agents', 'build', 'lint'].map(id => ({ id })), activeTabId: 'lint' })
  const store = {
    state,
    inboxOpen: { value: false },
    isGlanceOpen: { value: false },
    closeCurrentTab() {
      state.tabs = state.tabs.filter(({ id }) => id !== state.activeTabId)
      state.activeTabId = state.tabs.at(-1)!.id
    },
  } as unknown as Velmora
  const { closeCurrentTab } = createGlobalShortcutHandlers(store, {} as ShortcutTarget)
  const close = () => {
    press()
    closeCurrentTab!()
    return state.activeTabId
  }
  expect([close(), close()]).toEqual(['build', 'build'])
  await new Promise(done => setTimeout(done, 300))
  expect(close()).toBe('agents')

  // Who was about to close what closed by itself.
  Object.assign(state, { tabs: [{ id: 'agents' }, { id: 'merged' }], activeTabId: 'merged' })
  await new Promise(done => setTimeout(done, 300))
  void doByItself(() => store.closeCurrentTab())
  await new Promise(done => setTimeout(done, 300))
  state.tabs.unshift({ id: 'build' })
  expect(close()).toBe('agents')
})
