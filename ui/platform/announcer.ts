import { ref } from 'vue'

export interface Announcement {
  id: number
  text: string
  /** Interrupts what is being read. */
  urgent: boolean
}
/** Long enough to be read out; what stays would be found again by whoever walks through the window. */
const STAYS_MS = 10_000

export const announcements = ref<Announcement[]>([])
let counter = 0

/** Says something to those who can't see it, wherever the keyboard is. */
export function announce(text: string, { urgent = false } = {}): void {
  if (!text.trim()) return
  const id = ++counter
  announcements.value = [...announcements.value, { id, text: text.trim(), urgent }]
  setTimeout(() => (announcements.value = announcements.value.filter(other => other.id !== id)), STAYS_MS)
}
