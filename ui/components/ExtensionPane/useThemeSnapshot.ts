import { onMounted, onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import type { ExtensionThemeSnapshot } from '@/model/extensions/theme-snapshot.ts'
import { watchThemeSnapshot } from './theme-snapshot-dom.ts'

/** The page's theme for a frame; null while it can't be read. */
export function useThemeSnapshot(): ShallowRef<ExtensionThemeSnapshot | null> {
  const theme = shallowRef<ExtensionThemeSnapshot | null>(null)
  let stop = () => {}
  onMounted(() => (stop = watchThemeSnapshot(document, next => (theme.value = next))))
  onScopeDispose(() => stop())
  return theme
}
