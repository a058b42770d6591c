/*
 * Runs in the worker: passes each request to the highlighter and posts back one reply with the
 * same id, even if highlighting throws.
 */
import { highlightLines } from './highlight-lines.ts'
import type { HighlightReply, HighlightRequest } from './highlighter-worker-client.ts'

addEventListener('message', async (event: MessageEvent<HighlightRequest>) => {
  const { id, text, lang } = event.data
  let reply: HighlightReply
  try {
    reply = { id, lines: await highlightLines(text, lang) }
  } catch (error) {
    console.error(`Could not highlight ${lang}:`, error)
    reply = { id, lines: null, isFailed: true }
  }
  postMessage(reply)
})
