import { createHighlighterWorkerClient } from './highlighter-worker-client.ts'

const MAX_RESULTS = 120

const client = createHighlighterWorkerClient({
  spawn: () => new Worker(new URL('./highlighter-worker.ts', import.meta.url), { type: 'module' }),
  fallback: async (text, lang) => (await import('./highlight-lines.ts')).highlightLines(text, lang),
})

/** Cached results, from the least to the most recently used. */
const results = new Map<string, Promise<string[] | null>>()

/** The HTML of each line; null if the language can't be highlighted. Failures aren't cached, so the next request tries again. */
export function highlightCodeCached(text: string, lang: string): Promise<string[] | null> {
  const key = `${lang}\n${text}`
  const known = results.get(key)
  const result = known ?? client.highlight(text, lang)
  if (!known) result.catch(() => results.get(key) === result && results.delete(key))
  results.delete(key)
  results.set(key, result)
  if (results.size > MAX_RESULTS) results.delete(results.keys().next().value!)
  return result
}
