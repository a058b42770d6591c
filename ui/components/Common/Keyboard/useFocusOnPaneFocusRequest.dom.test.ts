import { effectScope, nextTick, reactive, ref } from 'vue'
import { expect, test, vi } from 'vitest'
import { useFocusOnPaneFocusRequest } from './useFocusOnPaneFocusRequest.ts'

const store = {
  state: reactive({ paneFocusRequest: null as { paneId: string } | null }),
  visiblePaneIds: ref(new Set(['a'])),
}
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

test.each([
  ['an empty field for an answer', ['answer'], 'answer'],
  ['a button beside that', ['answer', 'submit'], 'prompt'],
  ['the prompt', ['answer', 'prompt'], 'prompt'],
  ['another empty field', ['filter'], 'prompt'],
])('the focus returns from another pane after it was on %s', async (_, places, expected) => {
  HTMLElement.prototype.checkVisibility = () => true
  document.body.innerHTML = `
    <div data-pane-id="a">
      <input id="filter">
      <section data-shortcut-scope="aiPendingInput"><textarea id="answer"></textarea><button id="submit"></button></section>
      <textarea id="prompt"></textarea>
    </div>
    <div data-pane-id="b"><input id="other"></div>`
  const focus = (id: string) => document.getElementById(id)!.focus()
  const scope = effectScope()
  scope.run(() => useFocusOnPaneFocusRequest({ paneId: () => 'a', focus: () => focus('prompt') }))
  for (const id of [...places, 'other']) focus(id)
  store.state.paneFocusRequest = { paneId: 'a' }
  await nextTick()
  await nextTick()
  expect(document.activeElement?.id).toBe(expected)
  scope.stop()
})
