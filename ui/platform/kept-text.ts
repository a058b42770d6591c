import { copyText } from './clipboard.ts'
import { useToastQueue } from './toast-queue.ts'

const SHOWN_LETTERS = 120

/** What somebody wrote has lost its place: it stays at hand until they put it away. */
export function tellKeptText(text: string): void {
  useToastQueue().add({
    title: 'Kept what you typed',
    // Nobody else has them, and who writes on looks up late.
    duration: 0,
    // Their last words are those that they miss.
    description: text.length > SHOWN_LETTERS ? `…${text.slice(-SHOWN_LETTERS)}` : text,
    icon: 'i-lucide-text-cursor-input',
    actions: [{ label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copyText(text) }],
  })
}
