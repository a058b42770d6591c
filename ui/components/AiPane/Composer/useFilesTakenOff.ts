import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'

/** Remembers removed attachments. Ctrl+Z restores them as long as the text hasn't changed since. */
export function useFilesTakenOff(options: {
  editor: () => Editor | undefined
  add: (files: readonly AiAttachment[]) => void
}): { note: (file: AiAttachment) => void; handleKeydown: (event: KeyboardEvent) => void } {
  const taken: { file: AiAttachment; doc?: Node }[] = []
  const docNow = () => options.editor()?.state.doc
  return {
    note(file) {
      // Don't keep the preview URL. It is revoked when the attachment is removed.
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
