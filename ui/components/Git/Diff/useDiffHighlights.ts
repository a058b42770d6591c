import { type DiffLine, splitLines } from '@shared/line-diff.ts'
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { highlightCodeCached } from '@/model/app/code/code-highlighter.ts'
import { languageForPath } from '@/model/app/code/code-languages.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'

const MAX_FILES = 40

interface ColoredText {
  lines: readonly string[]
  markup: readonly string[]
}
interface DiffHighlight {
  old: ColoredText | null
  new: ColoredText | null
  /** HTML by the text of a line, to find lines that have moved. Created when it is first needed. */
  byText: Map<string, string> | null
}
export type DiffHighlightMaps = ReadonlyMap<string, DiffHighlight>

/** Returns a line's highlighted HTML. After a change, the earlier highlighting is used until the new one is ready. */
export function findLineHtml(highlight: DiffHighlight | undefined, line: DiffLine): string | null {
  if (!highlight) return null
  const side = line.newNumber ? highlight.new : highlight.old
  const at = (line.newNumber ?? line.oldNumber!) - 1
  if (side?.lines[at] === line.text) return side.markup[at] ?? null
  if (!highlight.byText) {
    highlight.byText = new Map()
    for (const text of [highlight.new, highlight.old])
      for (const [i, known] of text?.lines.entries() ?? [])
        if (!highlight.byText.has(known)) highlight.byText.set(known, text!.markup[i]!)
  }
  return highlight.byText.get(line.text) ?? null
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
    const color = async (text: string | null | undefined): Promise<ColoredText | null> => {
      const markup = text && (await highlightCodeCached(text, language))
      return markup ? { lines: splitLines(text), markup } : null
    }
    const [before, now] = await Promise.all([color(file.oldText), color(file.newText)])
    if (requested.get(key) !== file || !(before ?? now)) return
    const next = new Map(maps.value)
    next.delete(key)
    next.set(key, { old: before, new: now, byText: null })
    if (next.size > MAX_FILES) {
      const oldest = next.keys().next().value!
      next.delete(oldest)
      // Forget the request, so that the file is highlighted again when it is next visible.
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
