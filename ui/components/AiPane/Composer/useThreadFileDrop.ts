import { useEventListener } from '@vueuse/core'
import type { ComposerFileDrop } from './useComposerFileDrop.ts'

/** Files that are dropped beside the prompt, anywhere on its thread, go with it; it shows so beforehand. */
export function useThreadFileDrop(
  thread: () => HTMLElement | null | undefined,
  { addFiles, handleDragLeave, handleDragOver, isDropHovering }: ComposerFileDrop,
  focusPrompt: () => unknown,
): void {
  /** What is written in elsewhere on the thread takes its own; a picture dragged out of a page is no file. */
  function isForPrompt({ dataTransfer, defaultPrevented }: DragEvent): boolean {
    const types = dataTransfer?.types ?? []
    return !defaultPrevented && types.includes('Files') && !types.includes('text/html')
  }
  // Whoever takes them says so anew.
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
