import { isArtifactId, isArtifactSegment, isReservedSegment } from '@shared/library/artifact-paths.ts'

export type ArtifactTarget =
  /** One of its files. */
  | { kind: 'content'; id: string; path: string }
  /** What it keeps; `segments` follow the reserved one. */
  | { kind: 'orvo'; id: string; segments: string[] }

/** Where an address of an artifact leads; null for any other, and for one that could lead out of it. */
export function parseArtifactUrl(url: string): ArtifactTarget | null {
  if (!URL.canParse(url)) return null
  const { host: id, pathname, protocol } = new URL(url)
  if (protocol !== 'orvo-artifact:' || !isArtifactId(id)) return null
  let segments: string[]
  try {
    segments = pathname.replace(/^\//, '').split('/').map(decodeURIComponent)
  } catch {
    return null
  }
  const [first, ...rest] = segments
  const isData = isReservedSegment(first)
  // Names of collections and documents are no paths, and may hold a slash.
  if (isData) return rest.every(Boolean) ? { kind: 'orvo', id, segments: rest } : null
  if (segments.at(-1) === '') segments[segments.length - 1] = 'index.html'
  return segments.every(isArtifactSegment) ? { kind: 'content', id, path: segments.join('/') } : null
}
