import type { LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { fetchLocalAsset, typeOfFile } from '../local-files.ts'
import type { Initiator, SchemeHandler } from '../runtime/index.ts'
import type { ArtifactEventsHub } from './artifact-events-hub.ts'
import { parseArtifactUrl } from './artifact-urls.ts'
import { handleOrvoRequest } from './orvo-handler.ts'

export interface ArtifactServices {
  /** Returns the absolute path of an artifact's file. */
  resolveFile: (id: string, path: string) => Promise<string>
  invoke: (command: string, payload: unknown) => Promise<unknown>
  events: ArtifactEventsHub
}

const statusResponse = (status: number, text: string) =>
  new Response(text, {
    status,
    headers: { 'cache-control': 'no-store', 'content-type': 'text/plain; charset=utf-8' },
  })

/** Whether a request comes from another web page, app or artifact, which must not read this artifact's files. */
function isForeign({ origin }: Initiator, id: string): boolean {
  return /^(?:https?|app|orvo-\w+):/.test(origin) && origin !== `orvo-artifact://${id}`
}

/**
 * Policy for an artifact's files. An agent may have written private data into them, so the page can't send anything to another
 * site, or load from there, before the person has allowed that site.
 */
function policyFor({ allowedSites = [] }: Pick<LibraryArtifactSummary, 'allowedSites'>): string {
  const sites = allowedSites.flatMap(site => [site, site.replace(/^http/, 'ws')])
  return [
    // `isForeign` can't identify a frame whose document is still empty, so embedding is also forbidden by policy.
    "frame-ancestors 'self'",
    "form-action 'self'",
    ["default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:", ...sites].join(' '),
  ].join('; ')
}

export function serveArtifacts(services: ArtifactServices): SchemeHandler {
  return async (request, from) => {
    const target = parseArtifactUrl(request.url)
    if (!target || isForeign(from, target.id)) return statusResponse(404, 'Not found')
    if (target.kind === 'orvo') return handleOrvoRequest(request, target, services)
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return statusResponse(405, 'Method not allowed')
    try {
      const path = await services.resolveFile(target.id, target.path)
      const found = await fetchLocalAsset(path, request, { 'cache-control': 'no-store' })
      if (!found) return statusResponse(404, 'Not found')
      found.headers.set('content-type', typeOfFile(target.path))
      const artifact = await services.invoke('get_library_artifact', { id: target.id })
      found.headers.set('content-security-policy', policyFor(artifact as LibraryArtifactSummary))
      return found
    } catch {
      return statusResponse(404, 'Not found')
    }
  }
}
