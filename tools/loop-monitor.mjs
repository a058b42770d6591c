// Loaded into the measured application: records how long the backend and its git process were blocked. Measured in the process
// itself, as requests from the page would include delays of the page.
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
