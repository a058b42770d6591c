import { ref } from 'vue'

export interface Announcement {
  id: number
  text: string
  /** Whether the text is so urgent that it interrupts what the screen reader is saying. */
  urgent: boolean
}
/**
 * Time until an announced text is removed from the page, in milliseconds. It is long enough to read the text out. If the text
 * stayed, screen reader users would find it while moving through the page.
 */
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
