import { expect, it } from 'vitest'
import { getNumberOfKey, noteAltKey, typesCharacter } from '@/settings/shortcuts/event-key.ts'
import { getDefaultShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'
import { bindingFromKeyEvent, findShortcutActionsForEvent, keyEventMatchesBinding } from './key-events.ts'

const SCOPES = ['terminalPane', 'pane', 'paneNavigation', 'workspace', 'global']

/** Creates a keyboard event as a browser reports it for a certain keyboard layout. */
function press(key: string, code: string, held = '', keyCode = 0): KeyboardEvent {
  const has = (name: string) => held.split(' ').includes(name)
  return {
    key,
    code,
    keyCode,
    repeat: false,
    ctrlKey: has('ctrl'),
    altKey: has('alt'),
    shiftKey: has('shift'),
    metaKey: false,
    getModifierState: has,
  } as unknown as KeyboardEvent
}

it.each<[layout: string, event: KeyboardEvent, first: string | undefined, recorded: string | null]>([
  ['German Z', press('z', 'KeyY', 'ctrl'), 'undo', 'Mod+Z'],
  ['German +', press('+', 'BracketRight', 'ctrl'), 'zoomInInterfaceAlt', 'Mod+Shift+='],
  ['German -', press('-', 'Slash', 'ctrl'), 'zoomOutInterface', 'Mod+-'],
  ['German ^', press('Dead', 'Backquote', 'ctrl'), 'cycleRecentSpacesForward', 'Mod+`'],
  ['German AltGr+Q', press('@', 'KeyQ', 'AltGraph'), undefined, '@'],
  ['Polish AltGr+S', press('ś', 'KeyS', 'AltGraph', 83), undefined, 'ś'],
  ['French W', press('w', 'KeyZ', 'ctrl'), 'closeCurrentTab', 'Mod+W'],
  ['French 1', press('&', 'Digit1', 'ctrl'), 'goToWorkspaceTab1', 'Mod+1'],
  ['French Shift+1', press('1', 'Digit1', 'ctrl shift'), 'goToSpace1', 'Mod+Shift+1'],
  ['French ,', press(',', 'KeyM', 'ctrl'), 'openSettings', 'Mod+,'],
  ['French .', press('.', 'Comma', 'ctrl shift'), 'stopCurrentPane', 'Mod+.'],
  ['French AltGr+4 told as Ctrl+Alt', press('{', 'Digit4', 'ctrl alt AltGraph'), undefined, '{'],
  ['Dvorak K', press('k', 'KeyV', 'ctrl'), 'commandPalette', 'Mod+K'],
  ['Dvorak .', press('.', 'KeyE', 'ctrl'), 'stopCurrentPane', 'Mod+.'],
  ['Dvorak Shift+=', press('+', 'BracketRight', 'ctrl shift'), 'zoomInInterfaceAlt', 'Mod+Shift+='],
  ['Czech 1', press('+', 'Digit1', 'ctrl'), 'goToWorkspaceTab1', 'Mod+1'],
  ['Russian K', press('л', 'KeyK', 'ctrl'), 'commandPalette', 'Mod+K'],
  ['Hebrew W', press("'", 'KeyW', 'ctrl', 87), 'closeCurrentTab', 'Mod+W'],
])('%s runs the shortcut of the character on that key', (_, event, first, recorded) => {
  expect(findShortcutActionsForEvent(event, getDefaultShortcutBindings(), SCOPES)[0]).toBe(first)
  expect(bindingFromKeyEvent(event)).toBe(recorded)
})

it.each<[layout: string, event: KeyboardEvent, number: number | null]>([
  ['US 2', press('2', 'Digit2'), 2],
  ['US @', press('@', 'Digit2', 'shift'), null],
  ['French &', press('&', 'Digit1'), null],
  ['Spanish @', press('@', 'Digit2', 'AltGraph'), null],
  ['French é', press('é', 'Digit2'), null],
  ['French Shift+2', press('2', 'Digit2', 'shift'), 2],
  ['Arabic ٢', press('٢', 'Digit2'), 2],
])('%s chooses from a numbered list only if it types a digit', (_, event, number) => {
  expect(getNumberOfKey(event)).toBe(number)
})

it.each<[keys: string, event: KeyboardEvent, other: boolean, mac: boolean]>([
  ['A', press('a', 'KeyA'), true, true],
  ['Ctrl+A', press('a', 'KeyA', 'ctrl'), false, false],
  ['Enter', press('Enter', 'Enter'), false, false],
  ['AltGr+Q', press('@', 'KeyQ', 'ctrl alt AltGraph'), true, true],
  ['Alt+L', press('@', 'KeyL', 'alt'), false, true],
])('tells whether %s types a character', (_, event, other, mac) => {
  expect([typesCharacter(event, 'other'), typesCharacter(event, 'mac')]).toEqual([other, mac])
})

it.each([
  ['²', 'Digit2', 'focusExplorerScriptsTree'],
  ['{', 'Digit7', 'focusExplorerActivityTree'],
  ['µ', 'KeyM', 'toggleOverviewMap'],
])('Ctrl and the left Alt key run a shortcut, although Windows types %s', (key, code, command) => {
  for (const flags of ['AltGraph', 'ctrl alt AltGraph']) {
    const event = press(key, code, flags)
    noteAltKey({ key: 'Alt' })
    expect(findShortcutActionsForEvent(event, getDefaultShortcutBindings(), SCOPES)[0]).toBe(command)
    noteAltKey({ key: 'AltGraph' })
    expect(findShortcutActionsForEvent(event, getDefaultShortcutBindings(), SCOPES)).toEqual([])
  }
})

it('characters typed with Option on a Mac go to text fields, and only there', () => {
  const inText = { closest: () => ({}) } as unknown as EventTarget
  const nextConflict = (key: string, target: EventTarget | null) =>
    keyEventMatchesBinding({ ...press(key, 'KeyN', 'alt'), target }, 'Alt+N', 'mac')
  expect([nextConflict('Dead', inText), nextConflict('Dead', null)]).toEqual([false, true])
})
