/*
 * Turns an artifact's stored documents into a title and editable JSON text, parses edited text
 * back, and builds the query for a page of them. Parsing reports failure as a value instead of
 * throwing.
 */
import type { ArtifactDataQuery, ArtifactDocData } from '@shared/library/artifact-records.ts'
import { toErrorMessage } from '@shared/errors.ts'

const MAX_TITLE = 160
const TITLE_KEYS = ['title', 'name', 'label', 'text']
export const ARTIFACT_PAGE_SIZE = 100

export function getArtifactRecordTitle(data: ArtifactDocData): string {
  const texts = Object.entries(data).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].trim() !== '',
  )
  // The order of `TITLE_KEYS` decides, not the order in the document: { name: 'A', title: 'B' }
  // gives 'B'. Without such a key the first non-blank text is used, and without any text the
  // document's JSON.
  const named = TITLE_KEYS.flatMap(key => texts.filter(([name]) => name === key))
  const title = (named[0] ?? texts[0])?.[1] ?? JSON.stringify(data)
  return title.replaceAll(/\s+/g, ' ').trim().slice(0, MAX_TITLE)
}

export const formatArtifactDocument = (data: ArtifactDocData | undefined): string =>
  data ? JSON.stringify(data, null, 2) : ''

export function parseArtifactDocument(
  text: string,
): { ok: true; data: ArtifactDocData } | { ok: false; error: string } {
  try {
    const data = JSON.parse(text) as unknown
    return typeof data === 'object' && data !== null && !Array.isArray(data)
      ? { ok: true, data: data as ArtifactDocData }
      : { ok: false, error: 'A document must be a JSON object' }
  } catch (error) {
    return { ok: false, error: toErrorMessage(error) }
  }
}

/** Finds the documents whose ids start with the search text. */
export function documentQuery(search: string, limit: number, after?: string): ArtifactDataQuery {
  // A prefix is expressed as a range: 'ab' matches ids from 'ab' up to, but not including, 'ab~'.
  // This relies on the characters in ids sorting before '~'. A blank search adds no condition.
  const start = search.trim()
  return {
    limit,
    ...(start && {
      where: [
        { field: 'id', op: '>=', value: start },
        { field: 'id', op: '<', value: `${start}~` },
      ],
    }),
    ...(after && { after }),
  }
}
