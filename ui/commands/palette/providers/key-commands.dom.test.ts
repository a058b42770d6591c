/*
 * Checks two promises of the palette's command rows: a command acts where the focus was before the
 * palette opened, and a row that clears history doesn't reach further than the query says. The
 * first test walks through the whole focus path, from a thread's textarea to the search field and
 * back. The second compares the best match for three queries.
 */
import { expect, it } from 'vitest'
import { createApp, effectScope, nextTick } from 'vue'
import { actOn } from '@/commands/shortcuts/command-offer.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import { searchPaletteItems } from '../search-ranking.ts'

it('commands for the focused thread are found by name, and act on it after the palette has closed', async () => {
  const store = await new FakeBackend().openPage()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { AI_RAIL_KEY, useAiPaneRegistry } = await import('@/commands/shortcuts/ai-pane-handles.ts')
  const { buildKeyCommandItems } = await import('./key-commands.ts')
  const { palette } = await import('../palette-store.ts')
  document.body.innerHTML =
    '<div data-ai-thread-surface="rail"><textarea></textarea></div><input id="search">'
  let cleared = 0
  // One command is available and counts its runs; the other has nothing to act on and names an
  // obstacle, which should give a disabled row with that text.
  const controller = {
    clearAiConversation: actOn(
      () => true,
      () => cleared++,
    ),
    retryAiTurn: actOn(
      () => null,
      () => {},
      { obstacle: 'Nothing failed' },
    ),
  }
  const scope = effectScope()
  scope.run(() => useAiPaneRegistry().register(AI_RAIL_KEY, controller as never))
  const find = (query: string) =>
    searchPaletteItems(buildKeyCommandItems({ store, kbds: () => [] }), query)[0]?.item

  // No thread has the focus when the palette is opened, so it has no commands for threads.
  expect(find('clear conv')).toBeUndefined()
  const prompt = document.querySelector('textarea')!
  prompt.focus()
  // The provider records the focused element and its offers on opening, so the textarea needs the
  // focus before this call and the search field may take it only afterwards.
  palette.openPalette()
  document.querySelector<HTMLElement>('#search')!.focus()
  // The palette sees that its search has the focus. Otherwise it would wait for that beyond the end of this test.
  await nextTick()
  expect(find('retry')).toMatchObject({ disabled: true, description: 'Nothing failed' })
  // The row must be built while the palette is open. One built after closing would have no
  // recorded place to return to.
  const clear = find('clear conv')
  palette.closePalette()
  clear!.onSelect!()
  expect([cleared, document.activeElement === prompt]).toEqual([1, true])
  scope.stop()
})

it.each([
  ['clear terminal history', 'Clear command history (this terminal)'],
  ['clear history project', 'Clear command history (this project)'],
  ['clear history everywhere', 'Clear all command history'],
])('“%s” clears no more history than it names', async (query, label) => {
  const store = await new FakeBackend().openPage()
  const { buildSystemItems } = await import('./system.ts')
  const found = searchPaletteItems(buildSystemItems({ store, kbds: () => [] }), query)
  expect(found[0]!.item.label).toBe(label)
})
