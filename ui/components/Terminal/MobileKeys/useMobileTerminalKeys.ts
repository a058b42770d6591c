import { useEventListener } from '@vueuse/core'
import { type Ref, ref } from 'vue'

export type MobileTerminalKey = 'esc' | 'tab' | 'ctrl' | 'ctrl-c' | 'up' | 'down' | 'left' | 'right' | 'paste'
const ARROWS: Readonly<Partial<Record<MobileTerminalKey, [letter: string, key: string]>>> = {
  up: ['A', 'ArrowUp'],
  down: ['B', 'ArrowDown'],
  right: ['C', 'ArrowRight'],
  left: ['D', 'ArrowLeft'],
}
const NAMES: Readonly<Partial<Record<MobileTerminalKey, string>>> = { esc: 'Escape', tab: 'Tab' }
const BYTES: Readonly<Partial<Record<MobileTerminalKey, string>>> = {
  esc: '\x1b',
  tab: '\t',
  'ctrl-c': '\x03',
}

/** What a program gets for a key of the bar. */
export function mobileKeyInput(key: MobileTerminalKey, applicationCursorKeys: boolean): string {
  const arrow = ARROWS[key]
  return arrow ? `\x1b${applicationCursorKeys ? 'O' : '['}${arrow[0]}` : (BYTES[key] ?? '')
}
/** What Ctrl makes of a character; most stay what they are. */
export function withCtrl(character: string): string {
  if (character === ' ') return '\0'
  if (character === '?') return '\x7f'
  const code = character.toUpperCase().charCodeAt(0)
  return code >= 64 && code <= 95 ? String.fromCharCode(code & 31) : character
}

/** The keys that a phone's keyboard lacks, for a terminal or for the editor in which its next command is written. */
export function useMobileTerminalKeys(target: {
  surface: Readonly<Ref<HTMLElement | null>>
  /** The editor, while that has the command; otherwise keys go to the program. */
  editor: () => HTMLElement | null
  sendInput: (text: string) => void
  paste: () => unknown
  usesApplicationCursorKeys: () => boolean
}): { ctrlArmed: Ref<boolean>; press: (key: MobileTerminalKey) => void } {
  const ctrlArmed = ref(false)
  function pressInEditor(editor: HTMLElement, key: string, ctrlKey = false): void {
    const event = new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true, cancelable: true })
    const isFree = editor.dispatchEvent(event)
    // Only the browser itself moves the caret for a key.
    if (isFree && (key === 'ArrowLeft' || key === 'ArrowRight'))
      getSelection()?.modify('move', key === 'ArrowLeft' ? 'backward' : 'forward', 'character')
  }
  /** Whether the character was taken for one with Ctrl. */
  function takeWithCtrl(character: string | null): boolean {
    if (!ctrlArmed.value || character?.length !== 1) return false
    ctrlArmed.value = false
    const editor = target.editor()
    if (editor) pressInEditor(editor, character, true)
    else target.sendInput(withCtrl(character))
    return true
  }
  // Keyboards on the screen often tell only of the text, others only of the key.
  const hear = (read: (event: Event) => string | null) => (event: Event) => {
    if (!event.isTrusted || !takeWithCtrl(read(event))) return
    event.preventDefault()
    event.stopPropagation()
  }
  useEventListener(
    target.surface,
    'keydown',
    hear(event => (event as KeyboardEvent).key),
    { capture: true },
  )
  useEventListener(
    target.surface,
    'beforeinput',
    hear(event => (event as InputEvent).data),
    { capture: true },
  )

  return {
    ctrlArmed,
    press(key) {
      if (key === 'ctrl') ctrlArmed.value = !ctrlArmed.value
      else if (key === 'paste') void target.paste()
      else {
        const editor = target.editor()
        if (!editor) target.sendInput(mobileKeyInput(key, target.usesApplicationCursorKeys()))
        else if (key === 'ctrl-c') pressInEditor(editor, 'c', true)
        else pressInEditor(editor, NAMES[key] ?? ARROWS[key]![1])
      }
    },
  }
}
