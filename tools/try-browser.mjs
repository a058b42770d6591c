import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findRule } from '../system/browsers.mjs'

/** Ends only a browser that hangs. A snap takes half a minute at its first start. */
const LIMIT_MS = 90_000

/**
 * Starts a browser without a window, and asks for what Orvo needs: that a program may lead its pages. Organisations can forbid that
 * by rules for the browser, which come from files, the registry or a server, so only the browser knows them.
 *
 * @param {import('../system/browsers.mjs').InstalledBrowser} browser
 * @returns {Promise<{ works: boolean, rule: string | null, complaint: string }>}
 */
export async function tryBrowser({ path, confinedTo }) {
  const place = confinedTo ?? tmpdir()
  mkdirSync(place, { recursive: true })
  const profile = mkdtempSync(join(place, 'orvo-try-'))
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const options = ['--headless=new', '--no-first-run', '--disable-background-networking', '--test-type']
  const browser = spawn(
    path,
    ['--remote-debugging-pipe', `--user-data-dir=${profile}`, '--no-startup-window', ...options, ...sandbox],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
  )
  const [, , errors, requests, answers] = browser.stdio
  const limit = setTimeout(() => browser.kill('SIGKILL'), LIMIT_MS)
  let complaint = ''
  let works = false
  const ask = (id, method, params = {}) => requests.write(`${JSON.stringify({ id, method, params })}\0`)
  const steps = {
    1: ({ result }) => ask(2, 'Target.attachToTarget', { targetId: result.targetId, flatten: true }),
    2: ({ error }) => {
      works = !error
      if (error) complaint += `Target.attachToTarget: ${error.message}`
      ask(3, 'Browser.close')
    },
  }
  let text = ''
  answers.setEncoding('utf8').on('data', chunk => {
    const messages = (text += chunk).split('\0')
    text = messages.pop()
    for (const message of messages.map(JSON.parse)) steps[message.id]?.(message)
  })
  requests.on('error', () => {})
  errors.setEncoding('utf8').on('data', chunk => {
    complaint += chunk
    // The browser wouldn't end by itself.
    if (findRule(complaint)) browser.kill('SIGKILL')
  })
  ask(1, 'Target.createTarget', { url: 'about:blank' })
  await new Promise(resolve => {
    browser.on('error', error => resolve((complaint = error.message)))
    browser.on('close', resolve)
  })
  clearTimeout(limit)
  try {
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
  } catch {
    // An antivirus may still read a file of the profile. The system clears its folder for temporary files.
  }
  return { works, rule: findRule(complaint), complaint }
}
