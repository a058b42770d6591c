import { toErrorMessage } from '@shared/errors.ts'
import type { ForgeFields } from '@shared/forge-refs.ts'
import { nextTick, onScopeDispose, type Ref } from 'vue'
import {
  type ClipboardAttachments,
  useClipboardAttachments,
} from '@/components/AiPane/Composer/useClipboardAttachments.ts'
import { exchangeInHistory, keepReplacedText } from '@/components/Common/Keyboard/useFieldHistory.ts'
import {
  createUploadPlaceholder,
  insertOnOwnLines,
  replacePlaceholder,
} from '@/model/pull-requests/upload-placeholders.ts'
import { getActivePlatformAdapter, useToastQueue } from '@/platform/backend-bridge.ts'
import { readFileAsBase64 } from '@/store/ai/prompts/attachment-files.ts'
import {
  injectPullRequestForgeOrigin,
  usePullRequestForgeCapabilities,
  usePullRequestForgeName,
  usePullRequestMarkdownCwd,
  usePullRequestMarkdownRepo,
} from '../view-context.ts'
import type { TextUpdate } from './upload-targets.ts'

const MAX_BYTES = 100 * 1024 * 1024

interface UploadTarget {
  folder: string
  repository: ForgeFields & { repoFullName: string }
  update: TextUpdate
}

/** Uploads pasted and dropped files to the forge. Until that is done, a placeholder marks each file's place in the text. */
export function useForgeAttachmentUploads(options: {
  body: Ref<string>
  field: () => HTMLTextAreaElement | null
  /** Gives access to the stored text. Without it, an upload is dropped when its field is closed. */
  captureUpdate: () => (() => TextUpdate) | undefined
}): ClipboardAttachments {
  const { body, field } = options
  const cwd = usePullRequestMarkdownCwd()
  const repoFullName = usePullRequestMarkdownRepo()
  const origin = injectPullRequestForgeOrigin()
  const capabilities = usePullRequestForgeCapabilities()
  const forgeName = usePullRequestForgeName()
  let isAlive = true
  onScopeDispose(() => (isAlive = false))

  const tell = (title: string, color: 'warning' | 'error', description?: string) =>
    useToastQueue().add({ title, description, color, icon: 'i-lucide-paperclip' })
  const canUpload = () => !!cwd() && !!capabilities.snapshot && capabilities.can('attachments.upload')
  const tellUnsupported = () =>
    void tell(`${forgeName.value} does not accept file uploads from the app`, 'warning')

  const updateOwn: TextUpdate = change => {
    if (!isAlive) return false
    const next = change(body.value)
    if (next === body.value) return false
    body.value = next
    return true
  }
  /** Remembers where the text belongs when an upload starts. The pane may show another pull request before it ends. */
  const captureTarget = (): UploadTarget => ({
    folder: cwd() ?? '',
    repository: { ...origin.value, repoFullName: repoFullName() ?? '' },
    update: options.captureUpdate()?.() ?? updateOwn,
  })

  /** Inserts the placeholders and returns the selected text that they replace. */
  function insertAtCaret(placeholders: readonly string[]): string {
    const element = field()
    const before = body.value
    const end = before.length
    const selection = element
      ? ([element.selectionStart, element.selectionEnd] as const)
      : ([end, end] as const)
    const { text, caret } = insertOnOwnLines(before, placeholders.join('\n'), selection)
    body.value = text
    keepReplacedText(before, text)
    void nextTick(() => field()?.setSelectionRange(caret, caret))
    return before.slice(...selection)
  }
  function exchange({ update }: UploadTarget, change: (text: string) => string): boolean {
    const element = field()
    if (element) exchangeInHistory(element, change)
    return update(change)
  }

  /** Returns the Markdown for the file; null if the upload failed. */
  async function uploadFile(
    file: File,
    placeholder: string,
    { folder, repository, update }: UploadTarget,
  ): Promise<string | null> {
    /** Whether the upload is still needed. It isn't if its placeholder was deleted or the text was sent without it. */
    function isWanted(): boolean {
      let hasPlaceholder = false
      update(text => {
        hasPlaceholder = text.includes(placeholder)
        return text
      })
      return hasPlaceholder
    }
    if (!isWanted()) return ''
    try {
      const { backend, files } = getActivePlatformAdapter()
      const path = (await files.getPathForFile(file)) || null
      const dataBase64 = path ? null : await readFileAsBase64(file)
      if (!isWanted()) return ''
      const { markdown } = await backend.invoke('upload_forge_attachment', {
        cwd: folder,
        ...repository,
        name: file.name,
        contentType: file.type,
        path,
        dataBase64,
      })
      return markdown
    } catch (error) {
      tell(`Could not upload ${file.name}`, 'error', toErrorMessage(error))
      return null
    }
  }

  /** Uploads files. Pasted images (`pasted`) have one placeholder for all of them already. */
  async function uploadFiles(
    files: readonly File[],
    pasted?: { placeholder: string; target: UploadTarget; words: string },
  ): Promise<void> {
    if (!pasted && !canUpload()) return tellUnsupported()
    const accepted = files.filter(({ size }) => size <= MAX_BYTES)
    for (const { name, size } of files)
      if (size > MAX_BYTES)
        tell(`Could not upload ${name}`, 'error', 'This file is larger than the 100 MB upload limit.')
    const placeholders = accepted.map(({ name }) => createUploadPlaceholder(name))
    let words = pasted?.words ?? ''
    if (pasted) {
      const place = (text: string) => replacePlaceholder(text, pasted.placeholder, placeholders.join('\n'))
      if (!exchange(pasted.target, place)) return
    } else if (accepted.length) words = insertAtCaret(placeholders)
    const target = pasted?.target ?? captureTarget()
    for (const [index, file] of accepted.entries()) {
      const markdown = await uploadFile(file, placeholders[index]!, target)
      const by = markdown ?? words
      // If files were to replace selected text and one fails, the text is restored, but only once.
      if (markdown === null) words = ''
      exchange(target, text => replacePlaceholder(text, placeholders[index]!, by))
    }
  }

  /** Pastes an image from the system's clipboard. Reading it takes long, so a placeholder marks its place. */
  async function beginNativePaste(images: Promise<File[]>): Promise<void> {
    if (!canUpload()) {
      if ((await images).length) tellUnsupported()
      return
    }
    const before = body.value
    const placeholder = createUploadPlaceholder('image')
    const words = insertAtCaret([placeholder])
    const after = body.value
    const target = captureTarget()
    const files = await images
    if (files.length) void uploadFiles(files, { placeholder, target, words })
    else exchange(target, text => (text === after ? before : replacePlaceholder(text, placeholder, words)))
  }

  const intake = useClipboardAttachments({ onFiles: uploadFiles, onNativePaste: beginNativePaste })
  return {
    ...intake,
    handlePaste(event) {
      // If the clipboard also contains text, as from a spreadsheet, the image only shows this text. Paste the text.
      if (!event.clipboardData?.types.includes('text/plain')) intake.handlePaste(event)
    },
  }
}
