import { frameDrawn, nextTask } from './frame-drawn.ts'

/** Longest time for rendering updates within one frame. They share frames, as layout and paint take longer than most updates. */
const ROUND_MS = 30
const MAX_REST_MS = 180

interface Turn {
  draw: () => unknown
  done: () => void
}
const waiting: Turn[] = []
let isRunning = false
/** Resolves after the frame that shows the result of the last click or key press. */
let answer: Promise<void> | null = null
/** Longest time that this frame may take to begin. */
const ANSWER_MS = 17
let heardAt = -Infinity

/**
 * Pauses background updates after a click or key press. Browsers handle no further events between a key press and the next
 * requested frame, not even a terminal's echo.
 */
export function yieldToInput(): void {
  heardAt = performance.now()
  if (isRunning) awaitAnswer()
}
function awaitAnswer(): void {
  const now = frameDrawn()
  answer = now
  void now.then(() => {
    if (answer === now) answer = null
  })
}
for (const type of ['pointerdown', 'click'])
  addEventListener(type, yieldToInput, { capture: true, passive: true })

/** Only some browsers support this. */
const { scheduling } = navigator as { scheduling?: { isInputPending?: () => boolean } }
const isInputWaiting = () => answer !== null || (scheduling?.isInputPending?.() ?? false)

async function run(): Promise<void> {
  isRunning = true
  if (performance.now() - heardAt < ANSWER_MS) awaitAnswer()
  while (waiting.length) {
    await (answer ?? nextTask())
    const started = performance.now()
    const drawn: Turn[] = []
    // An update that is requested again meanwhile waits for the next frame.
    const findNext = () => waiting.findIndex(({ draw }) => drawn.every(turn => turn.draw !== draw))
    for (let next = 0; next >= 0; next = findNext()) {
      const [turn] = waiting.splice(next, 1) as [Turn]
      drawn.push(turn)
      try {
        await turn.draw()
      } catch (error) {
        reportError(error)
      }
      if (isInputWaiting() || performance.now() - started >= ROUND_MS) break
    }
    await frameDrawn()
    const rest = Math.min(MAX_REST_MS, 1.5 * (performance.now() - started))
    await new Promise(resolve => setTimeout(resolve, rest))
    for (const { done } of drawn) done()
  }
  isRunning = false
}

/**
 * Schedules an update that isn't caused by the person, such as program output or an agent's answer. All of them together get two
 * fifths of the rendering time, and input goes first. Resolves when the next update may be scheduled.
 */
export function drawInTurn(draw: () => unknown): Promise<void> {
  return new Promise(done => {
    waiting.push({ draw, done })
    if (!isRunning) void run()
  })
}
