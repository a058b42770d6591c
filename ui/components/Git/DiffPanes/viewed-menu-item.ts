import type { ContextMenuItem } from '@nuxt/ui'

/** Marks a file as read, or takes the mark away. */
export function viewedMenuItem(viewed: boolean, toggle: () => void): ContextMenuItem {
  return {
    label: viewed ? 'Mark not viewed' : 'Mark viewed',
    icon: viewed ? 'i-lucide-eye-off' : 'i-lucide-eye',
    onSelect: toggle,
  }
}
