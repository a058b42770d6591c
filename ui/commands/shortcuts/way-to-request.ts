import { nextTick } from 'vue'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { findPaneAddress } from '@/model/workspace/tabs/tab-lookup.ts'
import { truncateAtWord } from '@/model/app/texts/text-excerpts.ts'
import { isWriting } from '@/platform/hand.ts'
import type { Velmora } from '@/store/store-slices.ts'
import { hold, isInPane, SHELLS, textOf } from '../held-keys/waiting-words.ts'
import { useAiPaneRegistry } from './ai-pane-handles.ts'
import { hasJustAnswered } from './answer-too-soon.ts'
import { useTerminalPaneHandles } from './registries.ts'
import { isEditableElement, isPageLevelTarget } from './scope-resolution.ts'
import { areWordsStray, bringStray, endStray, mayBelieveSent, type StrayWords } from './stray-words.ts'

// The way of the keyboard to what an agent asks, and back to where the person was.

const ATTEMPTS = 60
const PAUSE_MS = 50
const NAME_LENGTH = 30
const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const THREAD = '[data-ai-thread-surface]'

function focusInRail(): boolean {
  const request = document.querySelector<HTMLElement>(`[data-ai-thread-surface="rail"] ${REQUEST}`)
  request?.focus()
  return !!request
}

/** Brings the keyboard to what a thread asks that was just opened, unless the person goes elsewhere meanwhile. */
export async function focusOpenedRequest(
  store: Pick<Velmora, 'activePaneId' | 'railComposerFocusPending' | 'state'>,
  threadId: string,
  place: 'rail' | 'pane',
): Promise<void> {
  const isInRail = place === 'rail'
  const paneId = store.activePaneId.value
  const isThere = () =>
    isInRail
      ? store.state.aiRail.view === 'thread' && store.state.aiRail.threadId === threadId
      : store.activePaneId.value === paneId
  // Its prompt would take the keyboard as soon as it is there.
  if (isInRail) store.railComposerFocusPending.value = false
  await nextTick()
  for (let attempt = 0; attempt < ATTEMPTS && isThere() && !isWriting(); attempt++) {
    if (isInRail ? focusInRail() : paneId && useAiPaneRegistry().get(paneId)?.focusAiPendingInput()) return
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
  }
}

/** Before that the agent may still be about to ask what a key was pressed for. */
const COMING_MS = 1000
/**
 * Brings the keyboard to what the thread in use asks a moment after somebody has looked for it, unless they have gone elsewhere or
 * write on.
 */
export async function focusComingRequest(): Promise<HTMLElement | null> {
  const holder = document.activeElement
  const thread = holder?.closest(THREAD)
  for (const end = performance.now() + COMING_MS; thread && performance.now() < end;) {
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS))
    if (document.activeElement !== holder || isWriting()) return null
    const request = thread.querySelector<HTMLElement>(REQUEST)
    request?.focus({ preventScroll: true })
    if (request) return request
  }
  return null
}

/** Where somebody was before a key led them to what an agent asks. */
interface WayBack extends PaneAddress {
  holder: HTMLElement
  caret: Range | null
  isFullscreen: boolean
  isInPane: boolean
  /** Words stand there that wait for more of them. */
  isHalfWritten: boolean
  /** The thread to which the key led, once it has the keyboard. */
  thread: HTMLElement | null
  /** When the key led to which thread. */
  visits: Map<string | undefined, number>
  /** They have followed the key out of sight: it goes on to the others that wait there before it leads back. */
  isRound: boolean
  /** They have written to that thread on purpose, and stay there. */
  hasStayed: boolean
}
let wayBack: WayBack | null = null

function isHalfWritten(holder: HTMLElement, paneId: string): boolean {
  if (holder.closest(SHELLS)) return useTerminalPaneHandles().get(paneId)?.isHalfWritten() ?? false
  return isEditableElement(holder) && textOf(holder).trim() !== ''
}
/** To be called before a key leads from a pane to what a thread asks elsewhere, which may hide that pane. */
export function noteWayBack({ state }: Pick<Velmora, 'state'>, { paneId, tabId }: PaneAddress): void {
  const { activeElement: holder } = document
  // From one question to the next the way leads back to before the first.
  if (wayBack) return void Object.assign(wayBack, { thread: null, hasStayed: false })
  if (!(holder instanceof HTMLElement)) return
  const selection = getSelection()
  const caret = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  const way = {
    tabId,
    paneId,
    holder,
    caret,
    isFullscreen: !!state.fullscreenPane,
    isInPane: isPageLevelTarget(holder) || holder.closest('[data-pane-id]') !== null,
    isHalfWritten: isHalfWritten(holder, paneId),
    thread: null,
    visits: new Map(),
    isRound: false,
    hasStayed: false,
  }
  wayBack = way
  document.addEventListener('focusin', follow)
}
export function beginRound(): void {
  if (wayBack) wayBack.isRound = true
}
export const isOnRound = (): boolean => wayBack?.isRound === true
/** Somebody has followed the key, or a notice, to what that thread asks, and is there since. */
export const hasLedTo = (thread: Element | null | undefined): boolean =>
  !!thread && wayBack?.thread === thread
/**
 * Whether what is begun in a thread's prompt may be meant for where the person was: they have answered only just now, and see that
 * place, too. Who went out of its sight knows where they are.
 */
export function isInPassing(prompt: Element): boolean {
  if (!wayBack?.thread?.contains(prompt)) return false
  if (!hasJustAnswered() || !wayBack.holder.checkVisibility()) stayThere()
  return !wayBack.hasStayed && isEditableElement(wayBack.holder)
}
/** They talk with that agent from now on. */
export function stayThere(): void {
  if (wayBack) wayBack.hasStayed = true
}
function endWay(): void {
  wayBack = null
  endStray()
  document.removeEventListener('focusin', follow)
}
/** Who turns to something else has left for good. */
function follow({ target }: FocusEvent): void {
  const element = target as Element
  if (wayBack && !wayBack.thread) {
    if (!element.closest(REQUEST)) return
    wayBack.thread = element.closest<HTMLElement>(THREAD)
    wayBack.visits.set(wayBack.thread?.dataset.threadId, Date.now())
    return
  }
  if (!wayBack?.thread?.contains(element)) endWay()
}
/** The thread that has the keyboard. */
export const findThreadInUse = (): string | undefined =>
  document.activeElement?.closest<HTMLElement>(THREAD)?.dataset.threadId
/** The thread whose request has the keyboard. */
export const findThreadAnswered = (): string | undefined =>
  document.activeElement?.closest(REQUEST)?.closest<HTMLElement>(THREAD)?.dataset.threadId
/** The request to which the key has led, or that it has found the person at. */
let current: Element | null = null
/**
 * Who came to a request by other means, perhaps without noticing, means that one by the key. It leads on from there only when it
 * is pressed again.
 */
export function staysAtRequest(): boolean {
  const request = document.activeElement?.closest<HTMLElement>(REQUEST)
  if (!request || request === current || wayBack?.thread?.contains(request)) return false
  current = request
  const leave = ({ relatedTarget }: FocusEvent) => {
    if (request.contains(relatedTarget as Node | null)) return
    current = null
    request.removeEventListener('focusout', leave)
  }
  request.addEventListener('focusout', leave)
  request.focus({ preventScroll: true })
  return true
}
/** Whether the key has led to a thread since it asked. */
export const isPassedRequest = (threadId: string, askedAtMs: number): boolean =>
  (wayBack?.visits.get(threadId) ?? -Infinity) >= askedAtMs
function goOnWriting({ caret, holder }: WayBack, words: StrayWords | null): void {
  holder.focus({ preventScroll: true })
  // An editor begins at its start when it lost its place.
  if (caret && holder.isContentEditable && holder.contains(caret.startContainer)) {
    const selection = getSelection()
    selection?.removeAllRanges()
    selection?.addRange(caret)
  }
  if (words && document.activeElement === holder) bringStray(words, holder)
}
type Places = Pick<Velmora, 'focusPane' | 'requestPaneFocus' | 'state' | 'togglePaneFullscreen'>
/** False when that place is gone. */
function goBack(store: Places, way: WayBack): boolean {
  const words = endStray()
  endWay()
  const { holder, isFullscreen, paneId } = way
  // It may have gone to another tab meanwhile, or been closed.
  const tabId = findPaneAddress(store.state, paneId)?.tabId
  // What stood over the panes leaves nobody in the one below it.
  if (!tabId || (!holder.isConnected && !way.isInPane)) return false
  store.focusPane(tabId, paneId, { keepKeyboard: true })
  // Within its tab the whole window has gone from pane to pane with them.
  if (isFullscreen && !store.state.fullscreenPane) store.togglePaneFullscreen(tabId, paneId)
  const isThere = () => !isPageLevelTarget(holder) && holder.checkVisibility()
  if (isThere()) goOnWriting(way, words)
  // A tab that was hidden stands a moment later.
  else
    void nextTick(() => {
      if (isThere()) return goOnWriting(way, words)
      hold(words?.take(false) ?? '', field => isInPane(field, paneId))
      store.requestPaneFocus(paneId)
    })
  return true
}
/** The key is pressed twice to go out of sight, also by who had already pressed it once. */
const TWICE_MS = 700
/**
 * Goes back to where the person was; false when they haven't come by the key, or that place is gone. Who has written to the agent
 * since looks for what it asks next.
 */
export function takeWayBack(store: Places): boolean {
  const way = wayBack
  const isAtRequest = !!document.activeElement?.closest(REQUEST)
  if (!way || (!isAtRequest && (way.hasStayed || mayBelieveSent()))) return false
  const waiting = way.isRound && findThreadAnswered()
  if (waiting && Date.now() - (way.visits.get(waiting) ?? -Infinity) < TWICE_MS) return true
  return goBack(store, way)
}
/**
 * Beside the agent the answer leads back to wherever that was, but for the empty prompt of another agent: the next order may be meant
 * for either, and went to the one that nobody looked at. The whole window changes only for words that wait for more of them.
 */
const leadsBack = ({ state }: Pick<Velmora, 'state'>, { holder, isHalfWritten, tabId }: WayBack) =>
  isHalfWritten || (tabId === state.activeTabId && !(isEditableElement(holder) && holder.closest(THREAD)))
/** The place to which the way leads back, as in "back to the commit message". */
export function nameWayBack(): string {
  const holder = wayBack?.holder
  if (holder?.closest(SHELLS)) return 'the terminal'
  const agent = holder?.closest(THREAD)?.closest('[aria-label]')?.ariaLabel
  if (agent) return `“${truncateAtWord(agent, NAME_LENGTH)}”`
  const name = holder && isEditableElement(holder) ? holder.ariaLabel : null
  return name ? `the ${name.charAt(0).toLowerCase()}${name.slice(1)}` : 'where you were'
}
/** Whether an answer to what the key has just led to changes the tab. */
export const changesTabOnceAnswered = (store: Pick<Velmora, 'state'>): boolean =>
  wayBack !== null && wayBack.tabId !== store.state.activeTabId && leadsBack(store, wayBack)
/**
 * For any answer: who was called away is back, unless they have begun to write to the agent. The reason for a refusal is written in
 * place of the answer.
 */
export function returnOnceAnswered(store: Places): boolean {
  const way = wayBack
  const mayGo = !!way?.thread && !way.hasStayed && !areWordsStray()
  return mayGo && leadsBack(store, way) && goBack(store, way)
}
