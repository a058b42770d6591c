import type { ContextMenuItem } from '@nuxt/ui'

export function viewedMenuItem(viewed: boolean, toggle: () => void): ContextMenuItem {
  return {
    label: viewed ? 'Mark not viewed' : 'Mark viewed',
    icon: viewed ? 'i-lucide-eye-off' : 'i-lucide-eye',
    onSelect: toggle,
  }
}
