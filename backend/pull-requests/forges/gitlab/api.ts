import { type ForgeRef } from '@shared/forge-refs.ts'
import { ForgeError, ForgeHttp, webBase } from '../http.ts'
import type {
  ApprovalsRecord,
  DiscussionRecord,
  ProjectRecord,
  RequestRecord,
  UserRecord,
} from './records.ts'

export const PAGE = 100
const PROJECT_FRESH_MS = 5 * 60_000

export const query = (values: Record<string, string | number | boolean | null | undefined>) => {
  const given = Object.entries(values).filter(([, value]) => value !== null && value !== undefined)
  return new URLSearchParams(given.map(([key, value]) => [key, String(value)])).toString()
}

/** Opens the connection to a GitLab server, with the requests that several parts of the adapter need. */
export function openApi(origin: ForgeRef, token: string) {
  const web = webBase(origin)
  const headers = { Authorization: `Bearer ${token}` }
  const http = new ForgeHttp({ origin, base: `${web}/api/v4`, headers })
  const projectPath = (repo: string | number) => `/projects/${encodeURIComponent(repo)}`
  const requestPath = (repo: string, number: number) => `${projectPath(repo)}/merge_requests/${number}`

  let me: Promise<UserRecord> | undefined
  const viewer = () => {
    me ??= http.ask<UserRecord>('/user')
    me.catch(() => (me = undefined))
    return me
  }
  const projects = new Map<string, { readAt: number; project: Promise<ProjectRecord> }>()
  function readProject(repo: string | number): Promise<ProjectRecord> {
    const known = projects.get(String(repo))
    if (known && Date.now() - known.readAt < PROJECT_FRESH_MS) return known.project
    const project = http.ask<ProjectRecord>(projectPath(repo))
    projects.set(String(repo), { readAt: Date.now(), project })
    project.catch(() => projects.delete(String(repo)))
    return project
  }

  const readRequest = (repo: string, number: number) => http.ask<RequestRecord>(requestPath(repo, number))
  const readDiscussions = (repo: string, number: number) =>
    http.askPages<DiscussionRecord>(`${requestPath(repo, number)}/discussions?per_page=${PAGE}`, 2000)
  /** Reads who has approved. Required approvals are a paid feature, but every edition has this list. */
  const readApprovals = (repo: string, number: number) =>
    http.ask<ApprovalsRecord>(`${requestPath(repo, number)}/approvals`).catch((): ApprovalsRecord => ({}))
  /**
   * Sends a change for which GitLab also answers "401 Unauthorized" if the person lacks the right. The token itself may be valid.
   */
  async function askByRight<T>(
    what: string,
    path: string,
    request: { method: string; body?: object },
  ): Promise<T> {
    return await http.ask<T>(path, request).catch(async (error: ForgeError) => {
      if (error.kind !== 'unauthorized') throw error
      // Fails in the same way if the token isn't valid any more.
      await http.ask('/user')
      throw new ForgeError('forbidden', `GitLab doesn’t let you ${what} this merge request.`)
    })
  }

  return {
    web,
    http,
    projectPath,
    requestPath,
    viewer,
    readProject,
    readRequest,
    readDiscussions,
    readApprovals,
    askByRight,
  }
}
export type GitLabApi = ReturnType<typeof openApi>
