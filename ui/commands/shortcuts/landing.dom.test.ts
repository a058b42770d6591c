import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive, ref } from 'vue'
import { useLanding } from './landing.ts'

const store = {
  state: reactive({ paneFocusRequest: null as { paneId: string } | null }),
  visiblePaneIds: ref(new Set(['a'])),
  getPaneBinding: () => ({ kind: 'shell' }),
}
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

test("the landing field keeps the focus until a terminal's text field is there, not only its pane", async () => {
  const scope = effectScope()
  scope.run(useLanding)
  store.state.paneFocusRequest = { paneId: 'a' }
  await vi.waitFor(() => expect(document.activeElement?.ariaLabel).toBe('Opening'))
  const landing = document.activeElement

  document.body.insertAdjacentHTML('beforeend', '<section data-pane-id="a" tabindex="-1"></section>')
  const pane = document.querySelector('section')!
  pane.focus()
  await nextTick()
  expect(document.activeElement).toBe(landing)

  const field = document.createElement('textarea')
  pane.append(field)
  field.focus()
  expect(document.activeElement).toBe(field)
  expect(landing?.isConnected).toBe(false)
  scope.stop()
})
