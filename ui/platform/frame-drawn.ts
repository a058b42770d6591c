/** Used when the window is hidden, as it renders no frames then. */
const FRAME_MS = 100

const { port1, port2 } = new MessageChannel()
const messages: (() => void)[] = []
port1.onmessage = () => messages.shift()?.()

/** Resolves in a new task, so that other work can run first. Unlike nested timers it has no minimum delay. */
export const nextTask = (): Promise<void> =>
  new Promise(resolve => {
    messages.push(resolve)
    port2.postMessage(null)
  })

/** Resolves when all changes so far have been rendered. */
export const frameDrawn = (): Promise<void> =>
  new Promise(resolve => {
    const timer = setTimeout(resolve, FRAME_MS)
    requestAnimationFrame(() => {
      clearTimeout(timer)
      void nextTask().then(resolve)
    })
  })
