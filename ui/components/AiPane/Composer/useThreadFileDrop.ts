import { useEventListener } from '@vueuse/core'
import type { ComposerFileDrop } from './useComposerFileDrop.ts'

export function useThreadFileDrop(
  thread: () => HTMLElement | null | undefined,
  { addFiles, handleDragLeave, handleDragOver, isDropHovering }: ComposerFileDrop,
  focusPrompt: () => unknown,
): void {
  /**
   * Whether the dragged files are for the prompt. Other fields in the thread handle their drops themselves, and an image dragged
   * from a web page comes with HTML and is no file.
   */
  function isForPrompt({ dataTransfer, defaultPrevented }: DragEvent): boolean {
    const types = dataTransfer?.types ?? []
    return !defaultPrevented && types.includes('Files') && !types.includes('text/html')
  }
  // Remove the prompt's highlight as a drop target. If the prompt accepts the dragged files, the next listener sets it again.
  useEventListener(thread, 'dragover', () => (isDropHovering.value = false), { capture: true })
  useEventListener(thread, 'dragover', event => isForPrompt(event) && handleDragOver(event))
  useEventListener(thread, 'dragleave', handleDragLeave)
  useEventListener(thread, 'drop', event => {
    isDropHovering.value = false
    if (!isForPrompt(event)) return
    event.preventDefault()
    void addFiles(event.dataTransfer!.files)
    focusPrompt()
  })
}
