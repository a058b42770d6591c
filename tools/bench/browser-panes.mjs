/*
 * Measures how fast a browser pane gets a page and how much processor time a constantly drawing
 * page uses, first in sight and then clipped away. A local server delivers the page, frames are
 * attached in the app's window, and the load is read from `/proc` for the renderer processes that
 * were added.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Browser panes'

const BUSY = `<!doctype html><title>Busy</title><canvas id="c"></canvas><script>
  const draw = () => { c.getContext('2d').fillRect(Math.random() * 300, 0, 9, 150); requestAnimationFrame(draw) }
  draw()</script>`
const pause = time => new Promise(done => setTimeout(done, time))

/** Processor time of a process, in seconds. */
function usedBy(pid) {
  // The process name in parentheses may contain spaces, so everything up to it is cut off before
  // splitting. Fields 11 and 12 are then user and system time in hundredths of a second: 150 and
  // 50 make 2 s.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
    .replace(/^.*\) /, '')
    .split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100
}

export async function measure() {
  const server = createServer((_, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(BUSY),
  )
  // Port 0 lets the system choose a free port, which is known once the server listens.
  await new Promise(done => server.listen(0, '127.0.0.1', done))
  const url = `http://127.0.0.1:${server.address().port}/`
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const app = await openApp(folder)
  const { page } = app
  const browser = await page.context().browser().newBrowserCDPSession()
  const renderers = async () =>
    (await browser.send('SystemInfo.getProcessInfo')).processInfo.flatMap(({ id, type }) =>
      type === 'renderer' ? id : [],
    )
  // Taken before any frame exists, so that the app's own renderers can be left out later.
  const before = await renderers()
  const times = await page.evaluate(async address => {
    const all = []
    for (let id = 1; id <= 6; id++) {
      const frame = document.createElement('controlledframe')
      frame.setAttribute('partition', 'persist:browser')
      frame.setAttribute('src', `about:blank#g${id},persist:browser`)
      frame.style.cssText = 'position: fixed; left: 0; top: 0; width: 600px; height: 400px'
      const started = performance.now()
      document.body.append(frame)
      await window.sidecar.browserView.attach(`bench-${id}`, id, address)
      all.push(performance.now() - started)
      // Five frames are removed again; the sixth stays for the measurement of its load.
      if (id < 6) frame.remove()
      else window.frame = frame
    }
    return all
  }, url)
  await pause(1500)
  const added = (await renderers()).filter(id => !before.includes(id))
  async function share() {
    const from = added.map(usedBy)
    await pause(3000)
    // If the added processes use 0.75 s in the 3 s, the share is 25 %.
    return `${((added.reduce((sum, id, index) => sum + usedBy(id) - from[index], 0) / 3) * 100).toFixed(1)} %`
  }
  const shown = await share()
  // Clips the frame completely while it stays in the document with its size and place.
  await page.evaluate(() => (window.frame.style.clipPath = 'inset(100%)'))
  await pause(500)
  const hidden = await share()
  await app.quit()
  server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  return [
    ['a page stands in (wanted: below 150 ms)', `${median(times.slice(1)).toFixed(0)} ms`],
    ['a page that always draws uses of a core', shown],
    ['the same out of sight (wanted: nothing)', hidden],
  ]
}
