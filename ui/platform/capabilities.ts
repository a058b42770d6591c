/**
 * Holds the list of features that the backend reports, where null means unknown and an empty list
 * means none. Each request takes a number, and an answer is dropped if a newer request or a reset
 * has raised the number meanwhile. `settled` starts a request only if none was made since the last
 * reset, then waits until none is running.
 */
export interface CapabilityNegotiator {
  read: () => string[] | null
  reset: () => void
  /** Asks the backend again. Resolves with false if a newer request or a reset has replaced this one. */
  refresh: () => Promise<boolean>
  settled: () => Promise<void>
}

/** Asks each new backend process which features it supports. */
export function createCapabilityNegotiator(ask: () => Promise<unknown>): CapabilityNegotiator {
  let list: string[] | null = null
  let newest = 0
  let requested = false
  let running: Promise<boolean> | null = null

  async function negotiate(): Promise<boolean> {
    const number = ++newest
    requested = true
    list = null
    let answer: string[] | null
    try {
      const given = await ask()
      if (!Array.isArray(given) || !given.every(name => typeof name === 'string'))
        throw new Error('Invalid backend capabilities response')
      answer = [...new Set(given)]
    } catch (error) {
      // A backend that doesn't know the command counts as one without features. Any other failure
      // leaves them unknown.
      const older = (error as Error).message === 'Unknown command: get_backend_capabilities'
      answer = older ? [] : null
      if (!older && number === newest)
        console.warn('[backend] capability negotiation failed; features remain unknown', error)
    }
    if (number !== newest) return false
    list = answer
    return true
  }
  function refresh(): Promise<boolean> {
    const run: Promise<boolean> = negotiate().finally(() => {
      // An older request that ends late must not clear the newer one, which `settled` still has to
      // wait for.
      if (running === run) running = null
    })
    running = run
    return run
  }
  return {
    read: () => list,
    reset() {
      newest++
      list = null
      requested = false
      running = null
    },
    refresh,
    async settled() {
      if (!running && list === null && !requested) void refresh()
      // A loop, because a newer request may have taken the place of the awaited one.
      while (running) await running
    },
  }
}
