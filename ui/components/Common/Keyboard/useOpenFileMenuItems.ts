import type { DropdownMenuItem } from '@nuxt/ui'
import { getParentPath } from '@shared/paths.ts'
import { computed, type ComputedRef } from 'vue'
import type { FileLinkTarget } from '@/model/workspace/panes/open-intents.ts'
import { buildOpenInMenuItems, type OpenInAction } from '@/model/workspace/panes/open-in-menu-items.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { copyText } from '@/platform/clipboard.ts'
import { getEditorLabel } from '@/settings/setting-options.ts'
import { isLocalDesktopHost, openPathInFileManager } from '@/store/app/open-local.ts'
import { useOpenFileRouting } from '@/store/workspace/routing/open-file-routing.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useMenuItems } from './useMenuItems.ts'

export function useOpenFileMenuItems(
  link: () => FileLinkTarget | null,
  source: () => PaneAddress | null,
  { includeCopyPath = true } = {},
): ComputedRef<DropdownMenuItem[][]> {
  const { state } = useVelmora()
  const routing = useOpenFileRouting()
  const toItems = useMenuItems()

  return computed(() => {
    const file = link()
    if (!file) return []
    const targets = routing.resolveOpenFileTargets(file, source())
    function run(action: OpenInAction): Promise<unknown> {
      switch (action.type) {
        case 'openIn':
          return routing.openFileIn(targets, action.candidate)
        case 'openInEditor':
          return routing.openFileIn(targets, 'editor')
        case 'reveal':
          return openPathInFileManager(getParentPath(file!.path) ?? file!.path)
        case 'copyPath':
          return copyText(file!.path)
      }
    }
    const groups = buildOpenInMenuItems({
      candidates: targets.candidates,
      editorLabel: getEditorLabel(state.settings.terminalLinkEditor),
      canOpenLocally: isLocalDesktopHost(),
      includeCopyPath,
    })
    return toItems(groups, run)
  })
}
