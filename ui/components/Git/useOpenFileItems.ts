import type { DropdownMenuItem } from '@nuxt/ui'
import { shallowRef } from 'vue'
import { useOpenFileMenuItems } from '@/components/Common/Keyboard/useOpenFileMenuItems.ts'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import type { FileLinkTarget } from '@/model/workspace/panes/open-intents.ts'
import type { FilePlace } from '@/store/app/open-local.ts'

export function useOpenFileItems(): (name: string, place: FilePlace | null) => DropdownMenuItem[][] {
  const scope = usePaneScope()
  const link = shallowRef<FileLinkTarget | null>(null)
  const items = useOpenFileMenuItems(
    () => link.value,
    () => scope && { tabId: scope.tabId, paneId: scope.paneId },
    { includeCopyPath: false },
  )
  return (text, place) => {
    link.value = place && { kind: 'file', text, path: place.path, line: place.line ?? null, column: null }
    return items.value
  }
}
