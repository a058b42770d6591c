/*
 * Highlights text sent by message; the reply repeats the request's `id`, since a later request may
 * finish first.
 */
import { highlightLines } from './highlight-lines.ts'
import type { HighlightReply, HighlightRequest } from './highlighter-worker-client.ts'

addEventListener('message', async (event: MessageEvent<HighlightRequest>) => {
  const { id, text, lang } = event.data
  const reply: HighlightReply = { id, lines: await highlightLines(text, lang) }
  postMessage(reply)
})
