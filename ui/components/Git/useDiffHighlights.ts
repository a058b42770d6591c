/*
 * Highlights both sides of changed files in the background and publishes the markup by file key. A
 * request is noted first, then its result goes into a new map that replaces the shared one, which
 * is what makes the shallow ref notify its readers. findLineHtml picks the markup of a single line
 * from such an entry.
 */
import type { DiffLine } from '@shared/line-diff.ts'
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { highlightCodeCached } from '@/model/app/code-highlighter.ts'
import { languageForPath } from '@/model/app/code-languages.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'

const MAX_FILES = 40

/** The markup of each line of both sides; null for a side that has none. */
interface DiffHighlight {
  old: readonly string[] | null
  new: readonly string[] | null
}
export type DiffHighlightMaps = ReadonlyMap<string, DiffHighlight>

export function findLineHtml(highlight: DiffHighlight | undefined, line: DiffLine): string | null {
  if (!highlight) return null
  // Line numbers start at 1: newNumber 12 reads index 11. Only a line without a new number is
  // looked up on the old side.
  const html = line.newNumber ? highlight.new?.[line.newNumber - 1] : highlight.old?.[line.oldNumber! - 1]
  return html ?? null
}

export function useDiffHighlights(): {
  maps: Readonly<Ref<DiffHighlightMaps>>
  requestHighlight: (key: string, file: DiffFile) => void
} {
  const maps = shallowRef<DiffHighlightMaps>(new Map())
  const requested = new Map<string, DiffFile>()
  onScopeDispose(() => requested.clear())

  async function highlight(key: string, file: DiffFile): Promise<void> {
    const language = languageForPath(file.path)
    if (!language) return
    const color = (text: string | null | undefined) => (text ? highlightCodeCached(text, language) : null)
    const [before, now] = await Promise.all([color(file.oldText), color(file.newText)])
    // Drops the result if another file was requested under the key meanwhile, or if the scope has
    // ended and cleared the requests.
    if (requested.get(key) !== file || !(before ?? now)) return
    const next = new Map(maps.value)
    // A Map keeps the position of a key that is set again. Deleting it first moves it to the end,
    // so the first key is the one highlighted longest ago.
    next.delete(key)
    next.set(key, { old: before, new: now })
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
