import type { PaneContext } from '@shared/ai/prompt-records.ts'
import { type Ref, ref } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { clipboardImageToPng } from '@/store/ai/prompts/attachment-files.ts'
import {
  carriesPaneContext,
  endPaneContextDrag,
  paneContextFromDrag,
} from '@/store/workspace/routing/pane-context-drag.ts'

const FIELD = 'textarea, [contenteditable="true"]'

export interface ClipboardAttachments {
  isDropHovering: Ref<boolean>
  handlePaste: (event: ClipboardEvent) => void
  handleDragOver: (event: DragEvent) => void
  handleDragLeave: (event: DragEvent) => void
  handleDrop: (event: DragEvent) => void
}

function filesOf({ files, items }: DataTransfer): File[] {
  if (files.length) return [...files]
  return [...items].flatMap(item => (item.kind === 'file' ? (item.getAsFile() ?? []) : []))
}
/**
 * Whether the clipboard holds formatted text. Spreadsheets add a picture of the copied cells to it, which must not replace them.
 * File managers add plain text to copied files, but no HTML. Browsers can add the address of a copied picture as plain text, but
 * their HTML has only the picture.
 */
function isFormattedText(data: DataTransfer): boolean {
  const { body } = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  return !!body.textContent.trim() && !!data.getData('text/plain').trim()
}
/** Reads an image from the system clipboard, for browsers that don't put it into the paste event. */
async function readNativeImage(): Promise<File[]> {
  try {
    const image = await getActivePlatformAdapter().clipboard.readImage()
    return image ? [await clipboardImageToPng(image)] : []
  } catch {
    return []
  }
}

export function useClipboardAttachments(options: {
  onFiles: (files: File[]) => unknown
  onContext?: (context: PaneContext) => unknown
  /** Called when an image is still being read from the system clipboard. The promise may resolve to an empty list. */
  onNativePaste?: (images: Promise<File[]>) => unknown
}): ClipboardAttachments {
  const isDropHovering = ref(false)
  const carriesContext = (event: DragEvent) => !!options.onContext && carriesPaneContext(event)
  const isAcceptable = (event: DragEvent) =>
    !!event.dataTransfer?.types.includes('Files') || carriesContext(event)

  function take(event: Event): void {
    event.preventDefault()
    event.stopPropagation()
  }
  return {
    isDropHovering,
    handlePaste(event) {
      const data = event.clipboardData
      if (!data) return
      const files = filesOf(data)
      if (files.length) {
        if (isFormattedText(data)) return
        take(event)
        options.onFiles(files)
        return
      }
      const { types } = data
      // Paste text as text, even if the clipboard also contains an image of it.
      if (types.length && !types.every(type => type.startsWith('image/'))) return
      const images = readNativeImage()
      if (options.onNativePaste) options.onNativePaste(images)
      else void images.then(found => found.length && options.onFiles(found))
    },
    handleDragOver(event) {
      if (!isAcceptable(event)) return
      event.preventDefault()
      isDropHovering.value = true
    },
    handleDragLeave({ currentTarget, relatedTarget }) {
      const isInside = relatedTarget instanceof Node && (currentTarget as Element).contains(relatedTarget)
      if (!isInside) isDropHovering.value = false
    },
    handleDrop(event) {
      isDropHovering.value = false
      const context = carriesContext(event) ? paneContextFromDrag(event) : null
      if (context) {
        take(event)
        endPaneContextDrag()
        options.onContext?.(context)
        return
      }
      const files = event.dataTransfer ? filesOf(event.dataTransfer) : []
      if (!files.length) return
      take(event)
      options.onFiles(files)
      // Focus the prompt, to write about the dropped files.
      const place = event.currentTarget as Element
      const field = place.matches(FIELD) ? place : place.querySelector(FIELD)
      if (field) (field as HTMLElement).focus({ preventScroll: true })
    },
  }
}
