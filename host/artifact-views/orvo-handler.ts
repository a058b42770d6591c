/*
 * Answers the HTTP requests that an artifact's page makes for its data, files and events.
 * handleOrvoRequest finds the route, checks the sender and passes the request to answerRoute,
 * which reads the body and calls the backend command through invoke. What a body reader or a
 * command throws becomes a JSON error, with a status from statusForError. The responses built here
 * carry no-store, so the browser doesn't keep them.
 */
import type { ArtifactDataOp, ArtifactDataWriter } from '@shared/library/artifact-records.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { ArtifactServices } from './artifact-protocol.ts'
import { ORVO_DATA_CLIENT_SOURCE } from './client-source.ts'
import {
  encodeFile,
  ifMatchRevision,
  OrvoHttpError,
  readBody,
  readJsonObject,
  readOptionalJson,
} from './orvo-bodies.ts'
import { type OrvoRoute, parseOrvoRoute } from './orvo-routes.ts'

const CLIENT_ID = /^[\w-]{1,64}$/
const fresh = { 'cache-control': 'no-store' }

const emptyResponse = (status: number) => new Response(null, { status, headers: fresh })
const jsonResponse = (body: unknown, status = 200) =>
  new Response(JSON.stringify(body), {
    status,
    headers: { ...fresh, 'content-type': 'application/json; charset=utf-8' },
  })

/**
 * Apart from the two error types recognised first, the status depends on how the message begins,
 * so rewording a backend message can change it. "Revision conflict: ..." gives 409, and a message
 * without a known beginning gives 400.
 */
function statusForError(error: unknown): number {
  if (error instanceof OrvoHttpError) return error.status
  if (error instanceof Error && error.name === 'BackendUnavailableError') return 503
  const message = toErrorMessage(error)
  if (message.startsWith('Not found')) return 404
  if (message.startsWith('Revision conflict')) return 409
  return message.startsWith('Artifact storage error') ? 500 : 400
}

/**
 * Allows only the artifact's own page. Other pages can send simple requests here, which contain their origin. The custom header
 * requires a preflight request, which is never answered.
 */
function isOrvoRequestAllowed({ headers }: Request, id: string): boolean {
  // Browsers leave the origin out of ordinary same-origin GET requests, so a missing one passes.
  // The custom header is required even then.
  const origin = headers.get('origin')
  return (origin === null || origin === `orvo-artifact://${id}`) && headers.get('x-orvo-api') === '1'
}
function pageWriter({ headers }: Request): ArtifactDataWriter {
  const clientId = headers.get('x-orvo-client') ?? ''
  // A missing or malformed ID doesn't stop the write; the writer is then named without a clientId.
  return CLIENT_ID.test(clientId) ? { kind: 'page', clientId } : { kind: 'page' }
}

async function answerRoute(
  route: OrvoRoute,
  request: Request,
  id: string,
  { events, invoke }: ArtifactServices,
): Promise<Response> {
  const writer = pageWriter(request)
  const write = (ops: readonly unknown[]) =>
    invoke('artifact_data_write', { id, ops, writer }) as Promise<{ seq: number; docs: unknown[] }>
  // A single operation is sent as a list of one, so its document is the first of docs.
  const firstOf = async (op: ArtifactDataOp) => jsonResponse((await write([op])).docs[0])
  const seqOf = async (op: ArtifactDataOp) => jsonResponse({ seq: (await write([op])).seq })
  const revision = async () =>
    ((await invoke('get_library_artifact', { id })) as { revision: number }).revision

  switch (route.kind) {
    case 'collections':
      return jsonResponse({ collections: await invoke('artifact_data_collections', { id }) })
    case 'clear':
      return seqOf({ op: 'clear', collection: route.collection })
    case 'query': {
      const query = await readOptionalJson(request)
      const { collection } = route
      return jsonResponse(await invoke('artifact_data_query', { id, collection, query, register: true }))
    }
    case 'add':
      return firstOf({ op: 'set', collection: route.collection, data: await readJsonObject(request) })
    case 'doc': {
      const { collection, docId } = route
      const op = { collection, id: docId }
      if (request.method === 'DELETE') return seqOf({ op: 'delete', ...op })
      if (request.method === 'PUT') return firstOf({ op: 'set', ...op, data: await readJsonObject(request) })
      if (request.method === 'PATCH')
        return firstOf({ op: 'update', ...op, patch: await readJsonObject(request) })
      // Only GET is left here, because parseOrvoRoute has already refused methods that
      // ROUTE_METHODS doesn't list for this kind.
      const doc = await invoke('artifact_data_get', { id, collection, docId, register: true })
      return doc ? jsonResponse(doc) : jsonResponse({ error: 'Not found' }, 404)
    }
    case 'batch': {
      const refusal = 'Request body must be { ops: [...] }'
      const { ops } = await readJsonObject(request, refusal)
      if (!Array.isArray(ops)) throw new OrvoHttpError(400, refusal)
      return jsonResponse(await write(ops))
    }
    case 'files': {
      const [now, files] = await Promise.all([revision(), invoke('list_library_artifact_files', { id })])
      return jsonResponse({ revision: now, files })
    }
    case 'file': {
      // Without the header this is undefined, and the write names no base revision. It is read
      // before the body, so a malformed header is refused without reading the upload.
      const baseRevision = ifMatchRevision(request)
      const change =
        request.method === 'PUT'
          ? { writes: [encodeFile(route.path, await readBody(request))] }
          : { removals: [route.path] }
      const written = await invoke('write_library_artifact_files', { id, ...change, baseRevision, writer })
      return jsonResponse({ revision: (written as { revision: number }).revision })
    }
    case 'events': {
      // The stream gets the promise and not its value, so it is opened without waiting for the
      // revision. On receiving this event, the page's client sets its reconnect delay back to the
      // first value.
      const hello = revision().then(now => ({ type: 'hello', revision: now, seq: null }))
      const stream = events.open(id, request.signal, hello)
      // If the revision can't be read, this rejects while an error status can still be sent. Once
      // the response is returned, its status is fixed at 200.
      await hello
      return new Response(stream, {
        headers: { ...fresh, 'content-type': 'application/x-ndjson' },
      })
    }
    case 'client':
      return new Response(request.method === 'HEAD' ? null : ORVO_DATA_CLIENT_SOURCE, {
        headers: { ...fresh, 'content-type': 'text/javascript; charset=utf-8' },
      })
  }
}

export async function handleOrvoRequest(
  request: Request,
  { id, segments }: { id: string; segments: string[] },
  services: ArtifactServices,
): Promise<Response> {
  const route = parseOrvoRoute(request.method, segments)
  if (typeof route === 'number') return emptyResponse(route)
  // The client script is exempt because a script element can't send the custom header that the
  // check requires.
  if (route.kind !== 'client' && !isOrvoRequestAllowed(request, id)) return emptyResponse(403)
  try {
    // The await is needed: if the promise were returned as it is, its rejection would bypass the
    // catch below.
    return await answerRoute(route, request, id, services)
  } catch (error) {
    return jsonResponse({ error: toErrorMessage(error) }, statusForError(error))
  }
}
