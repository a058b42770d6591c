/*
 * Keeps the icons chosen last in local storage, newest first. Choosing one again moves it to the
 * front instead of listing it twice.
 */
import { useLocalStorage } from '@vueuse/core'
import type { Ref } from 'vue'

const MOST = 12

export function useRecentIcons(): {
  recent: Ref<string[]>
  remember: (icon: string) => void
  clean: (catalog: ReadonlySet<string>) => void
} {
  const recent = useLocalStorage<string[]>('velmora-dashboard-recent-icons', [], {
    serializer: { read: parseList, write: JSON.stringify },
  })
  return {
    recent,
    remember(icon) {
      recent.value = [icon, ...recent.value.filter(other => other !== icon)].slice(0, MOST)
    },
    // Assigns only if something was dropped, so an intact list isn't replaced.
    clean(catalog) {
      const known = [...new Set(recent.value)].filter(icon => catalog.has(icon)).slice(0, MOST)
      if (known.length !== recent.value.length) recent.value = known
    },
  }
}
/**
 * Unreadable JSON or a value other than an array gives an empty list. Entries that aren't strings
 * are left out.
 */
function parseList(text: string): string[] {
  try {
    const list: unknown = JSON.parse(text)
    return Array.isArray(list) ? list.filter(icon => typeof icon === 'string') : []
  } catch {
    return []
  }
}
