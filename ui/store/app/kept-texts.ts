import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const SHOWN_LETTERS = 120

/** As a field for passwords shows it. */
export const hideText = (text: string): string => '•'.repeat(text.length)

type Keeper = Pick<AppState, 'keptTexts'>
/** What is offered, by its message. */
const offers = new Map<string, { text: string; isSecret: boolean }>()
function store(state: Keeper): void {
  state.keptTexts = [...offers.values()].flatMap(({ isSecret, text }) => (isSecret ? [] : [text]))
}

/**
 * What somebody wrote has lost its place: it stays at hand until they put it away, also over a restart. A secret is
 * neither shown nor stored.
 */
export function keepText(state: Keeper, text: string, { isSecret = false } = {}): void {
  // The rest of a sentence comes later than its beginning.
  const known = [...offers].find(
    ([, offer]) => offer.isSecret === isSecret && (offer.text.includes(text) || text.includes(offer.text)),
  )
  const id = known?.[0] ?? `kept:${crypto.randomUUID()}`
  const whole = known && known[1].text.length > text.length ? known[1].text : text
  offers.set(id, { text: whole, isSecret })
  store(state)
  const seen = isSecret ? hideText(whole) : whole
  function forget(): void {
    offers.delete(id)
    store(state)
  }
  async function copy(): Promise<void> {
    if (!(await copyText(whole))) keepText(state, whole, { isSecret })
  }
  useToastQueue().add({
    id,
    title: 'Kept what you typed',
    // Nobody else has them, and who writes on looks up late.
    duration: 0,
    // Their last words are those that they miss.
    description: seen.length > SHOWN_LETTERS ? `…${seen.slice(-SHOWN_LETTERS)}` : seen,
    icon: 'i-lucide-text-cursor-input',
    actions: [{ label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copy() }],
    'onUpdate:open': isOpen => isOpen || forget(),
  })
}

/** Offers again what nobody had put away when the window closed. */
export function useKeptTexts(state: AppState): void {
  watch(
    () => state.ready,
    isReady => {
      if (!isReady) return
      for (const text of state.keptTexts) keepText(state, text)
      // What was kept while the backend was away.
      store(state)
    },
    { immediate: true },
  )
}
