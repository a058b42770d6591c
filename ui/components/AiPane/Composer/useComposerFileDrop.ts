import type { AiAttachment, PaneContext } from '@shared/ai/prompt-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Ref } from 'vue'
import { useTransientNotice } from '@/components/Common/Looks/useTransientNotice.ts'
import { fileToAttachment } from '@/store/ai/prompts/attachment-files.ts'
import { type ClipboardAttachments, useClipboardAttachments } from './useClipboardAttachments.ts'

export interface ComposerFileDrop extends ClipboardAttachments {
  /** Why something wasn't taken. */
  attachmentError: Readonly<Ref<string | null>>
  addFiles: (files: Iterable<File>) => Promise<void>
  addAttachments: (attachments: readonly AiAttachment[]) => void
}

/** Files that are pasted, dropped or picked wait with the prompt; text from panes goes into it. */
export function useComposerFileDrop(options: {
  isDisabled: () => boolean
  /** The agent takes none. */
  isUnsupported: () => boolean
  /** Where they wait, as it is when the first one was given. */
  target: () => (attachments: readonly AiAttachment[]) => void
  insertContext: (context: PaneContext) => unknown
}): ComposerFileDrop {
  const { flash, message } = useTransientNotice()

  function canTake(): boolean {
    if (options.isUnsupported()) flash('Attachments are not supported on this agent yet.')
    return !options.isUnsupported() && !options.isDisabled()
  }
  async function addFiles(files: Iterable<File>): Promise<void> {
    const given = [...files]
    if (!given.length || !canTake()) return
    const add = options.target()
    for (const file of given)
      try {
        add([await fileToAttachment(file)])
      } catch (error) {
        flash(toErrorMessage(error))
      }
  }
  return {
    ...useClipboardAttachments({
      onFiles: addFiles,
      onContext: context => !options.isDisabled() && options.insertContext(context),
    }),
    attachmentError: message,
    addFiles,
    addAttachments(attachments) {
      if (attachments.length && canTake()) options.target()(attachments)
    },
  }
}
