/** A hidden window draws no frames. */
const FRAME_MS = 100

const { port1, port2 } = new MessageChannel()
const messages: (() => void)[] = []
port1.onmessage = () => messages.shift()?.()

/** Lets other work go first. Unlike a timer within a timer it never waits longer than that. */
export const nextTask = (): Promise<void> =>
  new Promise(resolve => {
    messages.push(resolve)
    port2.postMessage(null)
  })

/** What has changed so far is laid out and painted then. */
export const frameDrawn = (): Promise<void> =>
  new Promise(resolve => {
    const timer = setTimeout(resolve, FRAME_MS)
    requestAnimationFrame(() => {
      clearTimeout(timer)
      void nextTask().then(resolve)
    })
  })
