import type { Difference } from '../forge.ts'
import { ForgeError } from '../http.ts'
import type { RequestRecord, UserRecord } from './records.ts'
import { type GitLabApi, query } from './api.ts'

/** Returns the function that adds and removes the assignees or reviewers of a merge request. */
export function createPeopleSetter(api: GitLabApi) {
  const { http, requestPath, readRequest } = api
  async function userIds(logins: readonly string[]): Promise<number[]> {
    const found = logins.map(async login => {
      const [user] = await http.ask<UserRecord[]>(`/users?${query({ username: login })}`)
      if (!user) throw new ForgeError('notFound', `GitLab knows nobody named ${login}.`)
      return user.id
    })
    return await Promise.all(found)
  }
  async function setPeople(
    repo: string,
    number: number,
    kind: 'assignees' | 'reviewers',
    { add, remove }: Difference,
  ): Promise<void> {
    const record = await readRequest(repo, number)
    const kept = (record[kind] ?? []).filter(({ username }) => !remove.includes(username))
    const ids = [...new Set([...kept.map(({ id }) => id), ...(await userIds(add))])]
    const field = kind === 'assignees' ? 'assignee_ids' : 'reviewer_ids'
    // An empty list would be ignored by GitLab, while [0] removes everybody.
    const body = { [field]: ids.length ? ids : [0] }
    const set = await http.ask<RequestRecord>(requestPath(repo, number), { method: 'PUT', body })
    // Without a paid plan, GitLab silently keeps only the first person.
    const left = add.filter(login => !set[kind]?.some(({ username }) => username === login))
    if (left.length)
      throw new ForgeError(
        'failed',
        `GitLab left out ${left.join(', ')}. It may take only one ${kind.slice(0, -1)} here, and only people with access.`,
      )
  }
  return setPeople
}
