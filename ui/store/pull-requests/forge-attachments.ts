import { reactive } from 'vue'
import { attachmentKind, type ForgeAttachmentEntry } from '@/model/pull-requests/forge-attachments.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

const FORGE_ATTACHMENT_CACHE_LIMIT = 64

/** Images and videos from forges by URL, shared by the whole page. The oldest entries are removed first. */
const forgeAttachmentCache = reactive(new Map<string, ForgeAttachmentEntry>())

export function getForgeAttachment(address: string): ForgeAttachmentEntry | undefined {
  return forgeAttachmentCache.get(address)
}
/** Loads an attachment, unless that was tried before. */
export function requestForgeAttachment(cwd: string, address: string): void {
  if (forgeAttachmentCache.has(address) || !hasBackend()) return
  for (const oldest of forgeAttachmentCache.keys()) {
    if (forgeAttachmentCache.size < FORGE_ATTACHMENT_CACHE_LIMIT) break
    forgeAttachmentCache.delete(oldest)
  }
  forgeAttachmentCache.set(address, 'pending')
  void fetchAttachment(cwd, address).then(entry => forgeAttachmentCache.set(address, entry))
}
async function fetchAttachment(cwd: string, url: string): Promise<ForgeAttachmentEntry> {
  try {
    const { contentType, dataBase64 } = await invokeBackend('fetch_forge_attachment', { cwd, url })
    return { src: `data:${shownType(contentType)};base64,${dataBase64}`, kind: attachmentKind(contentType) }
  } catch {
    return 'failed'
  }
}
/** Browsers only play QuickTime videos that are declared as MP4. */
const shownType = (contentType: string) =>
  contentType.toLowerCase() === 'video/quicktime' ? 'video/mp4' : contentType
