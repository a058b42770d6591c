import { createHighlighterWorkerClient } from './highlighter-worker-client.ts'

const MAX_RESULTS = 120

const client = createHighlighterWorkerClient({
  spawn: () => new Worker(new URL('./highlighter-worker.ts', import.meta.url), { type: 'module' }),
  fallback: async (text, lang) => (await import('./highlight-lines.ts')).highlightLines(text, lang),
})

/** From the least to the most recently used. */
const results = new Map<string, Promise<string[] | null>>()

/** The markup of each line of a text; null when its language can't be highlighted. */
export function highlightCodeCached(text: string, lang: string): Promise<string[] | null> {
  const key = `${lang}\n${text}`
  const result = results.get(key) ?? client.highlight(text, lang)
  results.delete(key)
  results.set(key, result)
  if (results.size > MAX_RESULTS) results.delete(results.keys().next().value!)
  return result
}
