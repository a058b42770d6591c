// Loaded into the programs of the application that is measured: notes for how long the backend, or the process that runs git for
// it, answered nobody. Asked for by the page, the page's own stops would count.
import { appendFileSync } from 'node:fs'

const PACE = 5

if (process.argv[1]?.includes('velmora-sidecar')) {
  const name = process.argv[2] ?? 'backend'
  let last = performance.now()
  setInterval(() => {
    const stop = performance.now() - last - PACE
    if (stop > PACE) appendFileSync(process.env.LOOP_MONITOR_FILE, `${name} ${stop}\n`)
    last = performance.now()
  }, PACE).unref()
}
