import { reactive } from 'vue'

/** The application's own palette. */
export const palette = reactive({
  open: false,
  term: '',
  /** Another one at every opening, so that each starts afresh. */
  key: 0,
  openPalette(term = ''): void {
    palette.term = term.trim()
    palette.key++
    palette.open = true
  },
  /** The term stays until the next opening: a list that goes needn't be searched again. */
  closePalette(): void {
    palette.open = false
  },
})
