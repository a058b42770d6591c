import { panePalette, quickPaneTypes, runQuickPaneType } from '@/commands/palette/pane-palette.ts'
import { landInDialog } from '@/commands/shortcuts/landing.ts'
import { matchShortcutEvent } from '@/commands/shortcuts/local-shortcuts.ts'
import { resolveShortcutScopes } from '@/commands/shortcuts/scope-resolution.ts'
import { useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { typesCharacter } from '@/settings/shortcuts/event-key.ts'
import type { PaneTarget } from '@/store/workspace/panes/open-pane-request.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const COMMANDS = quickPaneTypes.map(({ command }) => command)

/**
 * Handles letters that are typed in an empty pane. Some open a certain kind of pane, as the pane's menu shows. All others begin a
 * search.
 */
export function useEmptyPaneKeys(place: () => PaneTarget): (event: KeyboardEvent) => void {
  const store = useVelmora()
  const bindings = useShortcutBindings()

  function open(event: KeyboardEvent): boolean {
    const id = matchShortcutEvent(event, COMMANDS, bindings.value, { extraScopes: ['emptyPane'] })
    const type = quickPaneTypes.find(({ command }) => command === id)
    return !!type && runQuickPaneType(store, place(), type)
  }
  return event => {
    const { isComposing, key, repeat, target } = event
    if (event.defaultPrevented || isComposing || repeat) return
    if (resolveShortcutScopes(target)[0] !== 'emptyPane') return
    if (open(event)) event.preventDefault()
    else if (/\S/.test(key) && typesCharacter(event)) {
      panePalette.openFor(place())
      // Focus the search field at once. The browser then types the letter into it, as it does that after this event.
      void landInDialog()
    } else return
    event.stopPropagation()
  }
}
