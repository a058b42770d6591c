/*
 * Checks which command a key press means, depending on the element that has the focus. Before each
 * test the page is rebuilt with one element per place and the custom shortcuts are emptied. The
 * helper turns a place and a key text into a keyboard event, asks for the commands there and
 * returns the first, which is the one that takes precedence.
 */
import { beforeEach, expect, test } from 'vitest'
import { state } from '@/store/app/state.ts'
import { findCommandsAtFocus } from './commands-at-focus.ts'
import { incrementModalOpenCount } from './modal-tracker.ts'

beforeEach(() => {
  state.settings.keyboardShortcuts = {}
  // The editor differs from the terminal only by its parent with `data-fills-screen`, and the
  // dialog lies outside the pane.
  document.body.innerHTML = `
    <div data-shortcut-pane>
      <button id="button"></button>
      <div data-shortcut-scope="aiPane"><textarea id="prompt" data-shortcut-scope="aiPanePrompt"></textarea></div>
      <div id="page" data-browser-id="shop"></div>
      <div data-shortcut-scope="taskBoard"><button id="card"></button></div>
      <div data-shortcut-scope="terminalPane" data-terminal-surface>
        <textarea id="terminal"></textarea><p data-fills-screen><textarea id="editor"></textarea></p>
      </div>
    </div>
    <div role="dialog"><button id="dialog"></button></div>`
})
function find(place: string, keys: string, hasProgram = true): string | undefined {
  // Reversing puts the key first: "Ctrl+Shift+W" gives W, then Shift and Ctrl as held keys.
  const [key = '', ...held] = keys.split('+').toReversed()
  // Without Shift, a browser reports the small letter, so "Ctrl+Z" becomes key "z" with code
  // "KeyZ".
  const event = new KeyboardEvent('keydown', {
    key: held.includes('Shift') ? key : key.toLowerCase(),
    code: key.length === 1 ? `Key${key}` : key,
    ctrlKey: held.includes('Ctrl'),
    shiftKey: held.includes('Shift'),
  })
  // The event is never dispatched, so its target would stay null. An own property hides the
  // inherited getter.
  Object.defineProperty(event, 'target', { value: document.getElementById(place) })
  return findCommandsAtFocus(event, { inTerminal: /^(terminal|editor)$/.test(place), hasProgram })[0]
}

test.each([
  ['button', 'Ctrl+Z', 'undo'],
  // Text fields, web pages and programs in a terminal have their own undo.
  ['prompt', 'Ctrl+Z', undefined],
  ['page', 'Ctrl+Y', undefined],
  ['terminal', 'Ctrl+Z', undefined],
  ['button', 'Ctrl+W', 'closeCurrentTab'],
  ['terminal', 'Ctrl+W', undefined],
  ['terminal', 'Ctrl+K', 'commandPalette'],
  ['terminal', 'Ctrl+F', 'openTerminalSearch'],
  // Full-screen programs have a search of their own.
  ['editor', 'Ctrl+F', undefined],
  ['prompt', 'Ctrl+T', 'newWorkspace'],
  ['prompt', 'Ctrl+Shift+W', 'closeCurrentPane'],
  ['button', 'Ctrl+N', 'newAiThreadInActivePane'],
  // The component that has the focus handles these keys itself.
  ['prompt', 'Ctrl+N', undefined],
  ['card', 'Ctrl+N', undefined],
  ['terminal', 'Ctrl+Shift+Y', 'focusAiPendingInput'],
  ['dialog', 'Ctrl+Z', undefined],
])('with the focus in the %s, %s means %s', (place, keys, command) => {
  expect(find(place, keys)).toBe(command)
})

test('shell keys are window shortcuts once no program runs in the terminal', () => {
  const keys = ['Ctrl+W', 'Ctrl+Z', 'Ctrl+N']
  expect(keys.map(key => find('terminal', key, false))).toEqual([
    'closeCurrentTab',
    'undo',
    'newAiThreadInActivePane',
  ])
})

test("a custom shortcut overrides a default one, and shortcuts don't act behind a dialog", () => {
  state.settings.keyboardShortcuts = { toggleExplorer: 'Mod+W' }
  // Both commands now match Ctrl+W, and chosen shortcuts are sorted before default ones.
  expect(find('button', 'Ctrl+W')).toBe('toggleExplorer')
  const close = incrementModalOpenCount()
  expect(find('button', 'Ctrl+N')).toBeUndefined()
  // The setup before each test doesn't reset this count, so it must be released here.
  close()
})
