import { shallowRef } from 'vue'
import { insert } from '../held-keys/waiting-words.ts'

// Who has answered an agent only in passing, but was kept there, may write on as if they were back. Neither place acts on such words
// unseen: the agent doesn't get them by the first key, and the key that leads back takes them along, where nothing runs them.

export interface StrayWords {
  /** Takes them out of where they stand; empty when they are no text by themselves. */
  take: (mayHaveLines: boolean) => string
}
const stray = shallowRef<StrayWords | null>(null)
export const isStray = (words: StrayWords): boolean => stray.value === words
export const areWordsStray = (): boolean => stray.value !== null
/** So long somebody may not have seen that the first key sent nothing. */
const READ_MS = 2000
let heldBackAt = -Infinity
export const noteHeldBack = (): void => void (heldBackAt = performance.now())
export const mayBelieveSent = (): boolean => performance.now() - heldBackAt < READ_MS
export const noteStray = (words: StrayWords): void => void (stray.value = words)
/** Gives them to whoever takes them along. */
export function endStray(): StrayWords | null {
  const words = stray.value
  stray.value = null
  return words
}

const TERMINAL = '.xterm-helper-textarea'
/** To the field for which they were meant, which has the keyboard. */
export function bringStray(words: StrayWords, field: Element): void {
  const isTerminal = field.matches(TERMINAL)
  // It takes no words while a key is down, and that which led away was let go elsewhere.
  if (isTerminal) field.dispatchEvent(new KeyboardEvent('keyup', { key: 'Shift' }))
  const text = words.take(!isTerminal && !field.matches('input'))
  if (text) insert(text)
}
