/*
 * Adds the old and new text to a diff file, from the cache if possible.
 */
import type { DiffFile } from '@/model/git/diff-types.ts'
import { getCachedDiff, setCachedDiff } from './diff-cache.ts'

interface Texts {
  oldText?: string | null
  newText?: string | null
}

export async function loadDiffTextsCached(
  key: string,
  file: DiffFile,
  load: () => Promise<Texts | null>,
): Promise<DiffFile | null> {
  const known = getCachedDiff<DiffFile>(key)
  if (known) return known
  const texts = await load()
  // Null isn't cached, so the next call loads again.
  if (!texts) return null
  // Only a deleted file gets an empty new text if none was loaded.
  const missing = file.kind === 'deleted' ? '' : null
  const loaded = { ...file, oldText: texts.oldText ?? null, newText: texts.newText ?? missing }
  setCachedDiff(key, loaded)
  return loaded
}
