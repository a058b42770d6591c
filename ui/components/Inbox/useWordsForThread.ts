import { nextTick, onScopeDispose } from 'vue'
import { tellLost } from '@/commands/held-keys/waiting-words.ts'
import { useInbox } from '@/store/inbox/inbox.ts'
import type { InboxCommand } from './useInboxCommand.ts'

/** Letters that follow each other quicker are a sentence. */
const PAUSE_MS = 600
/** So long a command may still turn out to begin a word. */
const HOLD_MS = 450

/** The prompt of an item that was only just selected may take its time. */
const PATIENCE_MS = 5000
const RETRY_MS = 50

const PROMPT = '[data-inbox-overlay] [data-shortcut-scope="aiPanePrompt"] [contenteditable="true"]'

/** False while it isn't there. */
function writeInPrompt(text: string, subject: string | null): boolean {
  const prompt = document.querySelector<HTMLElement>(PROMPT)
  if (!prompt?.checkVisibility() || prompt.closest('[inert]')) return false
  if (prompt.closest<HTMLElement>('[data-subject]')?.dataset.subject !== subject) return false
  prompt.focus({ preventScroll: true })
  const selection = getSelection()
  selection?.selectAllChildren(prompt)
  selection?.collapseToEnd()
  document.execCommand('insertText', false, text)
  return true
}

/**
 * Letters are commands in the list. Beside a thread stands its prompt, though, and who answers there
 * may still have the keyboard in the list: a sentence is written in that prompt, and none of its letters does anything else.
 * Gives what tells whether a key is dealt with; `act` does what its command says.
 */
export function useWordsForThread(): (
  event: KeyboardEvent,
  command: InboxCommand | null,
  act: () => void,
) => boolean {
  const inbox = useInbox()
  const { inboxCheckedKeys, isInboxSelectionSettled, selectedInboxItem, selectedInboxKey } = inbox
  let typedAt = -Infinity
  /** What was typed since the last pause, as long as it may still be commands. */
  let letters = ''
  let isSentence = false
  /** The item for which it was begun. */
  let begunFor: string | null = null
  let held: (() => void)[] = []
  let timer = 0
  function take(): typeof held {
    const taken = held
    held = []
    clearTimeout(timer)
    return taken
  }
  let unwritten = ''
  let retry = 0
  function write(text: string): void {
    clearTimeout(retry)
    // The first letter has led to another one.
    if (text && begunFor && selectedInboxKey.value !== begunFor) inbox.setSelectedInboxKey(begunFor)
    unwritten += text
    const isMeant = selectedInboxKey.value === begunFor && performance.now() - typedAt < PATIENCE_MS
    if (!isMeant) retry = window.setTimeout(giveUp, PAUSE_MS)
    else if (!unwritten || writeInPrompt(unwritten, begunFor)) unwritten = ''
    else retry = window.setTimeout(write, RETRY_MS, '')
  }
  /** The first letter has put away the item for which they were. */
  function giveUp(): void {
    tellLost(unwritten)
    unwritten = ''
  }
  const runHeld = () => take().forEach(act => act())
  onScopeDispose(() => {
    take()
    clearTimeout(retry)
  })

  function isTaken(event: KeyboardEvent, command: InboxCommand | null, act: () => void): boolean {
    const { altKey, ctrlKey, isComposing, key, metaKey, repeat, timeStamp } = event
    const isText = key.length === 1 && !altKey && !ctrlKey && !metaKey && !isComposing
    const isLetter = isText && /\p{L}/u.test(key)
    const item = selectedInboxItem.value
    const hasPrompt = item?.source.kind === 'ai' && !inboxCheckedKeys.value.size
    if (isText) {
      if (timeStamp - typedAt > PAUSE_MS)
        [letters, isSentence, begunFor] = ['', false, selectedInboxKey.value]
      typedAt = timeStamp
      isSentence ||= isLetter && !command
      if (isSentence) {
        take()
        if (hasPrompt) write(letters + key)
        letters = ''
        return true
      }
      const isWithin = key === ' ' && letters.trim() !== ''
      letters += key
      if (isWithin) return true
    }
    const isMove = command === 'inboxNext' || command === 'inboxPrevious'
    // No word begins with the same letter twice.
    if (held.length && command && (isMove || !isLetter || letters === key.repeat(letters.length))) {
      runHeld()
      // By then the next item is selected.
      void nextTick(act)
      return true
    }
    // Beside a prompt only who doesn't write on has given a command.
    if (!isLetter || !hasPrompt || isMove || repeat || !isInboxSelectionSettled()) return false
    held.push(() => selectedInboxKey.value === item.key && act())
    clearTimeout(timer)
    timer = window.setTimeout(runHeld, HOLD_MS)
    return true
  }
  return (event, command, act) => {
    if (event.defaultPrevented || !isTaken(event, command, act)) return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }
}
