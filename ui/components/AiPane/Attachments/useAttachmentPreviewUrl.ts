import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { computed, type ComputedRef } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'

export function isMediaAttachment({ kind }: Pick<AiAttachment, 'kind'>): boolean {
  return kind !== 'file'
}
/** URL for showing an attachment; null if it has neither data nor a path. */
export function attachmentPreviewUrl({
  dataBase64,
  mimeType,
  path,
  previewUrl,
}: AiAttachment): string | null {
  if (previewUrl) return previewUrl
  // Browsers play QuickTime videos only under this type.
  const type = mimeType.toLowerCase() === 'video/quicktime' ? 'video/mp4' : mimeType
  if (dataBase64) return `data:${type};base64,${dataBase64}`
  return path ? getActivePlatformAdapter().paths.convertFileSrc(path) : null
}
export function useAttachmentPreviewUrl(attachment: () => AiAttachment): ComputedRef<string | null> {
  return computed(() => attachmentPreviewUrl(attachment()))
}
