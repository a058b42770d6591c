import { useLocalStorage } from '@vueuse/core'
import { reactive, type Ref } from 'vue'

const MAX_RECENT = 8

export const palette = reactive({
  open: false,
  term: '',
  openPalette(term = ''): void {
    palette.term = term.trim()
    palette.open = true
  },
  closePalette(): void {
    palette.open = false
    palette.term = ''
  },
})

let recent: Ref<string[]> | undefined
/** The ids of what was chosen last, the newest first. */
export function useRecentPaletteItems(): Ref<string[]> {
  return (recent ??= useLocalStorage<string[]>('velmora:paletteRecent', []))
}
export function rememberPaletteItem(id: string): void {
  const ids = useRecentPaletteItems()
  ids.value = [id, ...ids.value.filter(other => other !== id)].slice(0, MAX_RECENT)
}
