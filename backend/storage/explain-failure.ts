const SENTENCES: Record<string, string> = {
  SQLITE_FULL: 'The disk is full, so this could not be stored. Free some space and try again.',
  ENOSPC: 'The disk is full, so this could not be stored. Free some space and try again.',
  SQLITE_READONLY:
    "Orvo may not write into its own folder, so this could not be stored. Check the folder's access rights.",
  SQLITE_CANTOPEN: "Orvo can't open its stored records. Check the access rights of its folder.",
  EACCES: 'Orvo lacks the right to read or write there.',
  SQLITE_BUSY: 'Another program is using the stored records. Try again in a moment.',
  SQLITE_CORRUPT: 'Some stored records are damaged; what can still be read is being brought over.',
  SQLITE_IOERR: 'The disk failed while storing this. Try again, and check the disk if it happens again.',
}

/** A failure in words that a person can act on. */
export function explainFailure(error: unknown): string {
  const { code = '', message } = error as { code?: string; message?: string }
  const family = Object.keys(SENTENCES).find(known => code === known || code.startsWith(`${known}_`))
  return family ? SENTENCES[family]! : message || String(error)
}
