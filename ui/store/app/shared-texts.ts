import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeWritten } from '@/model/app/texts/unsent-text.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { keepCaret } from '@/platform/caret.ts'

/** Whoever has written here so lately is still at it. */
const WRITING_MS = 5000

type Texts = Readonly<Record<string, string>>

/** Unsent texts of one kind, each under its key; "" for none. */
export interface TextsOnPage {
  /** What makes it follow the person. */
  all: () => Texts
  read: (key: string) => string
  write: (key: string, text: string) => void
  /** Whether this page may write the shared ones. */
  mayShare: () => boolean
  list: () => Promise<Texts>
  /** Answers what stands there if that isn't what this page wrote over. */
  update: (change: { key: string; text: string; over: string }) => Promise<string | null>
}
export interface SharedTexts {
  load: () => Promise<void>
  hear: (change: { key: string; text: string }) => void
}

/** Keeps them the same on the computer and its phones; what two wrote at once stays both. */
export function createSharedTexts(state: AppState, texts: TextsOnPage): SharedTexts {
  /** What the backend holds, as far as this page has heard. */
  const held = new Map<string, string>()
  const saving = new Set<string>()
  const writtenAt = new Map<string, number>()
  const { read } = texts
  const heldAt = (key: string) => held.get(key) ?? ''

  function take(key: string, stands: string): void {
    const [written, before] = [read(key), heldAt(key)]
    if (stands === before) return
    held.set(key, stands)
    const text = written === before ? stands : mergeWritten(before, stands, written)
    texts.write(key, text)
    keepCaret(written, text, performance.now() - (writtenAt.get(key) ?? -Infinity) < WRITING_MS)
  }
  async function save(key: string): Promise<void> {
    const [text, over] = [read(key), heldAt(key)]
    if (text === over || saving.has(key) || !hasBackend() || !texts.mayShare()) return
    saving.add(key)
    writtenAt.set(key, performance.now())
    try {
      const stands = await texts.update({ key, text, over })
      if (stands === null) held.set(key, text)
      else take(key, stands)
    } catch (error) {
      // The page keeps it, and tells it again with the next letter or when the backend is back.
      console.warn('[drafts] sharing an unsent text failed:', error)
      return
    } finally {
      saving.delete(key)
    }
    await save(key)
  }
  const keys = () => new Set([...held.keys(), ...Object.keys(texts.all())])
  const saveAll = () => keys().forEach(key => void save(key))

  watch(
    () => state.ready,
    () => {
      held.clear()
      for (const [key, text] of Object.entries(texts.all())) held.set(key, text)
    },
    { flush: 'sync', immediate: true },
  )
  watch(() => state.ready && { ...texts.all() }, saveAll)

  return {
    async load() {
      const stored = await texts.list()
      // An answer that is still on its way says what became of the others.
      for (const key of new Set([...keys(), ...Object.keys(stored)]))
        if (!saving.has(key)) take(key, stored[key] ?? '')
      saveAll()
    },
    hear({ key, text }) {
      if (state.ready && !saving.has(key)) take(key, text)
    },
  }
}
