import { toErrorMessage } from '@shared/errors.ts'
import { ref, type Ref } from 'vue'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { fileToAttachment } from '@/store/ai/attachment-files.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface FileIntake {
  notice: Ref<string | null>
  isDraggedOver: Ref<boolean>
  addFiles: (files: Iterable<File>) => Promise<void>
  handlePaste: (event: ClipboardEvent) => void
  handleDrag: (event: DragEvent) => void
  handleDrop: (event: DragEvent) => void
}

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files') ?? false

/** Files that are pasted, dropped or picked wait with the prompt. */
export function useFileIntake(options: {
  sessionKey: () => string
  session: () => PageAiSession | undefined
  isBlocked: () => boolean
  isUnsupported: () => boolean
}): FileIntake {
  const store = useVelmora()
  const notice = ref<string | null>(null)
  const isDraggedOver = ref(false)

  async function addFiles(files: Iterable<File>): Promise<void> {
    const given = [...files]
    if (!given.length) return
    if (options.isBlocked()) {
      if (options.isUnsupported()) notice.value = 'Attachments are not supported on this agent yet.'
      return
    }
    notice.value = null
    const key = options.sessionKey()
    for (const file of given)
      try {
        const attachment = await fileToAttachment(file)
        const session = store.state.aiSessions[key]
        if (session)
          store.updateAiSessionComposer(key, { attachments: [...session.pendingAttachments, attachment] })
      } catch (error) {
        notice.value = toErrorMessage(error)
      }
  }
  return {
    notice,
    isDraggedOver,
    addFiles,
    handlePaste(event) {
      const files = event.clipboardData?.files
      if (!files?.length) return
      event.preventDefault()
      event.stopPropagation()
      void addFiles(files)
    },
    handleDrag(event) {
      if (!hasFiles(event)) return
      event.preventDefault()
      isDraggedOver.value = event.type !== 'dragleave'
    },
    handleDrop(event) {
      isDraggedOver.value = false
      if (!hasFiles(event)) return
      event.preventDefault()
      event.stopPropagation()
      void addFiles(event.dataTransfer!.files)
    },
  }
}
