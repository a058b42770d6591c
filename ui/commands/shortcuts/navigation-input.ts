import { resolveShortcutScopes } from './scope-resolution.ts'

type Dispatch = (id: 'navigateBack' | 'navigateForward') => boolean

/** Whether the mouse may navigate here. Not in dialogs, and not in terminals whose program uses the mouse. */
export function isOverWorkspace(target: EventTarget | null): boolean {
  if (target instanceof Element && target.closest('.xterm.enable-mouse-events')) return false
  return resolveShortcutScopes(target, { treatAsNonEditable: true }).includes('workspace')
}

/** Handles the buttons that a mouse has for going back and forward. */
export function handleNavigationMouseButton(event: MouseEvent, dispatch: Dispatch): boolean {
  const id = event.button === 3 ? 'navigateBack' : event.button === 4 ? 'navigateForward' : null
  if (!id || event.defaultPrevented || !isOverWorkspace(event.target) || !dispatch(id)) return false
  event.preventDefault()
  return true
}

const PIXELS_OF_MODE = [1, 16, 800]
const GESTURE_PAUSE_MS = 300
const STEP_PIXELS = 40

/**
 * Creates a listener that counts one step for each movement of the wheel. If `act` returns true, the rest of the movement is used
 * up. `counts` is asked at the beginning of a movement: a trackpad's goes on for a second after the fingers have left it, and a key
 * that is pressed meanwhile belongs to something else.
 */
export function createWheelSteps(
  counts: (event: WheelEvent) => boolean,
  act: (direction: -1 | 1, event: WheelEvent) => boolean,
): (event: WheelEvent) => void {
  let lastTime = -Infinity
  let isMeant = false
  let hasStepped = false
  let sum = 0

  return event => {
    const { deltaMode, deltaX, deltaY, timeStamp } = event
    if (timeStamp - lastTime > GESTURE_PAUSE_MS) {
      isMeant = counts(event)
      hasStepped = false
      sum = 0
    }
    lastTime = timeStamp
    const delta = (Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY) * PIXELS_OF_MODE[deltaMode]!
    if (!delta || !isMeant || event.defaultPrevented) return
    if (!hasStepped) {
      sum = Math.sign(delta) === Math.sign(sum) ? sum + delta : delta
      if (Math.abs(sum) < STEP_PIXELS) return
      hasStepped = act(sum < 0 ? -1 : 1, event)
      sum = 0
    }
    if (!hasStepped) return
    event.preventDefault()
    event.stopPropagation()
  }
}

/** Creates a listener for the wheel: with Alt held, it goes back or forward. */
export function createAltWheelNavigation(dispatch: Dispatch): (event: WheelEvent) => void {
  return createWheelSteps(
    ({ altKey, ctrlKey, metaKey, shiftKey, target }) =>
      altKey && !ctrlKey && !metaKey && !shiftKey && isOverWorkspace(target),
    direction => dispatch(direction < 0 ? 'navigateBack' : 'navigateForward'),
  )
}
