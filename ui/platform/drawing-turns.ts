import { frameDrawn, nextTask } from './frame-drawn.ts'

/**
 * How long updates may be rendered within one frame, in milliseconds. They share frames, because layout and paint take longer
 * than most updates.
 */
const ROUND_MS = 30
const MAX_REST_MS = 180

interface Turn {
  draw: () => unknown
  done: () => void
}
const waiting: Turn[] = []
let isRunning = false
/** Resolves after the frame that shows the result of the last click or key press. Null if there is none to wait for. */
let answer: Promise<void> | null = null
/** How long that frame may take to begin, in milliseconds. */
const ANSWER_MS = 17
let heardAt = -Infinity

/**
 * Pauses background updates after a click or key press, so that its result appears first. Between a key press and the next
 * requested frame, browsers handle no other events, not even a terminal's output.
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

/** Tells whether the person has pressed a key that wasn't handled yet. Only some browsers support this. */
const { scheduling } = navigator as { scheduling?: { isInputPending?: () => boolean } }
const isInputWaiting = () => answer !== null || (scheduling?.isInputPending?.() ?? false)

async function run(): Promise<void> {
  isRunning = true
  if (performance.now() - heardAt < ANSWER_MS) awaitAnswer()
  while (waiting.length) {
    await (answer ?? nextTask())
    const started = performance.now()
    const drawn: Turn[] = []
    // If an update was requested again meanwhile, it waits for the next frame.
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
 * Schedules the rendering of something that the person hasn't caused, such as a program's output or an agent's answer. All such
 * updates together get two fifths of the time, and the person's input comes first. Resolves when the caller may schedule the next
 * update.
 */
export function drawInTurn(draw: () => unknown): Promise<void> {
  return new Promise(done => {
    waiting.push({ draw, done })
    if (!isRunning) void run()
  })
}
