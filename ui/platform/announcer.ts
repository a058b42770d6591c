import { ref } from 'vue'

export interface Announcement {
  id: number
  text: string
  /** Interrupts the screen reader's current text. */
  urgent: boolean
}
/** Long enough to be read out. Later the text is removed, or screen reader users would find it while moving through the page. */
const STAYS_MS = 10_000

export const announcements = ref<Announcement[]>([])
let counter = 0

/** Announces a text to screen readers, wherever the focus is. */
export function announce(text: string, { urgent = false } = {}): void {
  if (!text.trim()) return
  const id = ++counter
  announcements.value = [...announcements.value, { id, text: text.trim(), urgent }]
  setTimeout(() => (announcements.value = announcements.value.filter(other => other.id !== id)), STAYS_MS)
}
