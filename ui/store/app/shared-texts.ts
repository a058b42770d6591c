import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { mergeWritten } from '@/model/app/texts/unsent-text.ts'
import { hasBackend } from '@/platform/backend-bridge.ts'
import { keepCaret } from '@/platform/caret.ts'

/** Text that changed within this time counts as still being typed, in milliseconds. */
const WRITING_MS = 5000

type Texts = Readonly<Record<string, string>>

/** The page's unsent texts of one kind, such as commit messages, by key. An empty text means that there is none. */
export interface TextsOnPage {
  all: () => Texts
  read: (key: string) => string
  write: (key: string, text: string) => void
  /** Whether this page may change the shared texts. */
  mayShare: () => boolean
  list: () => Promise<Texts>
  /** Saves a text that replaces `over`. Returns the stored text if that isn't `over`, otherwise null. */
  update: (change: { key: string; text: string; over: string }) => Promise<string | null>
}
export interface SharedTexts {
  load: () => Promise<void>
  hear: (change: { key: string; text: string }) => void
}

/** Synchronises texts between the computer and its phones. Simultaneous changes are merged. */
export function createSharedTexts(state: AppState, texts: TextsOnPage): SharedTexts {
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
      // The text stays on the page. It is saved with the next change or after a reconnection.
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
      // Texts that are being saved are left out: the replies to their own requests update them.
      for (const key of new Set([...keys(), ...Object.keys(stored)]))
        if (!saving.has(key)) take(key, stored[key] ?? '')
      saveAll()
    },
    hear({ key, text }) {
      if (state.ready && !saving.has(key)) take(key, text)
    },
  }
}
