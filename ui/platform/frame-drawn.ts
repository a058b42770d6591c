/** How long to wait for a frame, in milliseconds. A hidden window renders none. */
const FRAME_MS = 100

const { port1, port2 } = new MessageChannel()
const messages: (() => void)[] = []
port1.onmessage = () => messages.shift()?.()

/** Lets other work run, and then resolves. Browsers delay nested timers, but not this. */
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
