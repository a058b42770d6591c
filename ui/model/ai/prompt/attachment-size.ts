/**
 * Formats a byte count in units of 1024: 1536 gives '2 KB'.
 */
const KB = 1024
const MB = KB * KB

export function formatAttachmentSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`
}
