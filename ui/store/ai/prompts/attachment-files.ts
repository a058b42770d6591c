import { newAttachmentId } from '@shared/ai/ids.ts'
import type { AiAttachment, AttachmentPayload } from '@shared/ai/prompt-records.ts'
import type { PixelImage } from '@shared/bridge-channels.ts'
import {
  ATTACHMENT_INLINE_LIMIT,
  attachmentKindOf,
  attachmentSizeText,
  mimeTypeForName,
  mimeTypeOf,
  pastedFileName,
} from '@/model/ai/prompt/attachment-kinds.ts'
import { getActivePlatformAdapter, invokeBackend } from '@/platform/backend-bridge.ts'

export function readFileAsBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onerror = () => reject(reader.error ?? new Error('Failed to read file'))
    reader.onload = () => {
      if (typeof reader.result === 'string') resolve(reader.result.slice(reader.result.indexOf(',') + 1))
      else reject(new Error('Unexpected FileReader result'))
    }
    reader.readAsDataURL(file)
  })
}
function previewOf(file: File): string | null {
  try {
    return URL.createObjectURL(file)
  } catch {
    return null
  }
}

export async function fileToAttachment(file: File): Promise<AiAttachment> {
  const kind = attachmentKindOf(file)
  const name = file.name || pastedFileName(kind)
  const path = (await getActivePlatformAdapter().files.getPathForFile(file)) || null
  if (!path && file.size > ATTACHMENT_INLINE_LIMIT)
    throw new Error(
      `Attachment "${name}" is too large (${attachmentSizeText(file.size)}). Drop the file here instead of pasting it.`,
    )
  const mimeType = mimeTypeOf(file) || mimeTypeForName(name, kind)
  const given = { kind, name, mimeType, size: file.size, path }
  const stored = path
    ? { ...given, dataBase64: null }
    : await invokeBackend('store_ai_attachment', { ...given, dataBase64: await readFileAsBase64(file) })
  return {
    ...stored,
    id: newAttachmentId(),
    previewUrl: kind === 'file' ? null : previewOf(file),
  }
}
/** Returns an attachment as it is sent, without the fields that only this page needs. */
export const attachmentPayload = ({
  kind,
  name,
  mimeType,
  size,
  path,
  dataBase64,
}: AttachmentPayload): AttachmentPayload => ({
  kind,
  name,
  mimeType,
  size,
  path: path ?? null,
  dataBase64: dataBase64 ?? null,
})

export function revokeAttachmentPreview(attachment: AiAttachment): void {
  if (attachment.previewUrl?.startsWith('blob:')) URL.revokeObjectURL(attachment.previewUrl)
  attachment.previewUrl = null
}

export async function clipboardImageToPng({ width, height, rgba }: PixelImage): Promise<File> {
  if (!width || !height) throw new Error('Clipboard image has zero size')
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Failed to acquire 2D canvas context')
  context.putImageData(new ImageData(new Uint8ClampedArray(rgba), width, height), 0, 0)
  const blob = await canvas.convertToBlob({ type: 'image/png' }).catch(cause => {
    throw new Error('Failed to encode clipboard image as PNG', { cause })
  })
  return new File([blob], pastedFileName('image'), { type: 'image/png' })
}
