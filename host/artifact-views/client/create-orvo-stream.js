// This file runs in the pages of artifacts, exactly as it is written here.

const FIRST_DELAY_MS = 500
const MAX_DELAY_MS = 10_000

/** Receives the artifact's events until the page is closed. */
export default async function createOrvoStream({ fetch, setTimeout, TextDecoderStream }, headers, onEvent) {
  let delay = FIRST_DELAY_MS
  for (;;) {
    try {
      const response = await fetch('/_orvo/api/events', { headers, cache: 'no-store' })
      if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
      const reader = response.body.pipeThrough(new TextDecoderStream()).getReader()
      let rest = ''
      for (;;) {
        const { done, value } = await reader.read()
        if (done) break
        const lines = (rest + value).split('\n')
        rest = lines.pop()
        for (const line of lines) {
          if (!line.trim()) continue
          const event = JSON.parse(line)
          if (event.type === 'hello') delay = FIRST_DELAY_MS
          if (event.type !== 'ping') onEvent(event)
        }
      }
    } catch {
      // The connection failed, perhaps because the backend is restarting. It is opened again after a pause.
    }
    const wait = delay
    delay = Math.min(MAX_DELAY_MS, delay * 2)
    await new Promise(done => {
      setTimeout(done, wait)
    })
  }
}
