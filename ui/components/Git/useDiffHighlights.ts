import { splitLines } from '@shared/line-diff.ts'
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { highlightCodeCached } from '@/model/app/code-highlighter.ts'
import { languageForPath } from '@/model/app/code-languages.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'

const MAX_FILES = 40

/** By file, then by the text of a line: equal lines look alike. */
export type DiffHighlightMaps = ReadonlyMap<string, ReadonlyMap<string, string>>

export function useDiffHighlights(): {
  maps: Readonly<Ref<DiffHighlightMaps>>
  requestHighlight: (key: string, file: DiffFile) => void
} {
  const maps = shallowRef<DiffHighlightMaps>(new Map())
  const requested = new Map<string, DiffFile>()
  onScopeDispose(() => requested.clear())

  async function highlight(key: string, file: DiffFile): Promise<void> {
    const language = languageForPath(file.path)
    const texts = [file.oldText, file.newText].filter(text => text)
    if (!language || !texts.length) return
    const results = await Promise.all(texts.map(text => highlightCodeCached(text!, language)))
    if (requested.get(key) !== file) return
    const lines = new Map<string, string>()
    results.forEach((htmls, i) => {
      if (!htmls) return
      splitLines(texts[i]!).forEach((text, line) => {
        const html = htmls[line]
        if (html !== undefined && !lines.has(text)) lines.set(text, html)
      })
    })
    if (!lines.size) return
    const next = new Map(maps.value)
    next.delete(key)
    next.set(key, lines)
    if (next.size > MAX_FILES) {
      const oldest = next.keys().next().value!
      next.delete(oldest)
      // So that it is highlighted again when it is looked at again.
      requested.delete(oldest)
    }
    maps.value = next
  }

  return {
    maps,
    requestHighlight(key, file) {
      if (requested.get(key) === file) return
      requested.set(key, file)
      highlight(key, file).catch(() => requested.get(key) === file && requested.delete(key))
    },
  }
}
