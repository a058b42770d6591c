import { useEventListener } from '@vueuse/core'
import type { ComposerFileDrop } from './useComposerFileDrop.ts'

export function useThreadFileDrop(
  thread: () => HTMLElement | null | undefined,
  { addFiles, handleDragLeave, handleDragOver, isDropHovering }: ComposerFileDrop,
  focusPrompt: () => unknown,
): void {
  /** Other fields in the thread handle their own drops. An image dragged from a page has HTML and is no file. */
  function isForPrompt({ dataTransfer, defaultPrevented }: DragEvent): boolean {
    const types = dataTransfer?.types ?? []
    return !defaultPrevented && types.includes('Files') && !types.includes('text/html')
  }
  // Handlers that accept the files set this again.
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
