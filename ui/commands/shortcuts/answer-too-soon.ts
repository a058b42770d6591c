import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { askedAt } from '@/platform/hand.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { isEditableElement } from './scope-resolution.ts'

// Only a request that somebody had before their eyes when they pressed the key for it is answered at once. Wherever else the key
// leads, or is still on its way to, an answer counts only once it can have been read there.

/** Nobody has read sooner what they hadn't seen before. */
const READING_MS = 600
/** Who answers so soon after they were told that the request is elsewhere hasn't read that. */
const TELLING_MS = 1500
/** So long somebody may believe that their answer hasn't arrived, and give it again. */
const DOUBTING_MS = 4000
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const THREAD = '[data-ai-thread-surface]'
const NOTICE = 'unread-request'
/** Enough of a command to know it. */
const SAID_LENGTH = 100

/** From when on answers count; never while the request is still on its way. */
let readFrom = -Infinity
/** For a key that may have led to another request than the one that was meant. */
export function ignoreAnswersUntilRead(): void {
  readFrom = performance.now() + READING_MS
}
/** For a key that leads to a request elsewhere: what answers it isn't meant for any field that has the keyboard on the way. */
export async function ignoreAnswersOnTheWay(go: () => Promise<void>): Promise<void> {
  readFrom = Infinity
  // Pressed again it has found one.
  told = null
  try {
    await go()
  } finally {
    ignoreAnswersUntilRead()
  }
}
export const isUnread = (at = askedAt()): boolean => at < readFrom

/** What somebody has answered last, unless they have turned to something else since. */
let last: { at: number; isRefused?: boolean; isAware?: boolean } | null = null
const isRecent = () => last !== null && askedAt() - last.at < DOUBTING_MS
/** What the key leads to now is another request, and they may take it for the one that they have answered. */
export const mayDoubtAnswer = (): boolean => isRecent() && !last?.isAware
/** Who presses the key again because their answer didn't count still means that request. */
export function takeRefusal(): boolean {
  const isMeant = isRecent() && last?.isRefused === true
  if (last) last.isRefused = false
  return isMeant
}
/** Who has looked for longer at what comes of their answer knows where they are. */
const PASSING_MS = 3000
let answeredAt = -Infinity
/** Somebody has answered by key, or believes so. */
export const hasJustAnswered = (): boolean => performance.now() - answeredAt < PASSING_MS
export function noteAnswer(): void {
  answeredAt = askedAt()
  // Who gives it again after it came too soon knows that the key leads from one to the next, as long as they go on.
  last = { at: askedAt(), isAware: last?.isRefused || (isRecent() && last?.isAware) }
  useToastQueue().remove(NOTICE)
}

type Coming = Promise<HTMLElement | null>
let told: { at: number; coming: Coming } | null = null
/**
 * For a key that found nothing to answer where the person is: an answer in the same breath is no text for what has the
 * keyboard. It is for `coming`, if that is there a moment later.
 */
export function dropNextAnswer(coming: Coming = Promise.resolve(null)): void {
  const now = { at: performance.now(), coming }
  const isInDoubt = mayDoubtAnswer()
  told = now
  void coming.then(isThere => {
    if (isThere && told === now) told = null
    if (isThere && isInDoubt) ignoreAnswersUntilRead()
  })
}
function takeTold(): Coming | null {
  const coming = told && askedAt() - told.at < TELLING_MS ? told.coming : null
  told = null
  return coming
}
/** What a number is for, if not for what has the keyboard. It may as well begin what they write on. */
export const takeComing = ({ key }: KeyboardEvent): Coming | null => (/^\d$/.test(key) ? takeTold() : null)

/** Who goes back to their work at once would believe it answered, or take it for another one. */
export function tellTooSoon(): void {
  answeredAt = askedAt()
  last = { at: answeredAt, isRefused: true }
  const request = document.activeElement?.closest(REQUEST)
  const agent = request?.closest(THREAD)?.closest('[aria-label]')?.ariaLabel
  const asked = [request?.ariaLabel, request?.getAttribute('aria-description')].filter(Boolean).join(', ')
  useToastQueue().add({
    id: NOTICE,
    title: 'Too soon to answer',
    description: agent
      ? `“${agent}” asks: ${truncateAtWord(asked, SAID_LENGTH)}. Press the key again to answer it.`
      : 'The request had only just come into view. Press the key again to answer it.',
  })
}
export function isTooSoonToAnswer({ altKey, ctrlKey, key, metaKey }: KeyboardEvent): boolean {
  const isPlain = !altKey && !ctrlKey && !metaKey
  // An answer in the same breath was meant for what isn't here.
  if (isPlain && takeTold() && key === 'Enter') return true
  const isAnswer = isPlain && /^[\d ]$|^Enter$/.test(key)
  const holder = document.activeElement
  const isInField = isEditableElement(holder)
  const isAtRequest = !!holder?.closest(REQUEST) && !isInField
  const isOnItsWay = readFrom === Infinity
  if (!isAnswer) {
    // Who writes on has turned to something else.
    if (isOnItsWay && key.length === 1) readFrom = -Infinity
    if (isPlain) last = null
    return false
  }
  if (isInField && key === 'Enter' && holder?.closest(REQUEST)) answeredAt = askedAt()
  const isTooSoon = isUnread() && (isOnItsWay || isAtRequest)
  if (isTooSoon) tellTooSoon()
  else if (isAtRequest) noteAnswer()
  return isTooSoon
}
