/** Requests for data, below the reserved segment. */
export type OrvoRoute =
  | { kind: 'client' | 'collections' | 'batch' | 'files' | 'events' }
  | { kind: 'clear' | 'query' | 'add'; collection: string }
  | { kind: 'doc'; collection: string; docId: string }
  | { kind: 'file'; path: string }

/**
 * The Record type demands an entry for each kind, so a new route can't be added without its
 * methods. answerRoute relies on this table where it tests only some of the methods.
 */
const ROUTE_METHODS: Readonly<Record<OrvoRoute['kind'], readonly string[]>> = {
  client: ['GET', 'HEAD'],
  collections: ['GET'],
  clear: ['DELETE'],
  query: ['POST'],
  add: ['POST'],
  doc: ['GET', 'PUT', 'PATCH', 'DELETE'],
  batch: ['POST'],
  files: ['GET'],
  file: ['PUT', 'DELETE'],
  events: ['GET'],
}

/**
 * Takes the segments after "collections": ['notes'] clears, ['notes', 'docs'] adds, and ['notes',
 * 'docs', '7'] names one document.
 */
function matchCollection([collection, verb, docId, ...more]: string[]): OrvoRoute | null {
  if (collection === undefined) return { kind: 'collections' }
  if (verb === undefined) return { kind: 'clear', collection }
  if (verb === 'query' && docId === undefined) return { kind: 'query', collection }
  if (verb !== 'docs' || more.length) return null
  return docId === undefined ? { kind: 'add', collection } : { kind: 'doc', collection, docId }
}

function matchRoute([area, kind, ...rest]: readonly string[]): OrvoRoute | null {
  if (area === 'data.js' && kind === undefined) return { kind: 'client' }
  if (area !== 'api') return null
  switch (kind) {
    case 'collections':
      return matchCollection(rest)
    case 'files':
      // A path may span several segments: ['img', 'a.png'] becomes img/a.png.
      return rest.length ? { kind: 'file', path: rest.join('/') } : { kind: 'files' }
    case 'batch':
    case 'events':
      return rest.length ? null : { kind }
    default:
      return null
  }
}

export function parseOrvoRoute(method: string, segments: readonly string[]): OrvoRoute | 404 | 405 {
  const route = matchRoute(segments)
  // An unknown path gives 404, while a known path with the wrong method gives 405, such as GET for
  // ['api', 'batch'].
  if (!route) return 404
  return ROUTE_METHODS[route.kind].includes(method) ? route : 405
}
