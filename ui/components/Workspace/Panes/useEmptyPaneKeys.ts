import { onScopeDispose } from 'vue'
import { panePalette, quickPaneTypes, runQuickPaneType } from '@/commands/palette/pane-palette.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { isCapturingShortcut } from '@/commands/shortcuts/registries.ts'
import { resolveShortcutScopes } from '@/commands/shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { typeIntoNextField, takeTypedAhead } from '@/commands/held-keys/waiting-words.ts'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** By then most people have typed the second letter of a word. */
const NEXT_LETTER_MS = 500
/** A letter that means nothing by itself can wait for the others, too. */
const SLOW_LETTER_MS = 1000

const COMMANDS = quickPaneTypes.map(({ command }) => command)

/**
 * In an empty pane a letter opens something, but a word doesn't: many believe to be in a terminal. What is typed there is
 * looked for among what the pane could show.
 */
export function useEmptyPaneKeys(place: () => PaneTarget): (event: KeyboardEvent) => void {
  const store = useVelmora()
  const bindings = useShortcutBindings()
  let begun = ''
  let waiting: ReturnType<typeof setTimeout> | undefined

  function forget(): void {
    clearTimeout(waiting)
    begun = ''
  }
  onScopeDispose(forget)
  function lookFor(words: string): void {
    forget()
    panePalette.openFor(place())
    typeIntoNextField(words)
  }
  function begin(letter: string, pane: Element, act: (() => boolean) | null): void {
    begun = letter
    const end = () => {
      forget()
      if (pane.contains(document.activeElement)) act?.()
    }
    // After a halt of the computer the next letter waits, too, and is heard first.
    const listen = () => (waiting = setTimeout(end))
    waiting = setTimeout(listen, act ? NEXT_LETTER_MS : SLOW_LETTER_MS)
  }

  return event => {
    const { altKey, ctrlKey, currentTarget, isComposing, key, metaKey, repeat, target } = event
    if (isCapturingShortcut.value || event.defaultPrevented || isComposing || repeat) return
    if (resolveShortcutScopes(target)[0] !== 'emptyPane') return
    const id = matchShortcutEvent(event, COMMANDS, bindings.value)
    const type = quickPaneTypes.find(({ command }) => command === id)
    const act = type ? () => runQuickPaneType(store, place(), type) : null
    const isText = key.length === 1 && !ctrlKey && !altKey && !metaKey
    if (isText && (begun || key !== ' ')) {
      const before = begun || takeTypedAhead()
      if (before) lookFor(before + key)
      else begin(key, currentTarget as Element, act)
    } else if (begun && key === 'Enter') lookFor(begun)
    else if (begun && (key === 'Backspace' || key === 'Escape')) forget()
    else if (isText || !act?.()) return
    event.preventDefault()
    event.stopPropagation()
  }
}
