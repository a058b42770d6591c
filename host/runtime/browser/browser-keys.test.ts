import { expect, test } from 'vitest'
import { isBrowserCommand } from './browser-keys.ts'

/** Parses `Ctrl+Shift+T`, or `Ctrl+с/KeyC` with the key's position on keyboards of another script. */
function pressed(chord: string) {
  const parts = chord.split('+')
  const [key = '', code] = parts.pop()!.split('/')
  const held = (name: string) => parts.includes(name)
  return {
    key,
    code: code ?? `Key${key.toUpperCase()}`,
    ctrlKey: held('Ctrl'),
    metaKey: held('Meta'),
    altKey: held('Alt'),
    shiftKey: held('Shift'),
    getModifierState: (name: string) => name === 'AltGraph' && held('AltGr'),
  }
}

test.each([
  [
    'elsewhere',
    false,
    'Ctrl+w Ctrl+T Ctrl+Shift+N Ctrl+Tab F5 F12 Ctrl+- Ctrl+0 Alt+f Alt+ArrowLeft Ctrl+ц/KeyW Shift+Escape Ctrl+Shift+Delete',
    true,
  ],
  [
    'elsewhere',
    false,
    'a Enter Control Ctrl+c Ctrl+с/KeyC Ctrl+Shift+Z Ctrl+ArrowLeft Alt+F4 Shift+F10 Shift+Delete',
    false,
  ],
  // The euro sign and brackets on many keyboards, as reported by Windows.
  ['elsewhere', false, 'AltGr+Ctrl+Alt+€/KeyE AltGr+Ctrl+Alt+{/Digit7', false],
  [
    'on a Mac',
    true,
    'Meta+w Meta+t Meta+Shift+n Meta+r Ctrl+Tab Ctrl+1 Ctrl+Shift+G Ctrl+Meta+f Ctrl+Meta+m Meta+ArrowLeft',
    true,
  ],
  ['on a Mac', true, 'Meta+c Meta+q Meta+h Ctrl+a Ctrl+k Alt+å/KeyA', false],
])('%s (%s) %s: a command of the browser is %s', (_, mac, chords, expected) => {
  for (const chord of chords.split(' '))
    expect([chord, isBrowserCommand(pressed(chord), mac)]).toEqual([chord, expected])
})
