import { frameDrawn, nextTask } from './frame-drawn.ts'

/** What is drawn within it shares one frame: laying out and painting the window takes longer than most of what is new. */
const ROUND_MS = 30
const MAX_REST_MS = 180

interface Turn {
  draw: () => unknown
  done: () => void
}
const waiting: Turn[] = []
let isRunning = false
/** Until the frame with the answer to the last press or key. */
let answer: Promise<void> | null = null
/** So long may that frame take. */
const ANSWER_MS = 17
let heardAt = -Infinity

/**
 * For presses, and for keys, which the page tells of. Browsers let a page hear nothing between a key and the frame that was
 * asked for by then, also not the program's echo.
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

/** Only some browsers tell. */
const { scheduling } = navigator as { scheduling?: { isInputPending?: () => boolean } }
const isInputWaiting = () => answer !== null || (scheduling?.isInputPending?.() ?? false)

async function run(): Promise<void> {
  isRunning = true
  if (performance.now() - heardAt < ANSWER_MS) awaitAnswer()
  while (waiting.length) {
    await (answer ?? nextTask())
    const started = performance.now()
    const drawn: Turn[] = []
    // Who asks again meanwhile waits for the next frame.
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
 * For what changes by itself, such as the output of programs and the answers of agents: all of it together has two fifths
 * of the page's time, and what a person does goes first. Resolves when it may ask for its next turn.
 */
export function drawInTurn(draw: () => unknown): Promise<void> {
  return new Promise(done => {
    waiting.push({ draw, done })
    if (!isRunning) void run()
  })
}
