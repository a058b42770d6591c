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

/** Returns what a program receives when a key of the bar is pressed. */
export function mobileKeyInput(key: MobileTerminalKey, applicationCursorKeys: boolean): string {
  const arrow = ARROWS[key]
  return arrow ? `\x1b${applicationCursorKeys ? 'O' : '['}${arrow[0]}` : (BYTES[key] ?? '')
}
/** The control character for a key; keys without one stay the same. */
export function withCtrl(character: string): string {
  if (character === ' ') return '\0'
  if (character === '?') return '\x7f'
  const code = character.toUpperCase().charCodeAt(0)
  return code >= 64 && code <= 95 ? String.fromCharCode(code & 31) : character
}

/** Keys that a phone's keyboard lacks, for a terminal or for the editor of its next command. */
export function useMobileTerminalKeys(target: {
  surface: Readonly<Ref<HTMLElement | null>>
  /** Returns the composer's editor while it gets the keys, or null while a program gets them. */
  editor: () => HTMLElement | null
  sendInput: (text: string) => void
  paste: () => unknown
  usesApplicationCursorKeys: () => boolean
}): { ctrlArmed: Ref<boolean>; press: (key: MobileTerminalKey) => void } {
  const ctrlArmed = ref(false)
  function pressInEditor(editor: HTMLElement, key: string, ctrlKey = false): void {
    const event = new KeyboardEvent('keydown', { key, ctrlKey, bubbles: true, cancelable: true })
    // The editor ignores keys while an on-screen keyboard composes a word, unless they have this mark.
    Object.assign(event, { synthetic: true })
    const isFree = editor.dispatchEvent(event)
    // Browsers don't move the caret for a simulated key, so move it here.
    if (isFree && (key === 'ArrowLeft' || key === 'ArrowRight'))
      getSelection()?.modify('move', key === 'ArrowLeft' ? 'backward' : 'forward', 'character')
  }

  /** The word that an on-screen keyboard is still composing, and hasn't sent yet. */
  let word = ''
  useEventListener(target.surface, 'compositionupdate', ({ data }: CompositionEvent) => (word = data))
  useEventListener(target.surface, 'compositionend', () => (word = ''))
  /** Ends the composition and returns the word, which the widget then doesn't send. */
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
  /**
   * Deletes a character that was typed after Ctrl, and sends its combination instead. Browsers can't prevent the typing itself.
   */
  function takeBack(character: string): void {
    const editor = target.editor()
    if (editor) pressInEditor(editor, 'Backspace')
    else takeWord()
    pressWithCtrl(character)
  }
  /** Returns the character if it is to be combined with Ctrl. */
  function takeForCtrl(character: string | null | undefined): string | null {
    if (!ctrlArmed.value || character?.length !== 1) return null
    ctrlArmed.value = false
    return character
  }
  // Handles a typed character while Ctrl is active. Some on-screen keyboards report only the text, others only the key.
  const hear = (read: (event: Event) => string | null) => (event: Event) => {
    const character = event.isTrusted ? takeForCtrl(read(event)) : null
    if (character === null) return
    event.preventDefault()
    event.stopPropagation()
    if (event.cancelable) pressWithCtrl(character)
    else setTimeout(takeBack, 0, character)
  }
  /** Browsers with `EditContext` report an editor's text there instead of by input events. */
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
