/** A lower-case UUID. */
const ARTIFACT_ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/
export const isArtifactId = (value: unknown): value is string =>
  typeof value === 'string' && ARTIFACT_ID.test(value)

/** Paths that start with this segment are the artifact's data and not files. */
const RESERVED_SEGMENT = '_orvo'
export const isReservedSegment = (segment: string | undefined): boolean =>
  segment?.toLowerCase() === RESERVED_SEGMENT

/** Whether this is a plain name within a path, so that the path can't leave its folder. */
export const isArtifactSegment = (segment: string): boolean =>
  segment !== '' && segment !== '.' && segment !== '..' && !/[/\\\0]/.test(segment)
