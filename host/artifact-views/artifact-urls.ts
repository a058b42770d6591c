import { isArtifactId, isArtifactSegment, isReservedSegment } from '@shared/library/artifact-paths.ts'

export type ArtifactTarget =
  | { kind: 'content'; id: string; path: string }
  /** A request for the artifact's data. `segments` is the rest of the path after the reserved segment. */
  | { kind: 'orvo'; id: string; segments: string[] }

/** Parses an artifact's URL; null if it is invalid or could lead outside the artifact. */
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
  // Collection and document names aren't paths and may contain a slash.
  if (isData) return rest.every(Boolean) ? { kind: 'orvo', id, segments: rest } : null
  if (segments.at(-1) === '') segments[segments.length - 1] = 'index.html'
  return segments.every(isArtifactSegment) ? { kind: 'content', id, path: segments.join('/') } : null
}
