import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { computed, onScopeDispose, ref } from 'vue'
import { createPaneContext } from '@/model/ai/prompt/pane-contexts.ts'
import type { LibraryScreenshot } from '@/model/library/library-items.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { useContextProviders } from '@/store/workspace/routing/context-providers.ts'

const toImageAttachment = ({ id, mimeType, name, path, size }: LibraryScreenshot): AiAttachment => ({
  id,
  kind: 'image',
  name,
  mimeType,
  size,
  path,
  dataBase64: null,
  previewUrl: null,
})

/** Provides the selected screenshot for commands that send it to a prompt or another pane. */
export function useLibraryScreenshotSource({
  focus,
  item,
  pane,
  projectId,
}: {
  pane: () => PaneAddress
  projectId: () => string | null
  /** Returns the selected screenshot, or null while the list isn't in use. */
  item: () => LibraryScreenshot | null
  focus: () => void
}): void {
  const locatorOf = ({ path }: LibraryScreenshot) =>
    ({ kind: 'file', path, startLine: null, endLine: null }) as const
  const selection = computed(() => {
    const chosen = item()
    return (
      chosen && {
        text: chosen.path,
        locator: locatorOf(chosen),
        label: chosen.name,
        capturedAtMs: Date.now(),
      }
    )
  })
  const off = useContextProviders().register(pane().paneId, {
    ...pane(),
    kind: 'file',
    selection,
    isPointerSelecting: ref(false),
    measureAnchorRect: () => null,
    capture() {
      const chosen = item()
      if (!chosen) return null
      const project = projectId()
      const origin = { ...pane(), ...(project && { projectId: project }) }
      const context = createPaneContext(chosen.path, locatorOf(chosen), origin)
      // Attach the image itself, because its path would tell an agent nothing.
      return { ...context, label: chosen.name, attachments: [toImageAttachment(chosen)] }
    },
    clear() {},
    refocus: focus,
  })
  onScopeDispose(off)
}
