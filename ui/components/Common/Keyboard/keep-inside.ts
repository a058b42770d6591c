import { canHoldFocus } from '@/platform/editor-focus.ts'
import { CONTROLS } from './keyboard-return.ts'

export function keepInside(place: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return
  const found = place.querySelectorAll<HTMLElement>(`${CONTROLS}, [contenteditable="true"]`)
  const controls = [...found].filter(canHoldFocus)
  const [first, last] = [controls[0], controls.at(-1)]
  const next = event.shiftKey ? event.target === first && last : event.target === last && first
  if (!next) return
  event.preventDefault()
  next.focus()
}
