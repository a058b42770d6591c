const FIELDS = 'input, textarea, [contenteditable="true"]'
/** They ask for something, or lead elsewhere. */
const ENDS = new Set(['Enter', 'Escape', 'Tab'])
/** Between two words people rest for less. */
const PAUSE_MS = 600
const LONGEST_WAIT_MS = 8000
/** What opens may take the keyboard a while after it was asked to open. */
const SETTLE_MS = 1000

let lastTyped = -Infinity
/** The last thing that somebody did was to write a letter. */
let isMidSentence = false
let isListening = false
/** Somebody asks for something by other means than a key. */
export const noteTurning = (): void => void (isMidSentence = false)
/** To be called once before it matters. */
export function noteTyping(): void {
  if (isListening) return
  isListening = true
  const note = ({ altKey, ctrlKey, isTrusted, key, metaKey, target }: KeyboardEvent) => {
    const isInField = isTrusted && target instanceof Element && target.closest(FIELDS) !== null
    if (isInField) lastTyped = performance.now()
    if (key.length === 1) isMidSentence = isInField && !altKey && !ctrlKey && !metaKey
    else if (ENDS.has(key)) isMidSentence = false
  }
  document.addEventListener('keydown', note, { capture: true })
  document.addEventListener('pointerdown', noteTurning, { capture: true })
  // Another window, or a page in a pane.
  window.addEventListener('blur', noteTurning)
}

/**
 * Whether somebody went on to write since they asked for what opens only now. It comes beside them: the rest of their sentence
 * isn't for it.
 */
export const isWritingOn = (): boolean =>
  isMidSentence && document.activeElement?.closest(FIELDS)?.checkVisibility() === true

/** The pane in which a sentence or command is half written. What a plain terminal holds nobody knows. */
export function findPaneWrittenIn(): string | null {
  const field = globalThis.document?.activeElement?.closest<HTMLElement>(FIELDS)
  const text = field && 'value' in field ? field.value : field?.textContent
  const isWritten = !!text || field?.matches('.xterm-helper-textarea')
  return (isWritten && field?.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId) || null
}

/** What an agent opens must not come under hands that are typing: the next Enter would be for it. */
export async function untilHandsRest(): Promise<void> {
  const start = performance.now()
  while (performance.now() - lastTyped < PAUSE_MS && performance.now() - start < LONGEST_WAIT_MS)
    await new Promise(done => setTimeout(done, PAUSE_MS / 4))
}

/**
 * Who talks with the assistant goes on talking, whatever it opens. `returnTo` is told the pane in which they do, if it is
 * one. Gives how it ends.
 */
export function keepKeyboard(returnTo: (paneId: string) => void): () => void {
  const held = document.activeElement
  const field = held instanceof HTMLElement ? held.closest<HTMLElement>(FIELDS) : null
  if (!field?.closest('[data-ai-thread-surface], [data-shortcut-scope="aiRailPane"]')) return () => {}
  let hasMoved = false
  const noteMove = (event: Event) => {
    if (event.isTrusted && (event.type === 'pointerdown' || (event as KeyboardEvent).key === 'Tab'))
      hasMoved = true
  }
  const giveBack = ({ target }: FocusEvent) => {
    const taker = target as Element
    if (hasMoved || taker === field) return
    // A dialog that must be answered first has the keyboard for itself; the settings stand beside the conversation.
    const dialog = taker.closest('[role="dialog"], [role="alertdialog"]')
    if (dialog && !dialog.matches('.velmora-settings-view')) return
    queueMicrotask(() => {
      // What was opened in another tab hides it.
      if (!field.isConnected || !field.checkVisibility()) return
      field.focus({ preventScroll: true })
      const pane = field.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId
      if (pane) returnTo(pane)
    })
  }
  document.addEventListener('pointerdown', noteMove, { capture: true })
  document.addEventListener('keydown', noteMove, { capture: true })
  document.addEventListener('focusin', giveBack)
  const end = () => {
    document.removeEventListener('pointerdown', noteMove, { capture: true })
    document.removeEventListener('keydown', noteMove, { capture: true })
    document.removeEventListener('focusin', giveBack)
  }
  return () => void setTimeout(end, SETTLE_MS)
}
