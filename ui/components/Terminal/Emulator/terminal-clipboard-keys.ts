import type { Terminal } from '@xterm/xterm'
import { findShortcutActionsForEvent } from '@/commands/shortcuts/key-events.ts'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { copyText, readClipboardText } from '@/platform/clipboard.ts'
import type { ShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'

type TerminalTextSource = Pick<Terminal, 'getSelection' | 'paste'>
type OnError = (error: unknown) => void

export async function copySelectionOfTerminal(terminal: TerminalTextSource): Promise<void> {
  const text = terminal.getSelection()
  if (text) await copyText(text)
}
export async function pasteClipboardIntoTerminal(
  terminal: TerminalTextSource,
  onError: OnError,
): Promise<void> {
  const text = cleanPastedText((await readClipboardText().catch(onError)) ?? '')
  if (text) terminal.paste(text)
}

const ACTIONS = {
  copyTerminalSelection: copySelectionOfTerminal,
  pasteIntoTerminal: pasteClipboardIntoTerminal,
}
type ClipboardAction = keyof typeof ACTIONS

/** Copies or pastes if the key is a shortcut for that, in a terminal outside of panes. Returns whether it is. */
export function handleTerminalClipboardKeys(
  event: KeyboardEvent,
  terminal: TerminalTextSource,
  {
    actions = ['copyTerminalSelection', 'pasteIntoTerminal'],
    bindings,
    onError,
  }: { actions?: readonly ClipboardAction[]; bindings: ShortcutBindings; onError: OnError },
): boolean {
  if (event.type !== 'keydown') return false
  const [first] = findShortcutActionsForEvent(event, bindings, ['terminalPane'])
  const action = actions.find(id => id === first)
  if (!action) return false
  event.preventDefault()
  event.stopPropagation()
  void ACTIONS[action](terminal, onError)
  return true
}
