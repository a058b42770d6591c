/** How long work in an idle moment may take. Longer work would be noticed while somebody types. */
const IDLE_MS = 10

/** Adds `requestIdleCallback` for Safari, which has none. Without it, a paired iPhone would show an empty page. */
export function addIdleCallbacks(): void {
  if ('requestIdleCallback' in globalThis) return
  Object.assign(globalThis, {
    requestIdleCallback: (act: IdleRequestCallback) =>
      setTimeout(() => {
        const end = performance.now() + IDLE_MS
        act({ didTimeout: false, timeRemaining: () => Math.max(0, end - performance.now()) })
      }),
    cancelIdleCallback: (id: number) => clearTimeout(id),
  })
}
