import type { Terminal } from '@xterm/xterm'
import { findShortcutActionsForEvent } from '@/commands/shortcuts/key-events.ts'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { copyText, readClipboardText } from '@/platform/clipboard.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import type { ShortcutBindings } from '@/settings/shortcuts/shortcut-commands.ts'

type TerminalTextSource = Pick<Terminal, 'getSelection' | 'modes' | 'paste'>
type OnError = (error: unknown) => void

export async function copySelectionOfTerminal(terminal: TerminalTextSource): Promise<void> {
  const text = terminal.getSelection()
  if (text) await copyText(text)
}
/**
 * Pastes a text into a terminal. If its program doesn't know where a paste begins and ends, it takes each line as if Enter had been
 * pressed, and a shell runs them all. So the person is asked before.
 */
export async function pasteIntoTerminal(terminal: TerminalTextSource, pasted: string): Promise<void> {
  const text = cleanPastedText(pasted)
  if (!text) return
  const lines = text.trimEnd().split(/\r\n?|\n/).length
  if (lines > 1 && !terminal.modes.bracketedPasteMode) {
    const answer = await askConfirmation({
      title: `Paste ${lines} lines?`,
      description:
        'This program takes each line as if you had pressed Enter after it. A shell runs it at once.',
      confirmLabel: 'Paste',
    })
    if (answer !== true) return
  }
  terminal.paste(text)
}
export async function pasteClipboardIntoTerminal(
  terminal: TerminalTextSource,
  onError: OnError,
): Promise<void> {
  await pasteIntoTerminal(terminal, (await readClipboardText().catch(onError)) ?? '')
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
