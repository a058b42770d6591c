import { nextTick, onScopeDispose } from 'vue'
import { useInbox } from '@/store/inbox/inbox.ts'
import type { InboxCommand } from './useInboxListKeyboard.ts'

/** Letters that follow each other quicker are a sentence. */
const PAUSE_MS = 600
/** So long the key for "done" may still turn out to begin a word. */
const HOLD_MS = 300

const PROMPT = '[data-inbox-overlay] [data-shortcut-scope="aiPanePrompt"] [contenteditable="true"]'

function writeInPrompt(text: string): void {
  const prompt = document.querySelector<HTMLElement>(PROMPT)
  if (!prompt?.checkVisibility() || prompt.closest('[inert]')) return
  prompt.focus({ preventScroll: true })
  const selection = getSelection()
  selection?.selectAllChildren(prompt)
  selection?.collapseToEnd()
  document.execCommand('insertText', false, text)
}

/**
 * Beside a request that waits stands the prompt of its thread, and who answers there may still have the keyboard in the list,
 * where letters are commands. A sentence is written in that prompt, and none of its letters puts the request away. Gives what
 * tells whether a key is dealt with; `act` does what its command says.
 */
export function useWordsForThread(): (
  event: KeyboardEvent,
  command: InboxCommand | null,
  act: () => void,
) => boolean {
  const { inboxCheckedKeys, isInboxSelectionSettled, selectedInboxItem, selectedInboxKey } = useInbox()
  let wroteAt = -Infinity
  let held: { letter: string; act: () => void; timer: number } | null = null
  function take(): typeof held {
    const taken = held
    held = null
    clearTimeout(taken?.timer)
    return taken
  }
  onScopeDispose(take)

  function isTaken(event: KeyboardEvent, command: InboxCommand | null, act: () => void): boolean {
    const { altKey, ctrlKey, isComposing, key, metaKey, repeat, timeStamp } = event
    const item = selectedInboxItem.value
    const isText = key.length === 1 && !altKey && !ctrlKey && !metaKey && !isComposing
    const isWaiting = item?.bucket === 'needsYou' && item.source.kind === 'ai' && !inboxCheckedKeys.value.size
    if (isText && isWaiting && (timeStamp - wroteAt < PAUSE_MS || (!command && /\p{L}/u.test(key)))) {
      wroteAt = timeStamp
      writeInPrompt((take()?.letter ?? '') + key)
      return true
    }
    const before = command && take()
    if (before) {
      before.act()
      // By then the next item is selected.
      void nextTick(act)
      return true
    }
    if (!isText || !isWaiting || command !== 'inboxDone' || repeat || !isInboxSelectionSettled()) return false
    held = {
      letter: key,
      act: () => selectedInboxKey.value === item.key && act(),
      timer: window.setTimeout(() => take()?.act(), HOLD_MS),
    }
    return true
  }
  return (event, command, act) => {
    if (event.defaultPrevented || !isTaken(event, command, act)) return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }
}
