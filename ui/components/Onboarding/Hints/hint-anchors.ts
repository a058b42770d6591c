import type { OnboardingHint } from '@/model/onboarding/hints.ts'

/** Elements of a pane at which a hint can be shown. */
export function hintTargetElements(hint: OnboardingHint, paneId: string): Element[] {
  const id = CSS.escape(paneId)
  const pane = `#pane-${id}`
  const selector = {
    firstScriptFailure: `[role="tab"][data-pane-id="${id}"], ${pane} > .pane-body > header > :first-child`,
    firstAgentEdit: `${pane} [data-test="ai-file-changes"]`,
    firstAgentNeedsYou: `${pane} [data-onboarding-request-id]`,
  }[hint.id]
  const found = [...document.querySelectorAll<HTMLElement>(selector)]
  return hint.id === 'firstAgentEdit'
    ? found.filter(({ dataset }) => dataset.turnId === hint.target.turnId)
    : found
}

/** Height of what is between a thread's messages and its request, such as queued prompts. */
export function heightAbove(request: Element): number | null {
  const foot = request.closest('.ai-thread-foot')
  return foot ? request.getBoundingClientRect().top - foot.getBoundingClientRect().top : null
}

/** Space above a place in its thread. Further up are the tabs of other threads, which the person may want to click. */
export const roomAbove = (top: number, place: Element): number =>
  top - (place.closest('[data-ai-thread-surface]')?.getBoundingClientRect().top ?? 0)

const CARD_WIDTH = 320
/** The hint covers the lines beside it. At least this width of them must stay readable. */
const LINES_WIDTH = 300
/** Returns how far to move the hint to the right of the lines that it explains. Returns 0 if there is no space. */
export function roomBeside(place: Element, paneId: string): number {
  const pane = document.querySelector(`#pane-${CSS.escape(paneId)}`)
  const from = place.getBoundingClientRect().left
  const room = pane ? pane.getBoundingClientRect().right - from - CARD_WIDTH - 16 : 0
  return room < LINES_WIDTH ? 0 : room
}

/** Visible part of an element; null if it is hidden. */
export function visibleHintRect(element: Element): DOMRect | null {
  const isAway = element.closest('[inert], [aria-hidden="true"], [hidden]') !== null
  const isCovered = document.querySelector('.glance-card') && !element.closest('.glance-card')
  if (isAway || isCovered || !element.checkVisibility({ visibilityProperty: true })) return null
  const box = element.getBoundingClientRect()
  let [left, top] = [Math.max(0, box.left), Math.max(0, box.top)]
  let [right, bottom] = [Math.min(innerWidth, box.right), Math.min(innerHeight, box.bottom)]
  for (let around = element.parentElement; around; around = around.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(around)
    if (overflowX === 'visible' && overflowY === 'visible') continue
    const clip = around.getBoundingClientRect()
    if (overflowX !== 'visible') [left, right] = [Math.max(left, clip.left), Math.min(right, clip.right)]
    if (overflowY !== 'visible') [top, bottom] = [Math.max(top, clip.top), Math.min(bottom, clip.bottom)]
  }
  return right > left && bottom > top ? new DOMRect(left, top, right - left, bottom - top) : null
}
