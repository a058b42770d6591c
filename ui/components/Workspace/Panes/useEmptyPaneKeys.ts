import { panePalette, quickPaneTypes, runQuickPaneType } from '@/commands/palette/pane-palette.ts'
import { land, landInDialog } from '@/commands/shortcuts/landing.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { resolveShortcutScopes } from '@/commands/shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** Who types slower than that doesn't write a word. */
const WORD_MS = 1000

const COMMANDS = quickPaneTypes.map(({ command }) => command)

/**
 * In an empty pane a letter opens something, and what follows is for that. A word that begins with another letter is looked for
 * among what the pane could show.
 */
export function useEmptyPaneKeys(place: () => PaneTarget): (event: KeyboardEvent) => void {
  const store = useVelmora()
  const bindings = useShortcutBindings()
  /** A letter that opens nothing. */
  let begun = { letter: '', at: -Infinity }

  function open(event: KeyboardEvent): boolean {
    const id = matchShortcutEvent(event, COMMANDS, bindings.value, { extraScopes: ['emptyPane'] })
    const type = quickPaneTypes.find(({ command }) => command === id)
    return !!type && runQuickPaneType(store, place(), type)
  }
  return event => {
    const { altKey, ctrlKey, isComposing, key, metaKey, repeat, target, timeStamp } = event
    if (event.defaultPrevented || isComposing || repeat) return
    if (resolveShortcutScopes(target)[0] !== 'emptyPane') return
    const isText = key.length === 1 && !ctrlKey && !altKey && !metaKey
    const isInWord = isText && timeStamp - begun.at < WORD_MS
    const before = isInWord ? begun.letter : ''
    begun = { letter: '', at: -Infinity }
    if (before) {
      panePalette.openFor(place())
      landInDialog(before + key)
    } else if (open(event)) land(() => true)
    else if (isText && key !== ' ') begun = { letter: key, at: timeStamp }
    else return
    event.preventDefault()
    event.stopPropagation()
  }
}
