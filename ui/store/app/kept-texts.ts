import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const SHOWN_LETTERS = 120

const hideText = (text: string): string => '•'.repeat(text.length)

type Keeper = Pick<AppState, 'keptTexts'>
const offers = new Map<string, { text: string; isSecret: boolean }>()
function store(state: Keeper): void {
  state.keptTexts = [...offers.values()].flatMap(({ isSecret, text }) => (isSecret ? [] : [text]))
}

/**
 * Shows text whose field has disappeared in a toast, until the user dismisses it. The toast returns after a restart. Secrets are
 * masked and not stored.
 */
export function keepText(state: Keeper, text: string, { isSecret = false } = {}): void {
  // If one text contains the other, both are the same text at different moments, and share a toast.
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
    // Stays until dismissed, because the text exists nowhere else.
    duration: 0,
    // Shows the end of a long text, which the user remembers best.
    description: seen.length > SHOWN_LETTERS ? `…${seen.slice(-SHOWN_LETTERS)}` : seen,
    icon: 'i-lucide-text-cursor-input',
    actions: [{ label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copy() }],
    'onUpdate:open': isOpen => isOpen || forget(),
  })
}

export function useKeptTexts(state: AppState): void {
  watch(
    () => state.ready,
    isReady => {
      if (!isReady) return
      for (const text of state.keptTexts) keepText(state, text)
      // Some texts may have been kept while there was no backend. They are stored now.
      store(state)
    },
    { immediate: true },
  )
}
