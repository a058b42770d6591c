import { quoteShellWord } from '@shared/terminals/blocks/prompt-submission.ts'
import { useEventListener } from '@vueuse/core'
import { cleanPastedText } from '@/model/terminals/pasted-text.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'

/** Writes the paths of dropped files at the caret, as other terminals do. This runs nothing. */
export function useTerminalFileDrop(
  surface: () => HTMLElement | null,
  write: (text: string) => unknown,
  onError: (error: unknown) => void,
): void {
  function isForTerminal({ dataTransfer }: DragEvent): boolean {
    const types = dataTransfer?.types ?? []
    // A picture dragged from a web page also counts as a file. But it has no path, so it isn't accepted.
    return types.includes('Files') && !types.includes('text/html')
  }
  // Handle the event first, because the command editor would insert the file's content.
  const isFirst = { capture: true }
  function take(event: DragEvent): boolean {
    if (!isForTerminal(event)) return false
    event.preventDefault()
    event.stopPropagation()
    event.dataTransfer!.dropEffect = 'copy'
    return true
  }
  useEventListener(surface, 'dragover', take, isFirst)
  useEventListener(
    surface,
    'drop',
    async event => {
      if (!take(event)) return
      const { files } = getActivePlatformAdapter()
      try {
        const paths = await Promise.all(
          [...event.dataTransfer!.files].map(file => files.getPathForFile(file)),
        )
        const words = paths.flatMap(path => (path ? `${quoteShellWord(path)} ` : []))
        if (!words.length) throw new Error('What was dropped has no path on this computer.')
        write(cleanPastedText(words.join('')))
      } catch (error) {
        onError(error)
      }
    },
    isFirst,
  )
}
