/*
 * Turns dropped, pasted or picked files into attachments and hands them to the composer that was
 * shown when they were added. Each addFiles call is tracked as a reading while its files are
 * converted. Sending a prompt can call takeUnread, which redirects the unfinished readings to the
 * caller. Refused or unreadable files lead to a short notice in attachmentError.
 */
import type { AiAttachment, PaneContext } from '@shared/ai/prompt-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { Ref } from 'vue'
import { useTransientNotice } from '@/components/Common/Looks/useTransientNotice.ts'
import { fileToAttachment } from '@/store/ai/prompts/attachment-files.ts'
import { type ClipboardAttachments, useClipboardAttachments } from './useClipboardAttachments.ts'

export interface ComposerFileDrop extends ClipboardAttachments {
  attachmentError: Readonly<Ref<string | null>>
  addFiles: (files: Iterable<File> | Promise<File[]>) => Promise<void>
  /**
   * Takes over the files that are still being read, to send them with the current prompt. They don't appear in the composer then.
   */
  takeUnread: () => Promise<AiAttachment[]>
  addAttachments: (attachments: readonly AiAttachment[]) => void
}

export function useComposerFileDrop(options: {
  isDisabled: () => boolean
  isUnsupported: () => boolean
  /**
   * Returns the function that adds the attachments. It is requested before the files are read, as another thread may be shown
   * afterwards.
   */
  target: () => (attachments: readonly AiAttachment[]) => void
  insertContext: (context: PaneContext) => unknown
}): ComposerFileDrop {
  const { flash, message } = useTransientNotice()

  // Also shows the notice if attachments are unsupported, so callers first check that there is
  // something to attach.
  function isSupported(): boolean {
    if (options.isUnsupported()) flash('Attachments are not supported on this agent yet.')
    return !options.isUnsupported()
  }
  interface Reading {
    add: (attachments: readonly AiAttachment[]) => void
  }
  // The unfinished readings with the promises that resolve when they are done. The add function
  // sits in an object so that it can be replaced while files are being read.
  const unread = new Map<Reading, Promise<void>>()
  async function read(files: File[] | Promise<File[]>, reading: Reading): Promise<void> {
    const given = await files
    if (!given.length || !isSupported()) return
    // Files are read one after another, which keeps their order. One that fails shows its error,
    // and the rest are still added.
    for (const file of given)
      try {
        const attachment = await fileToAttachment(file)
        // Looks up add again for each file. If takeUnread steps in after the first of three files,
        // that one stays in the composer and the other two go with the sent prompt.
        reading.add([attachment])
      } catch (error) {
        flash(toErrorMessage(error))
      }
  }
  async function addFiles(files: Iterable<File> | Promise<File[]>): Promise<void> {
    if (options.isDisabled()) return
    const reading = { add: options.target() }
    const done = read(files instanceof Promise ? files : [...files], reading)
    unread.set(reading, done)
    await done
    unread.delete(reading)
  }
  return {
    ...useClipboardAttachments({
      onFiles: addFiles,
      onNativePaste: addFiles,
      onContext: context => !options.isDisabled() && options.insertContext(context),
    }),
    attachmentError: message,
    addFiles,
    async takeUnread() {
      const taken: AiAttachment[] = []
      for (const reading of unread.keys()) reading.add = attachments => void taken.push(...attachments)
      // Copy the promises before the map is cleared. Clearing it before the await keeps a second
      // call from taking the same readings, and files added meanwhile are left for the next
      // prompt.
      const all = [...unread.values()]
      unread.clear()
      await Promise.all(all)
      return taken
    },
    addAttachments(attachments) {
      if (attachments.length && !options.isDisabled() && isSupported()) options.target()(attachments)
    },
  }
}
