import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'

/** Files that were taken off a prompt come back by the key that takes words back, until something is written. */
export function useFilesTakenOff(options: {
  editor: () => Editor | undefined
  add: (files: readonly AiAttachment[]) => void
}): { note: (file: AiAttachment) => void; handleKeydown: (event: KeyboardEvent) => void } {
  const taken: { file: AiAttachment; doc?: Node }[] = []
  const docNow = () => options.editor()?.state.doc
  return {
    note(file) {
      // What showed the picture is given up with the file.
      taken.push({ file: { ...file, previewUrl: null }, doc: docNow() })
    },
    handleKeydown(event) {
      const last = taken.at(-1)
      if (!last || last.doc !== docNow() || !keyEventMatchesBinding(event, 'Mod+Z')) return
      event.preventDefault()
      event.stopPropagation()
      taken.pop()
      options.add([last.file])
    },
  }
}
