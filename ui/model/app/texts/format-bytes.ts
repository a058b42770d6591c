/** Formats the size of a file, such as "12 B", "1.5 KB" or "4.0 MB"; empty for 0. */
export function formatBytes(bytes: number | null | undefined): string {
  if (!bytes || bytes < 0) return ''
  if (bytes < 1024) return `${bytes} B`
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** Formats disk space, such as "12.5 GB"; "0 B" for 0. */
export function formatDiskBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  const isTerabytes = bytes >= 1024 ** 4
  const text =
    bytes < 1024 ** 3
      ? formatBytes(bytes)
      : `${(bytes / 1024 ** (isTerabytes ? 4 : 3)).toFixed(1)} ${isTerabytes ? 'TB' : 'GB'}`
  return text.replace('.0 ', ' ')
}
