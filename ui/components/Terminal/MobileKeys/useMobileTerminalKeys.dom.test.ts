import { expect, test } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { type MobileTerminalKey, useMobileTerminalKeys } from './useMobileTerminalKeys.ts'

test('an unfinished word of the on-screen keyboard is sent once, before the key of the bar', async () => {
  const surface = document.body.appendChild(document.createElement('div'))
  const field = surface.appendChild(document.createElement('textarea'))
  const sent: string[] = []
  const scope = effectScope()
  const compose = (type: string, data: string) =>
    field.dispatchEvent(Object.assign(new Event(type, { bubbles: true }), { data }))
  // When a field loses the focus, browsers end the composition of a word.
  field.addEventListener('blur', () => compose('compositionend', 'pack'))
  const { press } = scope.run(() =>
    useMobileTerminalKeys({
      surface: ref(surface),
      editor: () => null,
      sendInput: text => sent.push(text),
      paste: () => sent.push('pasted'),
      usesApplicationCursorKeys: () => false,
    }),
  )!
  await nextTick()
  for (const key of ['tab', 'ctrl-c', 'paste', 'ctrl'] satisfies MobileTerminalKey[]) {
    field.focus()
    compose('compositionupdate', 'pack')
    press(key)
    if (key === 'tab') press(key)
    expect(document.activeElement).toBe(field)
  }
  expect(sent).toEqual(['pack\t', '\t', 'pack\x03', 'pack', 'pasted', 'pack'])
  scope.stop()
})
