import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, reactive, ref } from 'vue'
import { useLanding } from './landing.ts'

let kind = ''
const store = {
  state: reactive({ paneFocusRequest: null as { paneId: string } | null }),
  visiblePaneIds: ref(new Set(['a'])),
  getPaneBinding: () => ({ kind }),
}
vi.mock('@/store/useVelmora.ts', () => ({ useVelmora: () => store }))

test.each(['shell', 'gitCommit'])(
  '%s: the landing field keeps the focus until the text field is there',
  async one => {
    kind = one
    document.body.innerHTML = ''
    const scope = effectScope()
    scope.run(useLanding)
    store.state.paneFocusRequest = { paneId: 'a' }
    await expect.poll(() => document.activeElement?.ariaLabel).toBe('Opening')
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
  },
)
