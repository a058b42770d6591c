/*
 * Checks which intent a full click leaves behind, depending on the default setting, the Alt key
 * and whether the click lands in a terminal, and that the intent doesn't outlive the click.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { peekGlanceIntent, takePendingGlanceIntent, trackGlanceIntent } from './glance-intent.ts'

afterEach(() => {
  vi.useRealTimers()
  document.body.innerHTML = ''
})

// Alt reverses the setting: it asks for a glance when that is off and refuses one when it is on.
test.each([
  { byDefault: false, altKey: true, at: 'row', expected: 'modifier' },
  { byDefault: false, altKey: false, at: 'row', expected: null },
  { byDefault: true, altKey: false, at: 'row', expected: 'default' },
  { byDefault: true, altKey: true, at: 'row', expected: null },
  { byDefault: false, altKey: true, at: 'terminal', expected: null },
])('a click asks for $expected ($byDefault, $altKey, $at)', ({ altKey, at, byDefault, expected }) => {
  vi.useFakeTimers()
  document.body.innerHTML = '<p id="row"></p><div data-terminal-surface><p id="terminal"></p></div>'
  const stop = trackGlanceIntent(document, { enabled: () => true, byDefault: () => byDefault })
  for (const type of ['pointerdown', 'pointerup', 'click'])
    document.getElementById(at)!.dispatchEvent(new MouseEvent(type, { altKey, bubbles: true }))
  expect(peekGlanceIntent()).toBe(expected)
  // Runs the scheduled reset, so the intent is gone although nothing took it.
  vi.runAllTimers()
  expect(takePendingGlanceIntent()).toBe(null)
  stop()
})
