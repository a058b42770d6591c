import { askedAt } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { isEditableElement } from './scope-resolution.ts'

/** Nobody has read sooner what they hadn't seen before. */
export const READING_MS = 600
/** Who answers so soon after they were told that the request is elsewhere hasn't read that. */
const TELLING_MS = 1500
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'

/** Until when keys answer nothing: what a key has led to is still on its way, or had only just come into view. */
let unreadUntil = -Infinity
let isOnItsWay = false
/** For a key that may have led to another request than the one that was meant: what answers it is heard only after a moment. */
export function ignoreAnswersUntilRead(): void {
  unreadUntil = performance.now() + READING_MS
}
/** For a key that leads to a request elsewhere: what answers it isn't meant for any field that has the keyboard on the way. */
export async function ignoreAnswersOnTheWay(go: () => Promise<void>): Promise<void> {
  isOnItsWay = true
  try {
    await go()
  } finally {
    isOnItsWay = false
    ignoreAnswersUntilRead()
  }
}
let toldAt = -Infinity
let request: Promise<HTMLElement | null> = Promise.resolve(null)
/**
 * For a key that found nothing to answer where the person is: an answer in the same breath is no text for what has the
 * keyboard. It is for `coming`, if that is there a moment later.
 */
export function dropNextAnswer(coming: Promise<HTMLElement | null> = Promise.resolve(null)): void {
  toldAt = performance.now()
  request = coming
  void coming.then(isThere => isThere && coming === request && (toldAt = -Infinity))
}
export const findComingRequest = (): Promise<HTMLElement | null> => request
/** A number may as well begin what they write on. */
export function isNumberForOther({ key }: KeyboardEvent): boolean {
  const isMeant = /^\d$/.test(key) && askedAt() - toldAt < TELLING_MS
  if (isMeant) toldAt = -Infinity
  return isMeant
}
let answeredAt = -Infinity
/** Who goes on in the same breath may mean what this agent asks next, which isn't there yet. */
export const hasJustAnswered = (): boolean => askedAt() - answeredAt < READING_MS
export const isUnread = (): boolean => askedAt() < unreadUntil || isOnItsWay
/** Who goes back to their work at once would believe it answered. */
export const tellTooSoon = (): void =>
  void useToastQueue().add({
    id: 'unread-request',
    title: 'Too soon to answer',
    description: 'The request had only just come into view. Press the key again to answer it.',
  })
export function isTooSoonToAnswer({ altKey, ctrlKey, key, metaKey }: KeyboardEvent): boolean {
  if (!altKey && !ctrlKey && !metaKey) {
    // An answer in the same breath was meant for what isn't here.
    const isForOther = askedAt() - toldAt < TELLING_MS && /^\d$|^Enter$/.test(key)
    toldAt = -Infinity
    if (isForOther) return true
  }
  const isAnswer = /^[\d ]$|^Enter$/.test(key) && !altKey && !ctrlKey && !metaKey
  const holder = document.activeElement
  const isAtRequest = holder?.closest(REQUEST) && !isEditableElement(holder)
  if (!isUnread()) {
    if (isAnswer && isAtRequest) answeredAt = askedAt()
    return false
  }
  // Who writes on has turned to something else.
  if (!isAnswer) isOnItsWay &&= key.length > 1
  if (!isAnswer || !(isOnItsWay || isAtRequest)) return false
  tellTooSoon()
  return true
}
