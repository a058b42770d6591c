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
    // Else the editor takes it for a part of the word that is being written.
    Object.assign(event, { synthetic: true })
    const isFree = editor.dispatchEvent(event)
    // Only the browser itself moves the caret for a key.
    if (isFree && (key === 'ArrowLeft' || key === 'ArrowRight'))
      getSelection()?.modify('move', key === 'ArrowLeft' ? 'backward' : 'forward', 'character')
  }

  /** What a keyboard on the screen holds back of a word until the next one begins. */
  let word = ''
  useEventListener(target.surface, 'compositionupdate', ({ data }: CompositionEvent) => (word = data))
  useEventListener(target.surface, 'compositionend', () => (word = ''))
  /** Has the keyboard let go of it. The widget forgets it then. */
  function takeWord(): string {
    const taken = word
    const field = document.activeElement
    if (!taken || !(field instanceof HTMLElement)) return ''
    field.blur()
    field.focus({ preventScroll: true })
    return taken
  }

  function pressWithCtrl(character: string): void {
    const editor = target.editor()
    if (editor) pressInEditor(editor, character, true)
    else target.sendInput(withCtrl(character))
  }
  /** The beginning of a word can't be held back, only taken away again. */
  function takeBack(character: string): void {
    const editor = target.editor()
    if (editor) pressInEditor(editor, 'Backspace')
    else takeWord()
    pressWithCtrl(character)
  }
  /** The character that is to be one with Ctrl. */
  function takeForCtrl(character: string | null | undefined): string | null {
    if (!ctrlArmed.value || character?.length !== 1) return null
    ctrlArmed.value = false
    return character
  }
  // Keyboards on the screen often tell only of the text, others only of the key.
  const hear = (read: (event: Event) => string | null) => (event: Event) => {
    const character = event.isTrusted ? takeForCtrl(read(event)) : null
    if (character === null) return
    event.preventDefault()
    event.stopPropagation()
    if (event.cancelable) pressWithCtrl(character)
    else setTimeout(takeBack, 0, character)
  }
  /** Some browsers tell an editor of its text in a way of their own. */
  function hearEditor(editor: HTMLElement): void {
    const { editContext } = editor as { editContext?: EventTarget | null }
    const hearText = (event: Event) => {
      const character = takeForCtrl((event as Event & { text?: string }).text)
      if (character !== null) setTimeout(takeBack, 0, character)
    }
    editContext?.addEventListener('textupdate', hearText, { once: true })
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
      const editor = target.editor()
      const begun = editor ? '' : takeWord()
      const isSent = !editor && key !== 'ctrl' && key !== 'paste'
      const input = begun + (isSent ? mobileKeyInput(key, target.usesApplicationCursorKeys()) : '')
      if (input) target.sendInput(input)
      if (key === 'ctrl') {
        ctrlArmed.value = !ctrlArmed.value
        if (editor) hearEditor(editor)
      } else if (key === 'paste') void target.paste()
      else if (editor && key === 'ctrl-c') pressInEditor(editor, 'c', true)
      else if (editor) pressInEditor(editor, NAMES[key] ?? ARROWS[key]![1])
    },
  }
}
